#pragma once

#include <chrono>

#include "host/EditorWindow.h"
#include "host/Keeper.h"
#include "host/Session.h"
#include "window/Timer.h"

namespace meshlo::host {

/// The project that a window shows, and its file. Asks the user where it is to be kept, and what becomes of it when the
/// window closes. There is one.
class Project {
 public:
  Project(Session& session, EditorWindow& window, Keeper& keeper);
  ~Project();
  Project(const Project&) = delete;
  Project& operator=(const Project&) = delete;

  /// For the case that the program ends badly. False when nobody keeps it.
  bool KeepCopy();
  /// The program ends. Work of which the user has not said what becomes of it is saved.
  void End();

 private:
  using Clock = std::chrono::steady_clock;

  /// False when it could not be saved, or the user does not want it.
  bool Save();
  bool ChooseFile();
  void ShowName();
  /// False when the window is to stay.
  bool MayClose();
  void Watch(TObject*);
  void LeaveLoop();

  Session& session_;
  EditorWindow& window_;
  Keeper& keeper_;
  Owned<TTimer> timer_;
  // Of the copy with the keeper.
  Clock::time_point copied_{};
  Clock::duration cost_{};
  bool ends_ = false;
};

}  // namespace meshlo::host
