#pragma once

#include <functional>

#include "runtime/Text.h"

// Long operations report their progress here. They do not know the receiver: the code that starts an operation can
// install a callback for its thread.

namespace meshlo {

using ProgressCallback = std::function<void(const void* source, std::int32_t value, std::int32_t total)>;

/// Installs a callback for the calling thread, until the object is destroyed.
class ProgressScope {
 public:
  explicit ProgressScope(ProgressCallback callback);
  ~ProgressScope();
  ProgressScope(const ProgressScope&) = delete;
  ProgressScope& operator=(const ProgressScope&) = delete;

 private:
  friend void ReportProgressValue(const void* source, std::int32_t value, std::int32_t total);
  friend void ReportProgressText(const void* source, StringView text, std::int32_t value, std::int32_t total);
  friend const String& ProgressText();

  const ProgressCallback callback_;
  String text_;
  ProgressScope* const outer_;
};

void ReportProgressValue(const void* source, std::int32_t value, std::int32_t total);
void ReportProgressText(const void* source, StringView text, std::int32_t value, std::int32_t total);
/// Returns the last text that was reported on this thread. For use in callbacks.
const String& ProgressText();

}  // namespace meshlo
