/*
 * Connects the plug-in's requests to a real window while a WindowServices object exists. The
 * constructor installs callbacks in the session's Host, and the destructor takes them out again,
 * so the session must outlive the object. Work for the window that comes from other threads, and
 * dialogs that must wait, go through MainQueue under the key `this`.
 */
#include "host/WindowServices.h"

#include "bindings/ShellExecute.h"
#include "controls/NameEdit.h"
#include "hosting/StateFile.h"
#include "modules/PluginWindow.h"
#include "platform/FileNames.h"
#include "runtime/MainQueue.h"
#include "window/Application.h"
#include "window/Dialogs.h"

namespace meshlo::host {

std::int64_t ShowMessageBox(const std::string& text, std::int64_t style) {
  return Application->MessageBox(ToUtf16(text), {}, static_cast<int>(style));
}

WindowServices::WindowServices(Session& session, TPoint size, bool interactive)
    : session_(session), window_(Application->Handle(), session.Plug(), size, interactive) {
  picker_.OnPick = [this](const std::string& name) { AddPlugin(name); };
  session.Host.WindowRequest = [this](std::int64_t request, std::int64_t index, std::int64_t value) {
    return Answer(request, index, value);
  };
  session.Host.EditName = [](int x, int y, const std::string& caption, std::string& name) {
    // The dialog edits a copy, so cancelling leaves the name as it was.
    String edited = ToUtf16(name);
    if (!EditNameDialog(x, y, ToUtf16(caption), edited)) return false;
    name = ToUtf8(edited);
    return true;
  };
  session.Host.Hint = [this](const std::string& text) {
    if (MainQueue::OnMainThread()) return window_.ShowHint(text);  // possibly during long work, so show it immediately
    // The text is captured by value, because the caller's string may be gone when the call runs.
    MainQueue::Queue([this, text] { window_.ShowHint(text); }, this);
  };
  // Prints at once on the calling thread and shows the window's message later, so the text is not
  // lost if the window closes first.
  session.Host.Message = [this, print = print_](const std::string& text) {
    print(text);
    MainQueue::Queue([this, text] { window_.ShowMessage(text); }, this);
  };
  if (interactive) session.Host.Ask = ShowMessageBox;
}

WindowServices::~WindowServices() {
  // Queued calls hold `this` and must not run after the members are gone.
  MainQueue::Remove(this);
  session_.Host.Message = print_;
  session_.Host.Ask = nullptr;
  session_.Host.Hint = nullptr;
  session_.Host.WindowRequest = nullptr;
  session_.Host.EditName = nullptr;
}

/// Handles a request of the plug-in. Dialogs are queued, because the plug-in's own menu must close first.
std::optional<std::int64_t> WindowServices::Answer(std::int64_t request, std::int64_t index, std::int64_t value) {
  // An empty result means that the request was not handled here, as in the default case.
  if (!MainQueue::OnMainThread()) return {};
  switch (request) {
    case HostRequest::EditorResized:
      window_.FollowEditor();
      return 0;
    case HostRequest::ShowPluginEditor:
      window_.BringToFront();
      return 0;
    case HostRequest::ForwardKey:
      // The key is in the bits above the lowest 16, which hold the flags: 0x410001 is key 0x41
      // with flags 0x0001.
      return index & KeyFlag::Down &&
             window_.PressKey(static_cast<int>(index >> 16), KeyFlag::ToShiftState(index & 0xFFFF));
    case HostRequest::ShowPluginPicker:
      // 0 passes (false, true), 1 passes (true, false), and 2 passes (true, true).
      picker_.Show(value != 0, value != 1);  // not queued, because keys that the user has typed ahead belong to it
      return 0;
    case HostRequest::BrowsePlugins:
      // The flag is worked out now, since the queued call runs after this request has returned.
      MainQueue::Queue([this, generators = (index & 2) != 0] { BrowseDatabase(generators); }, this);
      return 0;
    case HostRequest::ShowInBrowser:
      if (index == 0) ShowFolderOf(reinterpret_cast<const char*>(value));
      return 0;
    default:
      return {};
  }
}

void WindowServices::AddPlugin(const std::string& name) {
  // An error ends as a message here and does not pass through the picker that made the call.
  try {
    session_.AddPlugin(name);
  } catch (const std::exception& error) {
    ShowMessage(ToUtf16(error.what()));
  }
}

/// Opens the folder in the desktop's file manager.
void WindowServices::ShowFolderOf(const std::string& file) {
  if (!OpenWithShell(ExtractFilePath(ToUtf16(file)))) window_.ShowMessage("No file manager is installed.");
}

void WindowServices::BrowseDatabase(bool generators) {
  const Owned<TOpenDialog> dialog(New<TOpenDialog>(nullptr));
  dialog->Filter = u"Plugins|*" + String(StateFileExtension);
  dialog->SetInitialDir(ToUtf16(generators ? session_.Host.GeneratorsFolder : session_.Host.EffectsFolder));
  if (!dialog->Execute()) return;
  const std::string file = ToUtf8(dialog->Files.front());
  // Passes a pointer into `file`, which stays valid for the duration of the call.
  session_.Plug().HandleMessage(PlugMessage::FileDropped, 1, AddressOf(file.c_str()));
}

}  // namespace meshlo::host
