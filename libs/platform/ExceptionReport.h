#pragma once

#include <utility>

#include "runtime/Exceptions.h"

namespace meshlo {

/// An exception from another library or thread, with its call stack as text.
class EHostException : public Exception {
 public:
  EHostException(String message, String stackTrace)
      : Exception(std::move(message)), StackTrace(std::move(stackTrace)) {}
  std::string_view ClassName() const override { return "EHostException"; }

  String StackTrace;
};

/// Returns "EClass - message - main thread", or the same with "side thread" if called on another thread.
String DescribeException(const Exception& exception);
/// Returns the call stack of the exception, one call per line, and the paths of the libraries that contain the calls.
/// Lines end with a carriage return.
String GetExceptionDetails(const Exception& exception);

/// Sets a function that shows the report on an exception that ends the process. It is called on the main thread.
void SetHostExceptionHook(void (*hook)(const String& message, const String& stackTrace));

/// Between these two calls, an uncaught exception is reported before it ends the process.
bool StartExceptionReports();
void EndExceptionReports();

}  // namespace meshlo
