#include "platform/Progress.h"

#include <utility>

namespace meshlo {

/// A plain pointer, because a thread_local variable with a destructor would keep the library loaded until the thread
/// ends.
static thread_local ProgressScope* current = nullptr;

ProgressScope::ProgressScope(ProgressCallback callback) : callback_(std::move(callback)), outer_(current) {
  current = this;
}

ProgressScope::~ProgressScope() { current = outer_; }

void ReportProgressValue(const void* source, std::int32_t value, std::int32_t total) {
  if (current && current->callback_) current->callback_(source, value, total);
}

void ReportProgressText(const void* source, StringView text, std::int32_t value, std::int32_t total) {
  if (!current || !current->callback_) return;
  current->text_ = text;
  current->callback_(source, value, total);
}

const String& ProgressText() {
  static const String none;
  return current ? current->text_ : none;
}

}  // namespace meshlo
