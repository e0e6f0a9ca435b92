#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "host/EditorWindow.h"
#include "host/PluginPicker.h"
#include "host/Session.h"

namespace meshlo::host {

/// Shows a message box with the buttons of `style`, a MessageStyle. Returns the button that was pressed.
std::int64_t ShowMessageBox(const std::string& text, std::int64_t style);

/// The host's window, and the requests of the plug-in that need a window.
class WindowServices {
 public:
  /// `interactive`: a user can read messages and press buttons.
  WindowServices(Session& session, TPoint size, bool interactive);
  ~WindowServices();
  WindowServices(const WindowServices&) = delete;
  WindowServices& operator=(const WindowServices&) = delete;

  EditorWindow& Window() { return window_; }

 private:
  std::optional<std::int64_t> Answer(std::int64_t request, std::int64_t index, std::int64_t value);
  void AddPlugin(const std::string& name);
  void ShowFolderOf(const std::string& file);
  void BrowseDatabase(bool generators);

  Session& session_;
  const std::function<void(const std::string&)> print_ = session_.Host.Message;
  EditorWindow window_;
  PluginPicker picker_;
};

}  // namespace meshlo::host
