#pragma once

#include <chrono>
#include <cstddef>
#include <span>

#include "host/ProjectFile.h"

namespace meshlo::host {

/// Keeps what is not saved, however the editor ends: taken down by a plug-in, forced to quit by a user to whom it no
/// longer answers, or by the system. For that the program is two processes. There is one of these. Main thread.
class Keeper {
 public:
  Keeper() = default;
  /// The program ends in order.
  ~Keeper();
  Keeper(const Keeper&) = delete;
  Keeper& operator=(const Keeper&) = delete;

  /// Goes on in the second process. The first has a copy of the unsaved work, which it saves where the second did not,
  /// says what happened and ends as that one did. In a debugger there is no first one.
  void Start();
  /// From now on no signal ends the program, but IsToldToEnd says that one should have. So does a broken connection to
  /// the `screen`, which an editor that hangs would not notice.
  void AwaitEnd(int screen);
  static bool IsToldToEnd();

  using Duration = std::chrono::steady_clock::duration;
  /// To be called several times in a second. `lacks`: of how much time the copy does not have the work; `pause`: how
  /// long it may be silent while that is asked for.
  void ShowLife(Duration lacks, Duration pause);
  /// `state`: of the project when it is not saved, else nothing. False when nobody keeps it.
  bool Keep(const ProjectFile& file, std::span<const std::byte> state);
  /// Plug-ins have some seconds for what they still do.
  void EndSoon();

 private:
  int news_ = -1;  // a pipe to the first process
};

}  // namespace meshlo::host
