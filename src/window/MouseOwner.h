#pragma once

#include "bindings/BridgeObjects.h"

namespace meshlo {

class TControl;
class TCustomForm;

/// Who has the mouse. A press, a drag and a gesture belong to whoever got their beginning, until their end comes or
/// will not come any more. All modules over the same application share that. Main thread only.
class MouseOwner {
 public:
  /// The control that gets every mouse event; nullptr when each goes to the one under the pointer.
  static TControl* Control();
  /// With `outsideClient` the events that follow are those of the control's frame.
  static void SetControl(TControl* control, bool outsideClient = false);
  static bool OutsideClient();

  /// The form in which the left button went down.
  static TCustomForm* Form();
  /// What a mouse event of a form's window tells about presses. False when it belongs to a gesture.
  static bool TakeEvent(TCustomForm& form, const BridgeMouse& mouse);

  /// The control that took the touch gesture.
  static TControl* Gesture();
  static void SetGesture(TControl* control);
  /// The open menu, for gestures that begin on a control outside of it; else nullptr.
  static TControl* MenuOver(TControl* control);

  /// The end will not come, as when a dialog opens: nobody has the mouse, and who had it is told.
  static void Cancel();
  /// The same without a word.
  static void Clear();
  /// The control is on its way out, or has no view any more.
  static void Forget(const TControl* control);

 private:
  /// Who has the mouse for longer than a press, as an open menu, keeps it.
  static void CancelPress();
};

}  // namespace meshlo
