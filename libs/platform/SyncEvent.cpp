#include "platform/SyncEvent.h"

#include <chrono>

namespace meshlo {

void TEvent::SetEvent() {
  const std::scoped_lock lock(mutex_);
  signaled_ = true;
  changed_.notify_all();
}

void TEvent::ResetEvent() {
  const std::scoped_lock lock(mutex_);
  signaled_ = false;
}

bool TEvent::WaitFor(std::uint32_t milliseconds) {
  std::unique_lock lock(mutex_);
  const auto set = [this] { return signaled_; };
  if (milliseconds == Forever) {
    changed_.wait(lock, set);
  } else if (!changed_.wait_for(lock, std::chrono::milliseconds(milliseconds), set)) {
    return false;
  }
  if (!manualReset_) signaled_ = false;
  return true;
}

}  // namespace meshlo
