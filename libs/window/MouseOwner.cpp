/*
 * Decides from the mouse events of the forms which control, form or gesture the mouse belongs to.
 * UpdateFromEvent runs on each event, records the held buttons and repairs the state when a
 * release was lost. The owners are in the shared GlobalState, while the last press and the outside
 * flag are variables of this module. Cancel notifies the owner with messages, and Clear and Forget
 * just drop the references.
 */
#include "window/MouseOwner.h"

#include "bindings/BridgeObjects.h"
#include "platform/Clock.h"
#include "window/DragEngine.h"
#include "window/Form.h"
#include "window/WindowApi.h"

namespace meshlo {
namespace {

bool outsideClient = false;
MouseOwner::TPress lastPress;

}  // namespace

TControl* MouseOwner::Control() { return GlobalState().CaptureControl; }

void MouseOwner::SetControl(TControl* control, bool outside) {
  GlobalState().CaptureControl = control;
  outsideClient = outside;
}

bool MouseOwner::OutsideClient() { return outsideClient; }

TCustomForm* MouseOwner::Form() { return GlobalState().WindowCapture; }

bool MouseOwner::UpdateFromEvent(TCustomForm& form, const BridgeMouse& mouse) {
  TApplicationGlobalState& state = GlobalState();
  if (mouse.Action != MouseAction::Wheel) {
    constexpr auto held = static_cast<std::uint32_t>(MouseFlag::Buttons | MouseFlag::Double);
    const std::uint32_t before = state.MouseFlags;
    // Replaces just the button and double-click bits and keeps the others. If Left was set before
    // and a move arrives without it, the release was missed, and the press is canceled below.
    state.MouseFlags = (before & ~held) | (static_cast<std::uint32_t>(mouse.Flags) & held);
    // The release may be lost, for example to a dialog that opened during the press.
    if (mouse.Action == MouseAction::Move && (before & ~state.MouseFlags & MouseFlag::Buttons)) CancelPress();
  }
  // A press ends the current gesture, whose own end may have been lost.
  if (mouse.Action == MouseAction::Down) {
    state.GestureControl = nullptr;
    if (form.FormStyle() != fsMacPopupMenu) {
      lastPress = {form.ClientToScreen(NSPointToPoint({mouse.X, mouse.Y})), GetTickCount()};
    }
  }
  // A press has cleared the gesture above, so it gets past this check. Other events are ignored
  // while a gesture lasts.
  if (state.GestureControl) return false;
  if (mouse.Button == 0 && mouse.Action == MouseAction::Down) state.WindowCapture = &form;
  if (mouse.Button == 0 && mouse.Action == MouseAction::Up) state.WindowCapture = nullptr;
  if (mouse.Action == MouseAction::Move && !(state.MouseFlags & MouseFlag::Left)) state.WindowCapture = nullptr;
  return true;
}

MouseOwner::TPress MouseOwner::LastPress() { return lastPress; }

TControl* MouseOwner::Gesture() { return GlobalState().GestureControl; }
void MouseOwner::SetGesture(TControl* control) { GlobalState().GestureControl = control; }

TControl* MouseOwner::MenuOver(TControl* control) {
  const auto isInMenu = [](TControl* c) {
    const TCustomForm* const form = GetParentForm(c);
    return form && form->FormStyle() == fsMacPopupMenu;
  };
  return Control() && isInMenu(Control()) && !isInMenu(control) ? Control() : nullptr;
}

void MouseOwner::Cancel() {
  CancelDrag();
  GlobalState().WindowCapture = nullptr;
  GlobalState().GestureControl = nullptr;
  // Read after CancelDrag, which can change the owner. The field isn't cleared here directly, so a
  // control that ignores both messages can remain the owner.
  TControl* const control = Control();
  if (!control) return;
  const TControlWatch alive(control);
  control->Perform(WM_CANCELMODE);
  // The handler of WM_CANCELMODE may have deleted the control.
  if (alive) control->Perform(WM_CAPTURECHANGED);
}

void MouseOwner::CancelPress() {
  TControl* const control = Control();
  const TControlWatch alive(control);
  Cancel();
  // Without csCaptureMouse, the control didn't get the mouse from an ordinary press but asked for
  // it.
  const bool keeps = alive && !(control->ControlStyle & csCaptureMouse) && control->Visible();
  // An owner that a handler has set in the meantime takes precedence. Giving the mouse back also
  // resets the outside flag to false.
  if (keeps && !Control()) SetControl(control);
}

void MouseOwner::Clear() {
  SetControl(nullptr);
  GlobalState().WindowCapture = nullptr;
}

void MouseOwner::Forget(const TControl* control) {
  TApplicationGlobalState& state = GlobalState();
  if (state.CaptureControl == control) SetControl(nullptr);
  if (state.WindowCapture == control) state.WindowCapture = nullptr;
  if (state.GestureControl == control) state.GestureControl = nullptr;
}

}  // namespace meshlo
