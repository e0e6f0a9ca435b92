/*
 * Turns mouse and key events of the scene into hovering, selecting and dragging. dragMode_ decides
 * the path: a left press sets it through StartInteraction, moves then go to DragMouseMove instead
 * of SetHover, and release or Escape ends the drag in EndDrag. dmClicked marks a press that has
 * already changed the selection and is not a drag; MouseUp resets it.
 */
#include <algorithm>

#include "editor/Scene.h"
#include "platform/Clock.h"
#include "platform/Numbers.h"
#include "toolkit/painting/CursorDrag.h"
#include "window/MouseHelp.h"
#include "window/MouseOwner.h"

namespace meshlo {

// The comparison is strict, so of two equally distant hits the earlier item in items_ wins. The
// result is empty if nothing was hit.
TSceneHit TScene::HitTest(TShiftState shift, float x, float y) {
  TSceneHit best;
  for (const auto& item : items_) {
    const TSceneHit hit = item->HitTest(shift, x, y);
    if (hit && (!best || hit.Distance < best.Distance)) best = hit;
  }
  return best;
}

void TScene::SetHover(const TSceneHit& hit) {
  const TSceneHit target = GetHoverTarget(hit);
  if (target != hover_) {
    // hover_ already holds the new target when HoverLeave and HoverEnter run.
    const TSceneHit before = std::exchange(hover_, target);
    if (before) HoverLeave(before);
    if (hover_) HoverEnter(hover_);
    Invalidate();
  }
  UpdateHoverHint();
}

/// Sets the hint for the object under the mouse. The boxes cover the scene, so they need it, too.
void TScene::UpdateHoverHint() {
  SetHint(GetPartHint(hover_));
  for (const auto& item : items_) item->PaintBox()->SetHint(Hint());
}

void TScene::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  // While the view is being moved with another button, the left one must not start a drag.
  if (button != mbLeft || dragMode_ != dmNone || HasQuickCapture(this)) return Super::MouseDown(button, shift, x, y);
  const TSceneHit hit = HitTest(shift, static_cast<float>(x), static_cast<float>(y));
  if (hit.Part == ItemPart && Has(soClickToFront)) BringItemToFront(*static_cast<TSceneItem*>(hit.Object));
  StartInteraction(x, y, shift, hit);
}

// Returns true only if a drag has begun. Expects dragMode_ to be dmNone.
bool TScene::StartInteraction(int x, int y, TShiftState shift, const TSceneHit& hit) {
  const TPointF point{static_cast<float>(x), static_cast<float>(y)};
  dragStart_ = {x, y};
  if (!hit && Has(soSelect)) {
    ClearSelection();
    dragRect_ = {x, y, x, y};
    BeginDrag(dmRubberBand, shift, nullptr, point);
  } else if (hit.Part == ItemPart) {
    auto& item = *static_cast<TSceneItem*>(hit.Object);
    if (shift & (ssCtrl | ssShift)) {
      if (shift & ssCtrl) ClearSelection();
      ToggleItemSelection(item);
      dragMode_ = dmClicked;
    } else {
      // Pressing a selected item keeps the selection, so the whole group moves. An unselected one
      // moves without the former selection.
      if (!item.Selected()) ClearSelection();
      const TPointF anchor = item.Anchor();
      BeginDrag(dmMoveItems, shift, &item, point, {point.X - anchor.X, point.Y - anchor.Y});
    }
  }
  if (dragMode_ == dmNone || dragMode_ == dmClicked) return false;
  SetDragStartPoint(x, y);
  return true;
}

// `start` is in client coordinates. Clearing movedBy_ limits UndoDrag to this drag.
void TScene::BeginDrag(int mode, TShiftState shift, TSceneItem* item, TPointF start, TPointF grabOffset) {
  dragMode_ = mode;
  dragPoint_ = start;
  grabOffset_ = grabOffset;
  movedBy_ = {};
  dragItem_ = item;
  StartCursorDrag(shift, ClientToScreen({RoundToInt(start.X), RoundToInt(start.Y)}));
  Invalidate();
}

void TScene::MouseMove(TShiftState shift, int x, int y) {
  if (dragMode_ != dmNone && dragMode_ != dmClicked) return DragMouseMove(shift, {x, y});
  SetHover(HitTest(shift, static_cast<float>(x), static_cast<float>(y)));
  const TCursor cursor = GetPartCursor(hover_);
  SetCursor(cursor);
  for (const auto& item : items_) {
    if (item->ControlRect().Contains({x, y})) item->PaintBox()->SetCursor(cursor);
  }
  Super::MouseMove(shift, x, y);
}

void TScene::DragMouseMove(TShiftState shift, TPoint at) {
  const TPoint delta = GetCursorDragDelta(ClientToScreen(at));
  // The delta has the opposite sign: (-3, 2) moves dragPoint_ by (3, -2). Until the threshold is
  // exceeded, only dragPoint_ follows the mouse.
  const auto dx = static_cast<float>(-delta.X), dy = static_cast<float>(-delta.Y);
  dragPoint_ = {dragPoint_.X + dx, dragPoint_.Y + dy};
  if (!IsDragThresholdExceeded(RoundToInt(dragPoint_.X), RoundToInt(dragPoint_.Y), -1)) return;
  SetDragStartPoint(NoDragStart, 0);
  DragBy(dx, dy, shift);
  InvalidateDrag();
}

void TScene::DragBy(float dx, float dy, TShiftState) {
  if (dragMode_ == dmMoveItems && dragItem_) return MoveDraggedItems(dx, dy);
  if (dragMode_ != dmRubberBand) return;
  const TPoint at{RoundToInt(dragPoint_.X), RoundToInt(dragPoint_.Y)};
  // Ordering the corners allows dragging in any direction: from (50, 40) to (20, 60) gives 20, 40,
  // 50, 60.
  dragRect_ = {std::min(dragStart_.X, at.X), std::min(dragStart_.Y, at.Y), std::max(dragStart_.X, at.X),
               std::max(dragStart_.Y, at.Y)};
  SelectInRect(dragRect_);
}

// Takes pixels, while positions are in units of the zoomed scene: 30 pixels at zoom 2 move an item
// by 15.
void TScene::MoveDraggedItems(float dx, float dy) {
  const TPaintListLock lock(this);
  const TPointF before = dragItem_->Position();
  dragItem_->MoveTo(before.X + dx / zoomX_, before.Y + dy / zoomY_);
  // The item may have reached a limit. The others move as far as it did, so that the selection keeps its shape.
  const TPointF after = dragItem_->Position();
  if (after == before) return;
  // Sums up the distance really covered, not the requested one, so that UndoDrag does not
  // overshoot after a limit was reached.
  movedBy_ = {movedBy_.X + after.X - before.X, movedBy_.Y + after.Y - before.Y};
  for (TSceneItem* item : selection_) {
    if (item == dragItem_) continue;
    item->MoveTo(item->Position().X + after.X - before.X, item->Position().Y + after.Y - before.Y);
  }
}

void TScene::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  if (button == mbLeft) {
    constexpr std::uint32_t afterDrag = 20;  // milliseconds; a click within this time belongs to the drag
    if (dragMode_ != dmNone && dragMode_ != dmClicked) {
      // Must be read before EndDrag, which resets dragMode_.
      const bool selected = dragMode_ == dmRubberBand;
      // Applies the final position, unless the coordinates are the CanceledPress marker.
      if (TPoint{x, y} != CanceledPress) DragMouseMove(shift, {x, y});
      EndDrag(shift);
      if (selected) DoSelectionChanged();
    } else if (dragMode_ == dmNone && GetTickCount() - lastDragEnd_ > afterDrag &&
               !HitTest(shift, static_cast<float>(x), static_cast<float>(y))) {
      ClearSelection();
    }
    if (dragMode_ == dmClicked) {
      dragMode_ = dmNone;
      DoSelectionChanged();
    }
  }
  Super::MouseUp(button, shift, x, y);
}

void TScene::KeyDown(std::uint16_t& key, TShiftState shift) {
  if (key != VK_ESCAPE || !MouseOwner::Control()) return Super::KeyDown(key, shift);
  key = 0;
  if (dragMode_ != dmNone && dragMode_ != dmClicked) {
    // Undoing comes first because EndDrag clears the mode and the item that UndoDrag needs.
    UndoDrag();
    EndDrag(shift);
  }
  MouseOwner::Cancel();
  UpdateHoverHint();
}

void TScene::UndoDrag() {
  if (dragMode_ == dmRubberBand) {
    ClearSelection();
    DoSelectionChanged();
  } else if (dragMode_ == dmMoveItems && dragItem_) {
    // MoveDraggedItems divides by the zoom, so the distance is multiplied first: 15 units at zoom
    // 2 become -30 pixels, then -15 units.
    MoveDraggedItems(-movedBy_.X * zoomX_, -movedBy_.Y * zoomY_);
    UpdateContentBounds();
  }
}

// DragFinished still sees the mode and item of the drag, as they are cleared after it. MouseUp
// compares lastDragEnd_ with the current time.
void TScene::EndDrag(TShiftState shift) {
  if (TPoint* back = CursorDragReturn(); back && CanRestoreCursor(shift)) {
    TPointF point{std::clamp(dragPoint_.X, 0.f, static_cast<float>(ClientWidth())),
                  std::clamp(dragPoint_.Y, 0.f, static_cast<float>(ClientHeight()))};
    if (dragMode_ == dmMoveItems && dragItem_) {
      // Puts the cursor back on the grabbed spot, even if the item stopped at a limit: anchor
      // (200, 80) and offset (10, 5) give (210, 85).
      point = {dragItem_->Anchor().X + grabOffset_.X, dragItem_->Anchor().Y + grabOffset_.Y};
    }
    *back = ClientToScreen({RoundToInt(point.X), RoundToInt(point.Y)});
  }
  EndCursorDrag();
  DragFinished(shift, dragPoint_);
  dragMode_ = dmNone;
  dragItem_ = nullptr;
  lastDragEnd_ = GetTickCount();
  Invalidate();
}

}  // namespace meshlo
