#pragma once

#include "runtime/Component.h"
#include "window/ControlTypes.h"

namespace meshlo {

class TForm;

/// The state of a drag: what is dragged, and where. A handler of OnStartDrag can create an object of its own, which it
/// has to free; targets then receive this object as the source.
class TDragObject : public TObject {
  MESHLO_CLASS(TDragObject, TObject)
 public:
  TWatch<TControl> DragTarget;  // the control under the mouse that can accept the drop
  TPoint DragPos;               // the mouse in screen coordinates
  TPoint DragTargetPos;         // the mouse in the target's client coordinates
  bool Dropped = false;         // the mouse was released; otherwise the drag was canceled

  void Destroy() override;
  virtual TCursor GetDragCursor(bool accepted, TPoint /*at*/) { return accepted ? crDrag : crNoDrop; }
  /// Called when the drag has ended. `target` and `at` are those of TEndDragEvent.
  virtual void Finished(TControl* /*target*/, TPoint /*at*/) {}

  // Overridden for each kind of drag
  virtual void Begin() {}
  /// Returns the control that can accept a drop at this point of the screen.
  virtual TControl* FindTarget(TPoint screenPoint);
  virtual void QueryTarget(TObject* source, TDragState state, bool& accept);
  /// Called after each mouse move, when QueryTarget has returned.
  virtual void Moved() {}
  /// Called when the mouse is released. `accepted` is the last result of QueryTarget. Returns whether the drop was
  /// accepted.
  virtual bool Drop(TObject* source, bool accepted);
};

/// Drags a control onto others. Targets receive the control itself as the source.
class TDragControlObject : public TDragObject {
  MESHLO_CLASS(TDragControlObject, TDragObject)
 public:
  TWatch<TControl> Control;

  using TObject::Create;
  void Create(TControl* control) { Control = control; }
  TCursor GetDragCursor(bool accepted, TPoint at) override;
  void Finished(TControl* target, TPoint at) override;
};

/// Drags a control into a dock site or out of it, and shows its future place on the screen.
class TDragDockObject : public TDragControlObject {
  MESHLO_CLASS(TDragDockObject, TDragControlObject)
 public:
  TRect DockRect;                           // the future place of the control, in screen coordinates
  TAlign DropAlign = alNone;                // the side of DropOnControl, or of the site, where it will be docked
  TWatch<TControl> DropOnControl;           // the docked control under the mouse; nullptr for the whole site
  double MouseDeltaX = 0, MouseDeltaY = 0;  // where the mouse holds the control, from 0 to 1

  TCursor GetDragCursor(bool, TPoint) override { return crDefault; }
  void Destroy() override;
  void Finished(TControl* target, TPoint at) override;
  void Begin() override;
  TControl* FindTarget(TPoint screenPoint) override;
  void QueryTarget(TObject* source, TDragState state, bool& accept) override;
  void Moved() override;
  bool Drop(TObject* source, bool accepted) override;

 private:
  void PositionDockRect();

  TForm* outline_ = nullptr;  // owned
};

}  // namespace meshlo
