#pragma once

#include "runtime/Component.h"
#include "window/ControlTypes.h"

namespace meshlo {

class TForm;

/// What is dragged, and where it is. A handler of OnStartDrag can make one of its own: it stays the handler's, and
/// targets get it as the source.
class TDragObject : public TObject {
  MESHLO_CLASS(TDragObject, TObject)
 public:
  TWatch<TControl> DragTarget;  // the control that is asked, with an OnDragDrop
  TPoint DragPos;               // the mouse on the screen
  TPoint DragTargetPos;         // and in the target
  bool Dropped = false;         // released, not cancelled

  void Destroy() override;
  virtual TCursor GetDragCursor(bool accepted, TPoint /*at*/) { return accepted ? crDrag : crNoDrop; }
  /// The drag has ended; the target is nullptr when nobody took it.
  virtual void Finished(TControl* /*target*/, TPoint /*at*/) {}

  // What kinds of drags differ in
  virtual void Begin() {}
  /// Who is to be asked about this point of the screen.
  virtual TControl* FindTarget(TPoint screenPoint);
  virtual void AskTarget(TObject* source, TDragState state, bool& accept);
  /// The mouse moved, and the target was asked.
  virtual void Moved() {}
  /// The mouse was released; `accepted` is the target's last answer. Answers whether somebody took it.
  virtual bool Drop(TObject* source, bool accepted);
};

/// A control that is dragged onto others. Targets get the control itself as the source.
class TDragControlObject : public TDragObject {
  MESHLO_CLASS(TDragControlObject, TDragObject)
 public:
  TWatch<TControl> Control;

  using TObject::Create;
  void Create(TControl* control) { Control = control; }
  TCursor GetDragCursor(bool accepted, TPoint at) override;
  void Finished(TControl* target, TPoint at) override;
};

/// A control that is dragged to a place in a dock site, or out of it. That place is shown on the screen.
class TDragDockObject : public TDragControlObject {
  MESHLO_CLASS(TDragDockObject, TDragControlObject)
 public:
  TRect DockRect;                           // the place that it would get, on the screen
  TAlign DropAlign = alNone;                // the side of what lies under the mouse:
  TWatch<TControl> DropOnControl;           // a docked control, or the site itself
  double MouseDeltaX = 0, MouseDeltaY = 0;  // where the mouse holds the control, as a share of its size

  TCursor GetDragCursor(bool, TPoint) override { return crDefault; }
  void Destroy() override;
  void Finished(TControl* target, TPoint at) override;
  void Begin() override;
  TControl* FindTarget(TPoint screenPoint) override;
  void AskTarget(TObject* source, TDragState state, bool& accept) override;
  void Moved() override;
  bool Drop(TObject* source, bool accepted) override;

 private:
  void PositionDockRect();

  TForm* outline_ = nullptr;  // owned
};

}  // namespace meshlo
