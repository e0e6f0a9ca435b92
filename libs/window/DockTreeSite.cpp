#include <algorithm>

#include "window/ControlCanvas.h"
#include "window/DockTree.h"
#include "window/DragEngine.h"
#include "window/Form.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

// How the tree handles its site's messages, for the grabbers, close buttons and splitters between the controls.

namespace meshlo {

void TDockTree::WndProc(TMessage& message) {
  const auto handle = siteProc_;  // a copy, because the call may delete the tree
  const TPoint at = LParamToPoint(message.LParam);
  switch (message.Msg) {
    case WM_PAINT: {
      const TControlWatch alive(&site_);
      handle(message);
      if (alive) PaintSite(reinterpret_cast<TPaintContext*>(message.WParam));
      return;
    }
    case WM_SETCURSOR: {
      const Hit hit = HitTest(site_.ScreenToClient(GetCursorPos()));
      if (hit.What != Part::Splitter) break;
      SetCursor(Screen->GetCursors(hit.Zone->Parent->Orientation == doHorizontal ? crVSplit : crHSplit));
      message.Result = 1;
      return;
    }
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
      if (MouseDown(at, message.Msg == WM_LBUTTONDBLCLK)) return;
      break;
    case WM_MOUSEMOVE:
      if (splitter_) return MoveSplitter(at);
      ShowHint(HitTest(at));
      break;
    case WM_LBUTTONUP:
      if (splitter_ || controlToClose_) return MouseUp(at);
      break;
    case WM_CANCELMODE:
      splitter_ = nullptr;
      controlToClose_ = nullptr;
      break;
    default:
      break;
  }
  handle(message);
}

TDockTree::Hit TDockTree::HitTest(TPoint point) const { return HitTest(*top_, point); }

TDockTree::Hit TDockTree::HitTest(TDockZone& zone, TPoint point) const {
  if (zone.Control) {
    if (CloseButton(zone.Area).Contains(point)) return {&zone, Part::CloseButton};
    return {&zone, Grabber(zone.Area).Contains(point) ? Part::Grabber : Part::None};
  }
  const std::vector<TDockZone*> children = zone.VisibleChildren();
  for (TDockZone* child : children) {
    if (child->Area.Contains(point)) return HitTest(*child, point);
    TRect splitter = child->Area;
    if (zone.Orientation == doHorizontal) {
      splitter.Top = splitter.Bottom;
      splitter.Bottom += BorderWidth;
    } else {
      splitter.Left = splitter.Right;
      splitter.Right += BorderWidth;
    }
    if (child != children.back() && splitter.Contains(point)) return {child, Part::Splitter};
  }
  return {};
}

bool TDockTree::MouseDown(TPoint point, bool twice) {
  const Hit hit = HitTest(point);
  if (hit.What == Part::None) return false;
  if (hit.What == Part::Splitter || hit.What == Part::CloseButton) {
    site_.SetMouseCapture(true);
    splitter_ = hit.What == Part::Splitter ? hit.Zone : nullptr;
    controlToClose_ = hit.What == Part::CloseButton ? hit.Zone->Control : nullptr;
    return true;
  }
  TControl* const control = hit.Zone->Control;
  const TControlWatch alive(control);
  if (twice) {
    CancelDrag();
    control->ManualDock(nullptr);
    return true;
  }
  if (control->IsWindowed && static_cast<TWinControl*>(control)->CanFocus()) {
    static_cast<TWinControl*>(control)->SetFocus();
  }
  if (alive && control->DragKind == dkDock && control->DragMode == dmAutomatic) control->BeginDrag(false);
  return true;
}

void TDockTree::MoveSplitter(TPoint point) {
  const std::vector<TDockZone*> siblings = splitter_->Parent->VisibleChildren();
  const auto next = std::ranges::find(siblings, splitter_) + 1;
  if (next >= siblings.end()) return;  // a zone was hidden during the drag
  const bool stacked = splitter_->Parent->Orientation == doHorizontal;
  const TRect &own = splitter_->Area, &other = (*next)->Area;
  const int start = stacked ? own.Top : own.Left, end = stacked ? other.Bottom : other.Right;
  const int room = end - start;
  if (room < 2 * GrabberSize) return;
  const int at = std::clamp((stacked ? point.Y : point.X) - start, GrabberSize, room - GrabberSize);
  // The stored sizes can be larger than the site has room for. Continue with the visible ones.
  for (TDockZone* zone : siblings) zone->Size = (stacked ? zone->Area.Height() : zone->Area.Width()) + BorderWidth;
  splitter_->Size = at + BorderWidth / 2;
  (*next)->Size = room - splitter_->Size + BorderWidth;
  ResetBounds();
}

/// Shows the caption of the control as the hint of its grabber.
void TDockTree::ShowHint(const Hit& hit) {
  if (hit.What != Part::Grabber && hit.What != Part::CloseButton) {
    site_.Perform(CM_SHOWHINTCHANGED);  // shows the site's own hint
  } else if (site_.HandleAllocated()) {
    ObjectSetPropString(site_.Handle(), ViewProp::ToolTip, hit.Zone->Control->Caption());
  }
}

void TDockTree::MouseUp(TPoint point) {
  site_.SetMouseCapture(false);
  splitter_ = nullptr;
  TControl* const pressed = std::exchange(controlToClose_, nullptr);
  const Hit hit = HitTest(point);
  if (!pressed || hit.What != Part::CloseButton || hit.Zone->Control != pressed) return;
  if (pressed->IsForm) {
    static_cast<TCustomForm*>(pressed)->Close();
  } else {
    pressed->Hide();
  }
}

void TDockTree::PaintSite(TPaintContext* context) {
  if (!context) return;
  canvas_->SetHandle(context);
  const auto line = [&](TColor color, TPoint from, TPoint to) {
    canvas_->Pen()->SetColor(color);
    canvas_->MoveTo(from.X, from.Y);
    canvas_->LineTo(to.X, to.Y);
  };
  // Draws a raised bar.
  const auto bar = [&](const TRect& r) {
    line(clBtnHighlight, {r.Left, r.Top}, {r.Right, r.Top});
    line(clBtnHighlight, {r.Left, r.Top}, {r.Left, r.Bottom});
    line(clBtnShadow, {r.Left, r.Bottom}, {r.Right + 1, r.Bottom});
    line(clBtnShadow, {r.Right, r.Top}, {r.Right, r.Bottom});
  };
  const auto paint = [&](const auto& self, const TDockZone& zone) -> void {
    for (const TDockZone* child : zone.VisibleChildren()) self(self, *child);
    if (!zone.Control) return;
    const TRect grabber = Grabber(zone.Area), button = CloseButton(zone.Area);
    for (const int offset : {3, 6}) {
      bar(grabbersOnTop_
              ? TRect{grabber.Left + 2, grabber.Top + offset, button.Left - 2, grabber.Top + offset + 2}
              : TRect{grabber.Left + offset, button.Bottom + 2, grabber.Left + offset + 2, grabber.Bottom - 2});
    }
    const TRect cross = Grown(button, -3);
    line(clBtnText, {cross.Left, cross.Top}, {cross.Right, cross.Bottom});
    line(clBtnText, {cross.Left, cross.Bottom - 1}, {cross.Right, cross.Top - 1});
  };
  paint(paint, *top_);
  canvas_->SetHandle(nullptr);
}

}  // namespace meshlo
