#pragma once

#include <functional>

namespace meshlo {

/// A queue of functions that run on the main thread. That is the thread that last called SetMainThread, usually while
/// the library was being loaded. The main thread's run loop calls RunQueued whenever it is about to wait.
class MainQueue {
 public:
  using Work = std::function<void()>;

  static void SetMainThread();
  static bool OnMainThread();

  /// Adds work to the end of the queue. Remove can drop the work of an `owner` before it runs. May be called on any
  /// thread.
  static void Queue(Work work, const void* owner = nullptr);
  /// Runs work on the main thread and waits for it. If the caller is the main thread, the work runs immediately. An
  /// exception in the work is thrown again in the caller. May be called on any thread.
  static void Synchronize(Work work);
  /// Runs the queued work, and returns whether there was any. Work that is added during the call runs in the next one.
  /// Main thread only.
  static bool RunQueued();
  /// Drops the queued work of an owner. May be called on any thread.
  static void Remove(const void* owner);

  /// Sets a function that wakes the main thread's run loop. Queue calls it, on any thread, after it has added work.
  static void SetWake(std::function<void()> wake);
};

}  // namespace meshlo
