#pragma once

#include <chrono>

#include "host/EditorWindow.h"
#include "host/Keeper.h"
#include "host/Session.h"
#include "window/Timer.h"

namespace meshlo::host {

/// Offers the unsaved work that earlier editors have left for the project. If the user opens it, sets options.State to
/// its file, ignores options.Add, because that work contains those plug-ins, and returns true.
bool OfferUnsavedWork(Options& options);

/// The project in the window. Asks the user for its file name, and whether to save it when the window closes. There is
/// one instance.
class Project {
 public:
  Project(Session& session, EditorWindow& window, Keeper& keeper);
  ~Project();
  Project(const Project&) = delete;
  Project& operator=(const Project&) = delete;

  /// Sends unsaved work to the keeper. Returns false if the keeper's process has ended.
  bool KeepCopy();
  /// Must be called when the program exits. Writes unsaved work to a file of its own, unless the user has closed the
  /// window and decided.
  void End();

 private:
  using Clock = std::chrono::steady_clock;

  /// Returns false if the user cancels.
  bool Save();
  void ShowName();
  /// Asks whether to save changes. Returns false if the user cancels.
  bool MayClose();
  void Watch(TObject*);
  void LeaveLoop();

  Session& session_;
  EditorWindow& window_;
  Keeper& keeper_;
  Owned<TTimer> timer_;
  Clock::time_point copied_ = Clock::now();  // when the latest copy was known to be complete
  Clock::duration copyTime_{};               // how long it took to make and send the latest copy
  Clock::time_point earliestCopy_{};         // the earliest time that the share for copies allows
  Clock::time_point watched_ = copied_;      // when Watch last returned
  Clock::time_point touched_{};              // when the user may last have changed something
  bool hasEnded_ = false;
};

}  // namespace meshlo::host
