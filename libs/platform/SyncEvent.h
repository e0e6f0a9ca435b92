#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace meshlo {

/// A flag that threads can wait for.
class TEvent {
 public:
  explicit TEvent(bool manualReset = true, bool signaled = false) : manualReset_(manualReset), signaled_(signaled) {}

  void SetEvent();
  void ResetEvent();
  /// Returns whether the event was signaled in time. Without manual reset, this also clears the event.
  bool WaitFor(std::uint32_t milliseconds = Forever);

  static constexpr std::uint32_t Forever = 0xFFFFFFFF;

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  const bool manualReset_;
  bool signaled_;
};

}  // namespace meshlo
