/*
 * Creates, shows, recreates and destroys the native view of a control, and can place a control
 * inside a view that is not one of ours. Showing runs from parent to child: UpdateControlState
 * checks the ancestors, and UpdateShowing then creates the view, visits the children and announces
 * the change. Destruction visits the children before the base class removes the control's own
 * view. Handlers that run on the way may delete the control, so a TControlWatch is tested before
 * members are used again.
 */
#include <algorithm>
#include <cmath>

#include "bindings/DragDrop.h"
#include "platform/Clock.h"
#include "window/Form.h"
#include "window/WinControl.h"
#include "window/WindowApi.h"

// The native view of a control: when it exists, when it is shown, and how it is placed in a foreign view.

namespace meshlo {

bool TWinControl::HasClientEdge() const {
  return (createParams_.ExStyle & WS_EX_CLIENTEDGE) && (ControlStyle & csNativeView) && !(ControlStyle & csNoOwnView);
}

void TWinControl::CreateWnd() {
  createParams_ = {};
  CreateParams(createParams_);
  const TControlWatch self(this);
  Super::CreateWnd();
  // Creation can also end without a view, and all steps below need its handle.
  if (!self || !HandleAllocated()) return;
  // Children that come from another parent may already have views.
  for (TWinControl* child : winControls_) {
    if (child->HandleAllocated()) ObjectSetPropHandle(child->Handle(), ViewProp::Parent, Handle());
  }
  ObjectSetPropBool(Handle(), ViewProp::TabStop, tabStop_);
  // A target that was set before the view existed was only stored by SetDropTarget, so it is
  // registered here.
  if (dropTarget_) meshlo::DragDrop().RegisterDragDrop(Handle(), dropTarget_);
  Perform(WM_SIZE, 0, PointToLParam(lastClientSize_));
}

void TWinControl::SetDropTarget(IDropTarget* value) {
  if (dropTarget_ && HandleAllocated()) meshlo::DragDrop().RevokeDragDrop(Handle());
  dropTarget_ = value;
  if (dropTarget_ && HandleAllocated()) meshlo::DragDrop().RegisterDragDrop(Handle(), dropTarget_);
}

// Finds the nearest later sibling that has a view. With children A, B and C, where B has no view,
// the result for A is the view of C, and for C it is null.
BridgeHandle TWinControl::ViewAbove(const TWinControl* child) const {
  auto sibling = std::ranges::find(winControls_, child);
  if (sibling != winControls_.end()) ++sibling;
  const auto found = std::find_if(sibling, winControls_.end(), [](TWinControl* c) { return c->HandleAllocated(); });
  return found == winControls_.end() ? nullptr : (*found)->Handle();
}

void TWinControl::DestroyHandle() {
  if (!HandleAllocated()) return;
  const TControlWatch self(this);
  for (TWinControl* child : DeletionSafeList(winControls_)) child->DestroyHandle();
  if (self) Super::DestroyHandle();
}

void TWinControl::DisposeHandle() {
  if (dropTarget_ && HandleAllocated()) meshlo::DragDrop().RevokeDragDrop(Handle());
  const TControlWatch self(this);
  for (TWinControl* child : DeletionSafeList(winControls_)) {
    if (child->HandleAllocated()) child->DestroyWindowHandle();
  }
  if (self) Super::DisposeHandle();
  // UpdateShowing compares this flag with the wanted state, so clearing it makes a visible control
  // announce itself again once it has a new view.
  if (self) showing_ = false;
}

void TWinControl::CMRecreateWnd() {
  // Read before the view is destroyed, because the focus must be given to its successor below.
  const bool wasFocused = Focused();
  const TControlWatch self(this);
  DestroyHandle();
  if (self) UpdateControlState();
  if (!self || !wasFocused || !HandleAllocated()) return;
  TCustomForm* form = GetParentForm(this);
  if (IsForm) {
    SetFocus();
  } else if (form && form->NativeWindow()) {
    ObjectSetPropHandle(form->NativeWindow(), WindowProp::FocusedView, Handle());
  }
}

void TWinControl::UpdateControlState() {
  for (TWinControl* parent = Parent(); parent; parent = parent->Parent()) {
    // Each ancestor is checked, not just the nearest: hiding a control does not visit its
    // children, so they keep their own showing_.
    if (!parent->showing_) return;
  }
  UpdateShowing();
}

void TWinControl::UpdateShowing() {
  const bool showing = Visible() && !IsLoading();
  const TControlWatch self(this);
  if (showing) {
    if (!HandleAllocated()) CreateHandle();
    if (!self) return;
    for (TWinControl* child : DeletionSafeList(winControls_)) {
      // A handler of an earlier sibling may have moved this child to another parent.
      if (child->Parent() == this) child->UpdateShowing();
    }
  }
  if (!self || !HandleAllocated() || showing_ == showing) return;
  // Set before the message, so that a nested call sees the new value and does not send it again.
  // If a handler throws, the old value returns and a later call can retry.
  showing_ = showing;
  try {
    Perform(CM_SHOWINGCHANGED);
  } catch (...) {
    if (self) showing_ = !showing;
    throw;
  }
}

void* TWinControl::GetNSView() { return ObjectGetPropPointer(GetHandle(), ViewProp::NativeView); }

// Rounds to a whole factor: 1.25 becomes 1, and 1.75 becomes 2.
int TWinControl::GetBackingScaleFactor() { return static_cast<int>(std::nearbyint(Cocoa.QNBackingscale())); }

BridgeHandle TWinControl::GetParentHandle() {
  if (parentWindow_) return parentWindow_;
  return Parent() ? Parent()->GetHandle() : nullptr;
}

// Null or the handle of a windowed control of ours leads to an ordinary parent. Another view gets
// a borderless form as host, and the control becomes the child of that form.
void TWinControl::SetParentWindow(BridgeHandle value) {
  if (parentWindow_ == value) return;
  parentWindow_ = value;
  TControl* owner = IsQNControlView(value) ? FindControl(value) : nullptr;
  if (!value || (owner && owner->IsWindowed)) {
    SetParent(static_cast<TWinControl*>(owner));
    // Freed only after SetParent, so that the control has left the host by then.
    FreeAndNil(parentWindowHost_);
    return;
  }
  if (!parentWindowHost_) {
    parentWindowHost_ = NewBy<TForm>(&TForm::CreateNew, nullptr);
    parentWindowHost_->SetBorderStyle(bsNone);
    parentWindowHost_->SetBounds(0, 0, Width(), Height());
  }
  parentWindowHost_->SetParentWindow(value);
  FitParentWindowHost(BoundsRect());
  parentWindowHost_->Show();
  SetParent(parentWindowHost_);
}

void TWinControl::SetViewBounds(const TRect& rect) {
  FitParentWindowHost(rect);
  Super::SetViewBounds(rect);
}

void TWinControl::FitParentWindowHost(const TRect& rect) {
  if (!parentWindowHost_) return;
  // Only the size follows the control; the host keeps its place. Bounds of (10, 20, 110, 70) make
  // it 100 x 50.
  parentWindowHost_->SetBounds(parentWindowHost_->Left(), parentWindowHost_->Top(), rect.Width(), rect.Height());
}

void TWinControl::Update() {
  constexpr std::uint32_t ShortestInterval = 16;
  if (!HandleAllocated()) return;
  const std::uint32_t now = GetTickCount();
  // Calls that come too early are dropped, not delayed: one after 15 ms does nothing, one after 16
  // ms updates. The first call passes because updated_ is still false.
  if (updated_ && now - lastUpdateTick_ < ShortestInterval) return;
  Cocoa.QNControlUpdate(Handle());
  lastUpdateTick_ = now;
  updated_ = true;
}

}  // namespace meshlo
