#pragma once

#include <atomic>
#include <thread>

namespace meshlo {

/// Counts how often a plug-in has taken one of our recursive locks through its host object. If the plug-in crashes, the
/// lock can then be released that many times. All functions but Depth are called while the lock is held.
class ForeignHolds {
 public:
  void Entered() {
    owner_.store(std::this_thread::get_id(), std::memory_order_relaxed);
    ++depth_;
  }
  void Leaving() {
    if (--depth_ == 0) owner_.store({}, std::memory_order_relaxed);
  }
  /// Returns how often the calling thread holds the lock for the plug-in.
  int Depth() const { return owner_.load(std::memory_order_relaxed) == std::this_thread::get_id() ? depth_ : 0; }

 private:
  std::atomic<std::thread::id> owner_{};
  int depth_ = 0;
};

}  // namespace meshlo
