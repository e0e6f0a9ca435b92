#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace meshlo {

/// A flag that threads wait for.
class TEvent {
 public:
  explicit TEvent(bool manualReset = true, bool signalled = false) : manualReset_(manualReset), signalled_(signalled) {}

  void SetEvent();
  void ResetEvent();
  /// True when the event was signalled in time; without manual reset, that also clears it.
  bool WaitFor(std::uint32_t milliseconds = Forever);

  static constexpr std::uint32_t Forever = 0xFFFFFFFF;

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  const bool manualReset_;
  bool signalled_;
};

}  // namespace meshlo
