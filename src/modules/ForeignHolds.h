#pragma once

#include <atomic>
#include <thread>

namespace meshlo {

/// Counts how often a plug-in's thread took one of our recursive locks through its host object, so that what it holds
/// when it fails can be given back. All but Depth are called while the lock is held.
class ForeignHolds {
 public:
  void Entered() {
    owner_.store(std::this_thread::get_id(), std::memory_order_relaxed);
    ++depth_;
  }
  void Leaving() {
    if (--depth_ == 0) owner_.store({}, std::memory_order_relaxed);
  }
  /// Of the calling thread; 0 when another one holds the lock, or none.
  int Depth() const { return owner_.load(std::memory_order_relaxed) == std::this_thread::get_id() ? depth_ : 0; }

 private:
  std::atomic<std::thread::id> owner_{};
  int depth_ = 0;
};

}  // namespace meshlo
