#pragma once

#include "host/EditorWindow.h"
#include "host/Rescue.h"
#include "host/Session.h"

namespace meshlo::host {

/// The project that a window shows, and its file. Asks the user where it is to be kept, and what becomes of it when the
/// window closes.
class Project {
 public:
  Project(Session& session, EditorWindow& window, Rescue& rescue);

 private:
  /// False when it could not be saved, or the user does not want it.
  bool Save();
  bool ChooseFile();
  void ShowName();
  /// False when the window is to stay.
  bool MayClose();
  void SaveUnasked();

  Session& session_;
  EditorWindow& window_;
};

}  // namespace meshlo::host
