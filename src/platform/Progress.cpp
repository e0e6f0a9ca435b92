/*
 * Keeps one callback and one text per thread. A ProgressScope swaps in its own callback with an
 * empty text and puts the outer pair back at its end, so nested scopes must end innermost first.
 */
#include "platform/Progress.h"

#include <utility>

namespace meshlo {
namespace {

thread_local ProgressCallback callback;
thread_local String text;

}  // namespace

ProgressScope::ProgressScope(ProgressCallback installed)
    : outer_(std::exchange(callback, std::move(installed))), outerText_(std::exchange(text, {})) {}

ProgressScope::~ProgressScope() {
  callback = std::move(outer_);
  text = std::move(outerText_);
}

void ReportProgressValue(const void* source, std::int32_t value, std::int32_t total) {
  if (callback) callback(source, value, total);
}

void ReportProgressText(const void* source, StringView newText, std::int32_t value, std::int32_t total) {
  if (!callback) return;
  // Stored before the call, so that the callback can fetch it through ProgressText.
  text = newText;
  callback(source, value, total);
}

const String& ProgressText() { return text; }

}  // namespace meshlo
