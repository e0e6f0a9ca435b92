#include <algorithm>

#include "window/Application.h"
#include "window/DockTree.h"
#include "window/DragObject.h"

// Docked controls and their sites. While a control is being dragged, DragDock.cpp handles it.

namespace meshlo {

std::vector<TWinControl*> TWinControl::dockSites_;

bool TControl::Floating() {
  return hostDockSite_ && FloatingDockSiteClass && hostDockSite_->Is(*FloatingDockSiteClass);
}

void TControl::StoreDockSize() {
  const TAlign side = hostDockSite_ ? hostDockSite_->Align() : alNone;
  if (!hostDockSite_ || Floating()) {
    undockSize_ = {width_, height_};
  } else if (DockOrientation == doVertical || side == alTop || side == alBottom) {
    TBDockHeight = height_;
  } else if (DockOrientation == doHorizontal || side == alLeft || side == alRight) {
    LRDockWidth = width_;
  }
}

void TControl::Dock(TWinControl* site, const TRect& rect) {
  StoreDockSize();
  if (site != hostDockSite_) {
    LeaveDockSite();
    hostDockSite_ = site;
    if (site) site->dockClients_.push_back(this);
  }
  if (site && site == parent_) {
    SetBoundsRect(rect);
  } else {
    StoreBounds(rect);
  }
  if (!site) return SetParent(nullptr);
  site->DoAddDockClient(this, rect);
}

void TControl::LeaveDockSite() {
  TWinControl* const site = std::exchange(hostDockSite_, nullptr);
  if (!site) return;
  std::erase(site->dockClients_, this);
  if (TDockTree* manager = site->DockManager()) manager->RemoveControl(this);
  DockOrientation = doNone;
  site->DoRemoveDockClient(this);
}

void TControl::FloatAt(const TRect& screenRect) {
  if (FloatingDockSiteClass == &ClassType()) {
    Dock(nullptr, screenRect);
    if (Visible()) BringToFront();
    return;
  }
  if (!FloatingDockSiteClass) return Dock(nullptr, screenRect);
  if (!Floating()) {
    auto* const site = NewOf<TWinControl>(*FloatingDockSiteClass, static_cast<TComponent*>(Application));
    site->SetBoundsRect(screenRect);
    Dock(site, site->GetClientRect());
  }
  if (!hostDockSite_ || !parent_) return;  // a handler has undocked it again
  // `screenRect` is the place of the control, not of the window around it.
  const TPoint at = parent_->ClientToScreen({left_, top_});
  hostDockSite_->SetBounds(hostDockSite_->Left() + screenRect.Left - at.X, hostDockSite_->Top() + screenRect.Top - at.Y,
                           hostDockSite_->Width() + screenRect.Width() - width_,
                           hostDockSite_->Height() + screenRect.Height() - height_);
}

bool TControl::ManualFloat(const TRect& screenRect) {
  if (hostDockSite_ && !hostDockSite_->DoUnDock(nullptr, this)) return false;
  FloatAt(screenRect);
  return true;
}

bool TControl::ManualDock(TWinControl* site, TControl* dropControl, TAlign side) {
  const TPoint origin = parent_ ? parent_->ClientToScreen({left_, top_}) : TPoint{left_, top_};
  if (!site) return ManualFloat({origin.X, origin.Y, origin.X + UndockWidth(), origin.Y + UndockHeight()});
  if (hostDockSite_ && !hostDockSite_->DoUnDock(site, this)) return false;
  const Owned<TDragDockObject> object(New<TDragDockObject>(this));
  object->DragTarget = site;
  object->DropAlign = side;
  object->DropOnControl = dropControl;
  object->DockRect = {origin.X, origin.Y, origin.X + width_, origin.Y + height_};
  site->DockDrop(object.get(), left_, top_);
  DoEndDock(site, left_, top_);
  return true;
}

TAlign TControl::GetDockEdge(TPoint point) {
  if (point.X < 1) return alLeft;
  if (point.X >= width_) return alRight;
  if (point.Y < 1) return alTop;
  if (point.Y >= height_) return alBottom;
  const std::pair<int, TAlign> distances[] = {
      {point.X, alLeft}, {width_ - point.X, alRight}, {point.Y, alTop}, {height_ - point.Y, alBottom}};
  return std::ranges::min_element(distances, {}, &std::pair<int, TAlign>::first)->second;
}

void TWinControl::SetDockSite(bool value) {
  if (dockSite_ == value) return;
  dockSite_ = value;
  std::erase(dockSites_, this);
  if (value) dockSites_.push_back(this);
  if (!value) {
    for (TControl* client : std::exchange(dockClients_, {})) client->hostDockSite_ = nullptr;
  }
  UpdateDockManager();
}

void TWinControl::SetUseDockManager(bool value) {
  useDockManager_ = value;
  UpdateDockManager();
}

void TWinControl::UpdateDockManager() {
  if (dockSite_ && useDockManager_) {
    CreateDockManager();
  } else {
    dockManager_.reset();
  }
}

TDockTree* TWinControl::CreateDockManager() {
  const bool isNew = dockSite_ && useDockManager_ && !dockManager_;
  if (isNew) dockManager_ = std::make_unique<TDockTree>(*this);
  if (dockManager_) SetDoubleBuffered(true);
  if (isNew) {
    for (TControl* child : Children()) {
      if (dockManager_) dockManager_->InsertControl(child, alLeft);
    }
  }
  return dockManager_.get();
}

void TWinControl::GetSiteInfo(TControl* client, TRect& influenceRect, TPoint mousePos, bool& canDock) {
  constexpr int around = 10;
  const TPoint origin = GetClientOrigin();
  influenceRect = Grown(GetClientRect().Moved(origin.X, origin.Y), around);
  OnGetSiteInfo(this, client, influenceRect, mousePos, canDock);
}

void TWinControl::DockOver(TDragDockObject* source, int x, int y, TDragState state, bool& accept) {
  OnDockOver(this, source, x, y, state, accept);
}

void TWinControl::DockDrop(TDragDockObject* source, int x, int y) {
  TControl* const control = source->Control;
  const TControlWatch self(this), docked(control);  // handlers may free both
  {
    const auto lock = LockAlign();
    const TPoint origin = ScreenToClient({source->DockRect.Left, source->DockRect.Top});
    control->Dock(this, TRect{0, 0, source->DockRect.Width(), source->DockRect.Height()}.Moved(origin.X, origin.Y));
    if (self && docked && dockManager_) dockManager_->InsertControl(control, source->DropAlign, source->DropOnControl);
  }
  if (!self) return;
  if (TCustomForm* form = GetParentForm(this)) form->BringToFront();
  OnDockDrop(this, source, x, y);
}

void TWinControl::DoAddDockClient(TControl* client, const TRect&) {
  client->SetParent(this);
  if (dockManager_) client->SetAlign(alNone);  // the manager places it
}

bool TWinControl::DoUnDock(TWinControl* newTarget, TControl* client) {
  bool allow = true;
  OnUnDock(this, client, newTarget, allow);
  return allow;
}

void TWinControl::DockClientVisibleChanged(TControl* client) {
  if (dockManager_) dockManager_->ControlVisibilityChanged(client);
}

TControl* TWinControl::ReloadDockedControl(StringView name) {
  TComponent* const found = Owner() ? Owner()->FindComponent(name) : nullptr;
  return dynamic_cast<TControl*>(found ? found : FindComponent(name));
}

}  // namespace meshlo
