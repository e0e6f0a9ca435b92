#pragma once

#include <functional>

#include "runtime/Text.h"

// Long operations tell how far they are, without knowing whom: whoever started one on this thread installs a callback.

namespace meshlo {

using ProgressCallback = std::function<void(const void* source, std::int32_t value, std::int32_t total)>;

/// The callback of the calling thread, for as long as the object lives.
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
/// The last text reported on this thread, for the callback.
const String& ProgressText();

}  // namespace meshlo
