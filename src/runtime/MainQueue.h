#pragma once

#include <functional>

namespace meshlo {

/// Work for the main thread. The main thread is the one that called SetMainThread last, as a library does while it is
/// loaded. Its run loop calls RunQueued whenever it is about to wait.
class MainQueue {
 public:
  using Work = std::function<void()>;

  static void SetMainThread();
  static bool OnMainThread();

  /// Any thread. Runs later, in the order of the calls; `owner` lets Remove drop what was not run yet.
  static void Queue(Work work, const void* owner = nullptr);
  /// Any thread. Returns when the work has run, at once when called on the main thread; an exception of the work is
  /// raised again here.
  static void Synchronize(Work work);
  /// Main thread. True when anything ran. Work that is queued meanwhile runs with the next call.
  static bool RunQueued();
  /// Any thread. Drops the queued work of one owner.
  static void Remove(const void* owner);

  /// Called, on any thread, after something was queued; wakes the run loop.
  static void SetWake(std::function<void()> wake);
};

}  // namespace meshlo
