#pragma once

#include <chrono>
#include <cstddef>
#include <span>
#include <string>

namespace meshlo::host {

/// Keeps unsaved work when the editor crashes, hangs or is killed. The program is two processes for that: the editor,
/// and a first process that holds a copy of the work and outlives the editor. There is one keeper, for the main thread.
class Keeper {
 public:
  Keeper() = default;
  /// Reports that the editor exits normally.
  ~Keeper();
  Keeper(const Keeper&) = delete;
  Keeper& operator=(const Keeper&) = delete;

  /// Forks, and returns only in the second process. The first one waits for the end of the editor, writes the unsaved
  /// work, reports what happened, and exits with the editor's exit code. `showMessage` reports a crash or failure if
  /// there is no terminal. In a debugger there is only one process, and nothing is kept.
  void Start(void (*showMessage)(const std::string& text));
  /// Handles the signals that ask the program to exit: from now on they only make IsExitRequested return true. A broken
  /// connection to the display does the same. `screen`: the socket of that connection, or -1.
  void HandleExitRequests(int screen);
  static bool IsExitRequested();

  using Duration = std::chrono::steady_clock::duration;
  /// Reports that the editor responds. Must be called several times a second. `missing`: for how long the user has
  /// worked since the copy was made; `pause`: how long the editor may be silent while it makes the next copy.
  void ReportAlive(Duration missing, Duration pause);
  /// Replaces the copy of the unsaved work. `project`: the file of the project; `state`: empty if everything is saved
  /// or discarded. Returns whether the first process received the copy.
  bool Keep(const std::string& project, std::span<const std::byte> state);
  /// Reports that the copy is unsaved work that the user has opened from this file.
  void ReportOpened(const std::string& file);
  /// Returns that file, or an empty string if its work has been saved or discarded since.
  const std::string& OpenedFile() const { return opened_; }
  /// Writes the copy to a file. Keep moves that file to the trash if everything is saved or discarded.
  void Write();
  /// Reports why the editor cannot start.
  void ReportFailure(const std::string& reason);
  /// Reports that the editor is about to exit. Plug-ins get a few seconds for their own cleanup.
  void BeginExit();

 private:
  int pipe_ = -1;       // a pipe to the first process
  std::string opened_;  // see OpenedFile
};

}  // namespace meshlo::host
