#pragma once

#include <utility>

#include "runtime/Exceptions.h"

namespace meshlo {

/// An exception of another module or thread, with the text of its call stack.
class EHostException : public Exception {
 public:
  EHostException(String message, String stackTrace)
      : Exception(std::move(message)), StackTrace(std::move(stackTrace)) {}
  std::string_view ClassName() const override { return "EHostException"; }

  String StackTrace;
};

/// "EClass - message - main thread", or "side thread".
String DescribeException(const Exception& exception);
/// The calls that led to the exception, one a line, and the modules they lie in. Lines end with a carriage return.
String GetExceptionDetails(const Exception& exception);

/// Shows a report that ends the process. Main thread.
void SetHostExceptionHook(void (*hook)(const String& message, const String& stackTrace));

/// While the reports run, an exception that nothing catches is shown before the process ends.
bool StartExceptionReports();
void EndExceptionReports();

}  // namespace meshlo
