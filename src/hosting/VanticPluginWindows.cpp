/*
 * Passes key messages and mouse wheel turns to the editor window of a native plug-in. Both methods
 * do nothing unless the plug-in handles key messages and has an editor, and both send to the
 * editor inside Ask. The message result tells whether the editor has used the input.
 */
#include "hosting/VanticEngine.h"
#include "hosting/VanticPlugin.h"
#include "window/Messages.h"
#include "window/WinControl.h"
#include "window/WindowApi.h"

// What native plug-ins need of the window framework.

namespace meshlo {

/// Parameter menus need the toolkit's popup menu, and the dialog its name editor.
void TVanticPlugin::ShowParamMenu(int /*index*/) {}
std::int32_t TVanticEngine::ShowRenameDialog(std::int32_t, std::int32_t, const char*, char*, std::uint32_t*) {
  return 0;
}

void TVanticPlugin::ForwardWindowMessage(TMessage& message) {
  const TViewHandle view = EditorHandle();
  if (!HandlesKeyMessages() || !view) return;
  Ask([&] {
    message.Result = SendMessage(reinterpret_cast<BridgeHandle>(view), message.Msg, message.WParam, message.LParam);
  });
  // Only a message that the editor left unused goes on to the host window.
  if (message.Result != 0) return;
  // Control notifications are numbered from CN_BASE; the host window gets the plain message, so
  // CN_BASE + 0x100 becomes 0x100.
  const std::uint32_t id = message.Msg >= CN_BASE ? message.Msg - CN_BASE : message.Msg;
  const auto window = reinterpret_cast<BridgeHandle>(module_.GetHostWindow());
  if (window) message.Result = SendMessage(window, id, message.WParam, message.LParam);
}

bool TVanticPlugin::ForwardMouseWheel(int x, int y, int delta, std::uint32_t shift) {
  const auto view = reinterpret_cast<BridgeHandle>(EditorHandle());
  if (!HandlesKeyMessages() || !view) return false;
  return Ask([&] {
    TControl* control = FindControl(view);
    if (!control) return false;
    const TPoint origin = control->ClientToScreen({0, 0});
    // In screen coordinates, like x and y. A turn outside the editor is refused.
    const TRect bounds{origin.X, origin.Y, origin.X + control->Width(), origin.Y + control->Height()};
    if (!bounds.Contains({x, y})) return false;
    // The modifier keys take the low byte and the delta the upper word. The cast to 16 bits stops
    // the sign of a negative delta from filling the higher bits: -120 becomes 0xFF88.
    const std::uint64_t turn = (shift & 0xFF) | static_cast<std::uint64_t>(static_cast<std::uint16_t>(delta)) << 16;
    const std::int64_t point = (x & 0xFFFF) | (y & 0xFFFF) << 16;
    return SendMessage(view, CM_MOUSEWHEEL, turn, point) != 0;
  });
}

}  // namespace meshlo
