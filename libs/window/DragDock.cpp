#include <algorithm>
#include <cmath>

#include "window/Application.h"
#include "window/DockTree.h"
#include "window/DragEngine.h"
#include "window/DragObject.h"
#include "window/Form.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

// Drags a control from one dock site to another.

namespace meshlo {

MESHLO_DEFINE_CLASS(TDragDockObject)

namespace {

/// Returns the position of the control's window, counted from the front.
std::ptrdiff_t WindowOrder(TControl* control) {
  while (control->Parent()) control = control->Parent();
  return std::ranges::find(Screen->CustomForms(), control) - Screen->CustomForms().begin();
}

bool CanDockIn(TWinControl* site, TControl* client, TPoint screenPoint) {
  const bool inside = client->IsWindowed && static_cast<TWinControl*>(client)->ContainsControl(site);
  const bool alone = site == client->HostDockSite() && site->DockClients().size() < 2;
  if (inside || alone || !site->Showing() || !site->Enabled() || !site->Visible()) return false;
  TRect influence;
  bool canDock = true;
  site->GetSiteInfo(client, influence, screenPoint, canDock);
  return canDock && influence.Contains(screenPoint);
}

}  // namespace

void TDragDockObject::Begin() {
  if (!Control) return;
  const TPoint origin = Control->ClientToScreen({0, 0});
  const auto share = [](int distance, int size) {
    return size > 0 ? std::clamp(double(distance) / size, 0.0, 1.0) : 0;
  };
  MouseDeltaX = share(DragPos.X - origin.X, Control->Width());
  MouseDeltaY = share(DragPos.Y - origin.Y, Control->Height());
  PositionDockRect();
}

TControl* TDragDockObject::FindTarget(TPoint screenPoint) {
  // The Ctrl key turns docking off, or on if AutoDragDocking is not set.
  if (!Control || IsKeyDown(VK_CONTROL) == Application->AutoDragDocking) return nullptr;
  TWatch<TWinControl> found;
  for (TWinControl* site : DeletionSafeList(TWinControl::DockSites())) {
    const TWatch alive(site);
    const bool accepts = CanDockIn(site, Control, screenPoint);
    if (!alive) CancelDrag();
    if (!IsDragging()) return nullptr;  // this object may have been freed
    if (!accepts) continue;
    // Of several sites in one window, the newest is the inner one.
    if (!found || WindowOrder(site) <= WindowOrder(found)) found = site;
  }
  return found;
}

void TDragDockObject::PositionDockRect() {
  auto* const site = static_cast<TWinControl*>(DragTarget.Get());
  DropOnControl = nullptr;
  if (!site || !site->DockManager()) {
    const int width = Control->UndockWidth(), height = Control->UndockHeight();
    const int left = static_cast<int>(std::nearbyint(DragPos.X - width * MouseDeltaX));
    const int top = static_cast<int>(std::nearbyint(DragPos.Y - height * MouseDeltaY));
    DockRect = {left, top, left + width, top + height};
    return;
  }
  TControl* under = FindDragTarget(DragPos, false);
  while (under && under != site && under->HostDockSite() != site) under = under->Parent();
  if (under != site && under != Control) DropOnControl = under;
  TControl* const beside = DropOnControl ? DropOnControl.Get() : site;
  DropAlign = beside->GetDockEdge(beside->ScreenToClient(DragPos));
  const TPoint origin = site->GetClientOrigin();
  DockRect = site->DockManager()->PositionDockRect(DropOnControl, DropAlign).Moved(origin.X, origin.Y);
}

void TDragDockObject::QueryTarget(TObject*, TDragState state, bool& accept) {
  if (!Control) return;
  PositionDockRect();
  static_cast<TWinControl*>(DragTarget.Get())->DockOver(this, DragTargetPos.X, DragTargetPos.Y, state, accept);
}

void TDragDockObject::Moved() {
  if (!Control) return;
  PositionDockRect();
  if (!outline_) {
    outline_ = NewBy<TForm>(&TForm::CreateNew, nullptr);
    outline_->SetBorderStyle(bsNone);
    outline_->SetFormStyle(fsStayOnTop);
    outline_->SetColor(clHighlight);
    outline_->SetAlphaBlend(true);
    outline_->SetAlphaBlendValue(80);
    outline_->SetIgnoreMouseEvents(true);  // the mouse must find the controls below
    outline_->ActivatesWhenShown = false;
  }
  outline_->SetBoundsRect(DockRect);
  outline_->SetVisible(true);
}

bool TDragDockObject::Drop(TObject*, bool accepted) {
  FreeAndNil(outline_);
  auto* const site = static_cast<TWinControl*>(DragTarget.Get());
  if (!Control || (site && !accepted)) return false;
  TWinControl* const host = Control->HostDockSite();
  if (host && !Control->Floating() && !host->DoUnDock(site, Control)) return false;
  if (!Control || DragTarget != site) return false;  // a handler freed one of them
  if (site) {
    site->DockDrop(this, DragTargetPos.X, DragTargetPos.Y);
  } else {
    Control->FloatAt(DockRect);
    DragTarget = Control ? Control->HostDockSite() : nullptr;
  }
  return true;
}

void TDragDockObject::Destroy() {
  FreeAndNil(outline_);
  Super::Destroy();
}

void TDragDockObject::Finished(TControl* target, TPoint at) {
  FreeAndNil(outline_);
  if (Control) Control->DoEndDock(target, at.X, at.Y);
}

}  // namespace meshlo
