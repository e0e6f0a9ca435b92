#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "runtime/FunctionRef.h"

namespace meshlo::host {

/// Saves the work when the program ends in another way than by its user: told by a signal, without its display, or
/// because a plug-in damages the heap or fails where no guarded call holds it, as in a thread or an event loop of its
/// own. Ends the program, too, where a plug-in would keep it. There is one, made before the plug-in is loaded, which
/// then hands on the failures that it does not know.
class Rescue {
 public:
  Rescue();
  ~Rescue();
  Rescue(const Rescue&) = delete;
  Rescue& operator=(const Rescue&) = delete;

  /// From now on `save` runs before the program ends, and on the main thread if that one answers. It runs again when a
  /// plug-in cuts it short.
  void Arm(std::function<void()> save);
  /// Runs the main loop. What a plug-in does in an event of its own runs in no guarded call, and cannot be gone on
  /// from.
  void Run(FunctionRef<void()> loop) noexcept;
  /// The work is saved, or not wanted. The run loop ends, or after a while the program: a plug-in's own dialog may hold
  /// it.
  void EndProgram();
  /// False when it failed, which is said.
  bool Save();
  /// Saves, and ends the program at once: a plug-in may hold what an orderly end would wait for. `problem` is why, when
  /// nobody asked for it.
  [[noreturn]] void End(std::string problem = {});

 private:
  void Watch(const std::stop_token& stop);

  std::recursive_mutex lock_;  // who saves may end the program itself
  std::function<void()> save_;
  std::optional<bool> saved_;  // unless there was nothing to save
  std::jthread thread_;
};

}  // namespace meshlo::host
