#pragma once

#include <functional>
#include <mutex>
#include <thread>

namespace meshlo::host {

/// Saves the work when the program ends in another way than by its user: told by a signal, without its display, or
/// because a plug-in fails where no guarded call holds it, as in a thread or an event loop of its own. There is one,
/// made before the plug-in is loaded, which then hands on the failures that it does not know.
class Rescue {
 public:
  Rescue();
  ~Rescue() { Disarm(); }
  Rescue(const Rescue&) = delete;
  Rescue& operator=(const Rescue&) = delete;

  /// From now on `save` runs before the program ends, once, and on the main thread if that one answers.
  void Arm(std::function<void()> save);
  void Disarm();
  /// The work is saved, or not wanted. The run loop ends, or after a while the program: a plug-in's own dialog may hold
  /// it.
  void EndProgram();
  /// False when it failed, which is said.
  bool Save();

 private:
  void Watch(const std::stop_token& stop);
  [[noreturn]] void End();

  std::recursive_mutex lock_;  // who saves may end the program itself
  std::function<void()> save_;
  bool failed_ = false;
  std::jthread thread_;
};

}  // namespace meshlo::host
