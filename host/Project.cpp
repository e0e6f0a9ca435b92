#include "host/Project.h"

#include <cstdlib>
#include <iostream>

#include "platform/Files.h"
#include "window/Dialogs.h"

namespace meshlo::host {

Project::Project(Session& session, EditorWindow& window, Rescue& rescue) : session_(session), window_(window) {
  rescue.Arm([this] { SaveUnasked(); });
  ShowName();
  window.OnSave = [this] { Save(); };
  window.OnClose = [this, &rescue] {
    if (MayClose()) rescue.EndProgram();
  };
}

void Project::ShowName() {
  const String name = ExtractFileName(ToUtf16(session_.File()));
  window_.SetTitle((name.empty() ? "" : ToUtf8(name) + " - ") + session_.Plug().Info->LongName);
}

bool Project::ChooseFile() {
  const Owned<TSaveDialog> dialog(New<TSaveDialog>(nullptr));
  dialog->Filter = u"Projects|*.state";
  dialog->FileName = ToUtf16(session_.File());
  if (!dialog->Execute()) return false;
  session_.SetFile(ToUtf8(dialog->FileName));
  return true;
}

bool Project::Save() {
  if (session_.File().empty() && !ChooseFile()) return false;
  while (true) {
    try {
      session_.SaveState();
      ShowName();
      window_.ShowMessage("Saved: " + session_.File());
      return true;
    } catch (const Exception& error) {
      const int answer = MessageDlg(error.Message() + u"\n\nThe project is not saved.", AlertType::Error,
                                    AlertButton::Retry | AlertButton::Ignore | AlertButton::Cancel,
                                    {u"Cancel", u"Try again", u"Save elsewhere"});
      if (answer == AlertAnswer::Cancel || (answer == AlertAnswer::Ignore && !ChooseFile())) return false;
    }
  }
}

bool Project::MayClose() {
  if (!session_.IsChanged()) return true;
  const int answer = MessageDlg(u"Save the project?", AlertType::Confirmation,
                                AlertButton::Yes | AlertButton::No | AlertButton::Cancel, {u"Save", u"Don't save"});
  return answer == AlertAnswer::No || (answer == AlertAnswer::Yes && Save());
}

/// What has no file that can be written gets one in the user's folder.
void Project::SaveUnasked() {
  session_.Host.Ask = nullptr;  // nobody may be there
  if (!session_.IsChanged()) return;
  try {
    session_.SaveState();
    if (!session_.File().empty()) return;
  } catch (const Exception& error) {
    std::cerr << error.what() << std::endl;
  }
  const char* const home = std::getenv("HOME");
  session_.SetFile(ToUtf8(MakeUniqueFileName(ToUtf16(std::string(home ? home : "") + "/Unsaved.state"))));
  session_.SaveState();
  std::cerr << "The project is kept as \"" << session_.File() << "\"." << std::endl;
}

}  // namespace meshlo::host
