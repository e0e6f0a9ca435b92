#include "window/DragEngine.h"

#include <cstdlib>
#include <exception>

#include "bindings/BridgeObjects.h"
#include "window/Application.h"
#include "window/DragObject.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TDragObject)
MESHLO_DEFINE_CLASS(TDragControlObject)

namespace {

struct Drag {
  bool Runs = false;  // also true while the drag object is being created
  TWatch<TControl> Control;
  TDragObject* Object = nullptr;
  bool IsOwn = false;  // the object was created here, not by a handler
  TPoint Start;
  int Threshold = 0;
  bool Begun = false;  // no longer waiting for the threshold
  bool Ending = false;
  TCursor CursorBefore = crDefault;
};
constinit Drag drag;

TObject* Source() {
  auto* const object = dynamic_cast<TDragControlObject*>(drag.Object);
  return object && drag.IsOwn ? static_cast<TObject*>(object->Control.Get()) : drag.Object;
}

/// Returns whether the target accepts the drop. Returns false without a target, or if its handler has ended the drag.
bool QueryTarget(TDragState state) {
  TDragObject* const object = drag.Object;
  if (!object || !object->DragTarget) return false;
  object->DragTargetPos = object->DragTarget->ScreenToClient(object->DragPos);
  bool accept = true;
  object->QueryTarget(Source(), state, accept);
  return accept && drag.Object && drag.Object->DragTarget;
}

void Follow(TPoint screenPoint) {
  if (!drag.Begun) {
    const int dx = std::abs(screenPoint.X - drag.Start.X), dy = std::abs(screenPoint.Y - drag.Start.Y);
    if (dx < drag.Threshold && dy < drag.Threshold) return;
    drag.Begun = true;
  }
  const TWatch next(drag.Object->FindTarget(screenPoint));
  if (!drag.Object) return;
  if (next != drag.Object->DragTarget) {
    QueryTarget(dsDragLeave);
    if (!drag.Object) return;
    drag.Object->DragTarget = next;
    drag.Object->DragPos = screenPoint;
    QueryTarget(dsDragEnter);
    if (!drag.Object) return;
  }
  drag.Object->DragPos = screenPoint;
  const bool accepted = QueryTarget(dsDragMove);
  if (!drag.Object) return;
  drag.Object->Moved();
  Screen->SetCursor(drag.Object->GetDragCursor(accepted, screenPoint));
}

/// Tells the target that the mouse leaves, and then drops the object if `drop` is set. Returns whether it was accepted.
bool Release(bool drop) {
  const bool accepted = drag.Begun && QueryTarget(dsDragLeave);
  return drop && drag.Begun && drag.Object && drag.Object->Drop(Source(), accepted);
}

void End(bool drop) {
  if (!drag.Object || drag.Ending) return;
  drag.Ending = true;
  drag.Object->Dropped = drop;
  SetCaptureControl(nullptr);
  Screen->SetCursor(drag.CursorBefore);
  std::exception_ptr error;
  const auto attempt = [&error](auto work) {
    try {
      work();
    } catch (...) {
      if (!error) error = std::current_exception();
    }
  };
  const bool isOverTarget = drag.Object->DragTarget != nullptr;
  const TPoint at = isOverTarget ? drag.Object->DragTargetPos : drag.Object->DragPos;
  bool accepted = false;
  attempt([&] { accepted = Release(drop); });
  // A handler may have freed the object, or the target.
  if (TDragObject* object = drag.Object) {
    attempt([&] {
      object->Finished(accepted ? object->DragTarget.Get() : nullptr, accepted || !isOverTarget ? at : TPoint());
    });
  }
  if (drag.Object && drag.IsOwn) drag.Object->Free();
  TControl* const control = drag.Control;
  const bool click = drop && !drag.Begun && control && (control->ControlState & csClicked);
  if (control) control->ControlState &= ~csClicked;
  drag = {};
  if (click) attempt([&] { control->Click(); });
  if (error) std::rethrow_exception(error);
}

}  // namespace

void TDragObject::Destroy() {
  DragObjectDestroyed(this);
  Super::Destroy();
}

TControl* TDragObject::FindTarget(TPoint screenPoint) {
  TControl* target = FindDragTarget(screenPoint, false);
  while (target && !target->OnDragDrop) target = target->Parent();
  return target;
}

void TDragObject::QueryTarget(TObject* source, TDragState state, bool& accept) {
  DragTarget->DragOver(source, DragTargetPos.X, DragTargetPos.Y, state, accept);
}

bool TDragObject::Drop(TObject* source, bool accepted) {
  if (accepted) DragTarget->DragDrop(source, DragTargetPos.X, DragTargetPos.Y);
  return accepted;
}

TCursor TDragControlObject::GetDragCursor(bool accepted, TPoint at) {
  return accepted && Control ? Control->DragCursor : Super::GetDragCursor(accepted, at);
}

void TDragControlObject::Finished(TControl* target, TPoint at) {
  if (Control) Control->DoEndDrag(target, at.X, at.Y);
}

// False while a drag ends: the handler of the drop may open a dialog, which needs the mouse.
bool IsDragging() { return drag.Object && !drag.Ending; }

void StartDrag(TControl* control, bool immediate, int threshold) {
  if (drag.Runs) return;
  drag.Runs = true;
  drag.Control = control;
  try {
    TDragObject* object = nullptr;
    TDragDockObject* dockObject = nullptr;
    const bool docks = control->DragKind == dkDock;
    docks ? control->DoStartDock(dockObject) : control->DoStartDrag(object);
    if (drag.Control != control) return;  // the control was freed, or the drag canceled
    if (dockObject) object = dockObject;
    drag.IsOwn = !object;
    if (!object) object = docks ? New<TDragDockObject>(control) : New<TDragControlObject>(control);
    drag.Object = object;
  } catch (...) {
    drag = {};
    throw;
  }
  drag.Object->DragTarget = nullptr;
  drag.Object->DragPos = drag.Start = GetCursorPos();
  drag.Object->Begin();
  drag.CursorBefore = Screen->Cursor();
  drag.Threshold = threshold;
  drag.Begun = immediate;
  if (immediate) Follow(drag.Start);
}

void CancelDrag() {
  if (drag.Object) return End(false);
  drag = {};
}

void DragWithMouse(const BridgeMouse& mouse, TPoint screenPoint) {
  const auto guarded = [](auto work) {
    try {
      work();
      return true;
    } catch (...) {
      Application->HandleException(nullptr);
      return false;
    }
  };
  const bool done = guarded([&] {
    if (mouse.Action == MouseAction::Up) End(true);
    if (mouse.Action == MouseAction::Move) Follow(screenPoint);
  });
  if (!done) guarded(CancelDrag);
}

void CancelOrphanedDrag() {
  if (drag.Runs && !drag.Control) CancelDrag();
}

void DragObjectDestroyed(const TDragObject* object) {
  if (drag.Object != object) return;
  drag.Object = nullptr;
  if (drag.Ending) return;
  Screen->SetCursor(drag.CursorBefore);
  drag = {};
}

}  // namespace meshlo
