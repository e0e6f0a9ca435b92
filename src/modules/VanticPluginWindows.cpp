#include "controls/NameEdit.h"
#include "modules/VanticEngine.h"
#include "modules/VanticPlugin.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "window/Application.h"
#include "window/Messages.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

// The parts of native plug-in hosting that use the window framework.

namespace meshlo {

/// The owner provides the menu items, and runs the chosen one.
void TVanticPlugin::ShowParamMenu(int index) {
  constexpr int maxLines = 256;
  if (!Application || !MainQueue::OnMainThread()) return;
  auto* const menu = New<TQuickPopupMenu>(nullptr);
  paramMenu_.reset(menu);
  menuParam_ = index;
  TParamMenuLine line;
  for (int number = 0; number < maxLines && Host().GetParamMenu(index, number, line); ++number) {
    TQuickMenuItem* const item =
        InsertQuickMenuItem(menu->Items(), -1, line.Text, On<&TVanticPlugin::ParamMenuClick>(this));
    item->SetEnabled(!(line.Flags & ParamMenuLineFlag::Disabled));
    item->SetChecked(line.Flags & ParamMenuLineFlag::Checked);
    item->Tag = number;
  }
  if (menu->Items()->Count() == 0) return;
  const TPoint mouse = GetCursorPos();
  const TWatch alive(menu);  // the menu is deleted together with this plug-in
  menuOpen_ = true;
  const AtExit closed([&] {
    if (alive) menuOpen_ = false;
  });
  menu->PopupEx(mouse.X, mouse.Y, Screen->ActiveCustomForm, nullptr);
}

void TVanticPlugin::ParamMenuClick(TObject* item) {
  Host().ParamMenuCommand(menuParam_, static_cast<int>(static_cast<TMenuItem*>(item)->Tag));
}

std::int32_t TVanticEngine::ShowRenameDialog(std::int32_t x, std::int32_t y, const char* caption, char* name,
                                             std::uint32_t* color) {
  constexpr std::size_t nameSize = 256;
  constexpr std::uint32_t noColor = UINT32_MAX;
  return Serve([&](TVanticPlugin&) -> std::int32_t {
    if (!meshlo::Application || !MainQueue::OnMainThread() || !name) return 0;
    String newName = ToUtf16(name);
    const bool hasColor = color && *color != noColor;
    TColor newColor = hasColor ? static_cast<TColor>(*color & 0xFFFFFF) : NoNameColor;
    if (!EditNameColorDialog(x, y, ToUtf16(caption ? caption : ""), newName, newColor)) return 0;
    CopyUtf8(name, nameSize, newName);
    if (hasColor) *color = static_cast<std::uint32_t>(newColor);
    return -1;
  });
}

bool TVanticPlugin::SendWrapperKey(std::int64_t message, const TPluginKeyEvent& event) {
  return isWrapper_ && Dispatch(message, event.Character << 16 | event.Key, event.Shift) != 0;
}

void TVanticPlugin::ForwardWindowMessage(TMessage& message) {
  if (isWrapper_ && message.Msg == WM_MOUSEWHEEL) message.Result = MouseWheel(HighWord(message.WParam));
  const TViewHandle view = EditorHandle();
  if (!HandlesKeyMessages() || !view) return;
  Ask([&] {
    message.Result = SendMessage(reinterpret_cast<BridgeHandle>(view), message.Msg, message.WParam, message.LParam);
  });
  if (message.Result != 0) return;
  const std::uint32_t id = message.Msg >= CN_BASE ? message.Msg - CN_BASE : message.Msg;
  const auto window = reinterpret_cast<BridgeHandle>(module_.RealHost().Request(HostRequest::GetWindow));
  if (window) message.Result = SendMessage(window, id, message.WParam, message.LParam);
}

bool TVanticPlugin::ForwardMouseWheel(int x, int y, int delta, std::uint32_t shift) {
  if (isWrapper_) return MouseWheel(delta);
  const auto view = reinterpret_cast<BridgeHandle>(EditorHandle());
  if (!HandlesKeyMessages() || !view) return false;
  return Ask([&] {
    TControl* control = FindControl(view);
    if (!control) return false;
    const TPoint origin = control->ClientToScreen({0, 0});
    const TRect bounds{origin.X, origin.Y, origin.X + control->Width(), origin.Y + control->Height()};
    if (!bounds.Contains({x, y})) return false;
    const std::uint64_t turn = (shift & 0xFF) | static_cast<std::uint64_t>(static_cast<std::uint16_t>(delta)) << 16;
    const std::int64_t point = (x & 0xFFFF) | (y & 0xFFFF) << 16;
    return SendMessage(view, CM_MOUSEWHEEL, turn, point) != 0;
  });
}

}  // namespace meshlo
