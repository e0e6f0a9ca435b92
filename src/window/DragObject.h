#pragma once

#include "runtime/Object.h"
#include "window/ControlTypes.h"

namespace meshlo {

/// What is dragged, and where it is. A handler of OnStartDrag can make one of its own: it stays the handler's, and
/// targets get it as the source.
class TDragObject : public TObject {
  MESHLO_CLASS(TDragObject, TObject)
 public:
  TControl* DragTarget = nullptr;  // the control that is asked, with an OnDragDrop
  TPoint DragPos;                  // the mouse on the screen
  TPoint DragTargetPos;            // and in the target
  bool Dropped = false;            // released, not cancelled

  void Destroy() override;
  virtual TCursor GetDragCursor(bool accepted, TPoint /*at*/) { return accepted ? crDrag : crNoDrop; }
  /// The drag has ended; the target is nullptr when nobody took it.
  virtual void Finished(TControl* /*target*/, TPoint /*at*/) {}
};

/// A control that is dragged onto others. Targets get the control itself as the source.
class TDragControlObject : public TDragObject {
  MESHLO_CLASS(TDragControlObject, TDragObject)
 public:
  TControl* Control = nullptr;  // nullptr when it was freed meanwhile

  using TObject::Create;
  void Create(TControl* control) { Control = control; }
  TCursor GetDragCursor(bool accepted, TPoint at) override;
  void Finished(TControl* target, TPoint at) override;
};

}  // namespace meshlo
