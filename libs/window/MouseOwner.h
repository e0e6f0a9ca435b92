#pragma once

#include "bindings/abi/CocoaBridge.h"
#include "platform/Geometry.h"

namespace meshlo {

class TControl;
class TCustomForm;

/// Keeps track of the control that has the mouse. A press, drag or gesture belongs to the control that received its
/// beginning until it ends or is canceled. This state is shared by all modules that use the same native application.
/// Main thread only.
class MouseOwner {
 public:
  /// The control that receives every mouse event; nullptr if events go to the control under the pointer.
  static TControl* Control();
  /// With `outsideClient`, the mouse events that follow are treated as events of the control's frame.
  static void SetControl(TControl* control, bool outsideClient = false);
  static bool OutsideClient();

  /// The form in which the left button was pressed, until it is released.
  static TCustomForm* Form();
  /// Updates the state from a mouse event of a form's window. Returns false if the event belongs to a gesture and must
  /// be ignored.
  static bool UpdateFromEvent(TCustomForm& form, const BridgeMouse& mouse);

  struct TPress {
    TPoint Position;         // on the screen
    std::uint32_t Time = 0;  // milliseconds, as from GetTickCount
  };
  /// The last press in a form of this module, except for menus.
  static TPress LastPress();

  /// The control that handles the current touch gesture.
  static TControl* Gesture();
  static void SetGesture(TControl* control);
  /// Returns the open menu if `control` is outside of it, otherwise nullptr. Gestures that begin there belong to the
  /// menu.
  static TControl* MenuOver(TControl* control);

  /// Ends a press, drag or gesture whose end will not arrive, for example because a dialog opens. The control that had
  /// the mouse is notified.
  static void Cancel();
  /// Releases the mouse without notifying the control that had it.
  static void Clear();
  /// Called when a control is destroyed or loses its view.
  static void Forget(const TControl* control);

 private:
  /// Like Cancel, but a visible control keeps the mouse if it captured it for longer than a press, as an open menu
  /// does.
  static void CancelPress();
};

}  // namespace meshlo
