/*
 * Keeps the tree of child controls and routes messages, bounds and mouse events through it.
 * Children live in two lists, and their combined order, plain ones before windowed ones, is the
 * index order that GetControl, ControlAtPos and the z-order methods share. Changes of properties
 * such as the color or DoubleBuffered arrive in Dispatch and are passed on to the children as a
 * second message. Handlers can free or move controls in the middle of an operation, so several
 * methods hold a TControlWatch and test it before they go on.
 */
#include "window/WinControl.h"

#include <algorithm>

#include "raster/GraphicsObjects.h"
#include "window/Application.h"
#include "window/DockTree.h"
#include "window/DragEngine.h"
#include "window/Form.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TWinControl)

TWinControl::TWinControl() = default;
TWinControl::~TWinControl() = default;

TWinControl::AlignQueue* TWinControl::newest_ = nullptr;

void TWinControl::Create(TComponent* owner) {
  Super::Create(owner);
  brush_ = New<TBrush>();
  brush_->SetColor(Color());
  Padding.OnChange = On<&TWinControl::PaddingChanged>(this);
  // Insert and Remove pick the child list by this flag, and Insert casts to TWinControl because of
  // it. It must be set before the control gets a parent and stay the same while it has one.
  IsWindowed = true;
}

void TWinControl::CreateParented(BridgeHandle parentWindow) {
  Create(nullptr);
  SetParentWindow(parentWindow);
}

void TWinControl::Destroy() {
  SetDockSite(false);
  // An alignment further up the call stack may still hold this control in its queue, and would
  // then lay out a freed object.
  for (AlignQueue* queue = newest_; queue; queue = queue->Older) std::erase(queue->Controls, this);
  if (parentWindow_) SetParentWindow(nullptr);
  if (Parent()) RemoveFocus(true);
  if (HandleAllocated()) DestroyWindowHandle();
  // Controls that were placed in a view with SetParentWindow are only detached, not freed.
  const auto embedded = [](TComponent* component) {
    const auto* control = dynamic_cast<TWinControl*>(component);
    return control && control->parentWindow_;
  };
  // The count is read again in each round, because freeing one child can take others with it.
  // Remove comes before Free, so the child has no parent any more when it is destroyed.
  while (ControlCount() > 0) {
    TControl* child = GetControl(ControlCount() - 1);
    Remove(child);
    if (!embedded(child)) child->Free();
  }
  // Runs backwards so that a removal does not shift the entries that are still to be visited. This
  // also catches owned controls that are not children.
  for (std::size_t i = Components().size(); i-- > 0;) {
    if (embedded(Components()[i])) RemoveComponent(Components()[i]);
  }
  FreeAndNil(brush_);
  Super::Destroy();
}

void TWinControl::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_SIZE:
      return WMSize(message);
    case WM_NCCALCSIZE:
      Super::Dispatch(message);
      if (HasClientEdge()) {
        auto& rect = *reinterpret_cast<TRect*>(message.LParam);
        // Takes one pixel off each side: a control of 100 x 50 gets a client area of 98 x 48 that
        // starts at (1, 1). GetClientRect and GetClientOrigin both get the border from this
        // message.
        rect = Grown(rect, -1);
      }
      return;
    case WM_SETFOCUS:
      if (TCustomForm* form = GetParentForm(this)) form->SetFocusedControl(this);
      return;
    case WM_SETCURSOR:
      return ShowCursorOver(ControlAtPos(ScreenToClient(GetCursorPos()), false, false));
    case WM_KEYDOWN:
      return WMKeyDown(message);
    case CN_KEYDOWN:
      return CNKeyDown(message);
    case CN_KEYUP:
      return CNKeyUp(message);
    case CM_DIALOGNAVKEY:
    case CM_DIALOGKEY:
      return Broadcast(message);
    case CM_VISIBLECHANGED: {
      // Removing the focus can run exit handlers, and one of them may free this control.
      const TControlWatch self(this);
      if (!Visible() && Parent()) RemoveFocus(false);
      if (self) UpdateControlState();
      return;
    }
    case CM_COLORCHANGED:
      Super::Dispatch(message);
      // The brush takes the new color before the children hear of it, so a child that looks at its
      // parent's brush finds the current color.
      brush_->SetColor(Color());
      return NotifyControls(CM_PARENTCOLORCHANGED);
    case CM_FONTCHANGED:
      Super::Dispatch(message);
      return NotifyControls(CM_PARENTFONTCHANGED);
    case CM_CURSORCHANGED:
      if (HandleAllocated() && Screen) ObjectSetPropHandle(Handle(), ViewProp::Cursor, Screen->GetCursors(Cursor()));
      if (!GetCapture() && GlobalState().MouseControl == this)
        Perform(WM_SETCURSOR, reinterpret_cast<std::uint64_t>(Handle()), HTCLIENT);
      return;
    case CM_PARENTCTL3DCHANGED:
      if (!parentCtl3D_) return;
      // A nonzero WParam means that LParam carries the value; otherwise the parent is asked.
      // SetCtl3D treats the value as the control's own, so the inherited flag is set again
      // afterwards.
      if (message.WParam || Parent()) SetCtl3D(message.WParam ? message.LParam != 0 : Parent()->Ctl3D());
      parentCtl3D_ = true;
      return;
    case CM_SHOWINGCHANGED:
      if (HandleAllocated()) ObjectSetPropBool(Handle(), ViewProp::Shown, showing_);
      return;
    case CM_ENTER:
      return DoEnter();
    case CM_EXIT:
      return DoExit();
    case CM_SHOWHINTCHANGED:
      Super::Dispatch(message);
      return NotifyControls(CM_PARENTSHOWHINTCHANGED);
    case CM_RECREATEWND:
      return CMRecreateWnd();
    case CM_DOUBLEBUFFEREDCHANGED:
      Super::Dispatch(message);
      NotifyControls(CM_PARENTDOUBLEBUFFEREDCHANGED);
      return Invalidate();
    case CM_PARENTDOUBLEBUFFEREDCHANGED:
      if (!parentDoubleBuffered_) return;
      if (Parent()) SetDoubleBuffered(Parent()->DoubleBuffered());
      parentDoubleBuffered_ = true;
      return;
    case CM_CONTROLSIZECHANGED:
      Super::Dispatch(message);
      for (TControl* child : Children()) {
        if (child->ParentControlSize()) child->SetControlSize(ControlSize());
      }
      return;
    default:
      return Super::Dispatch(message);
  }
}

TControl* TWinControl::GetControl(int index) const {
  const auto i = static_cast<std::size_t>(index);
  // The plain children come first: with two of them, index 2 is winControls_[0]. A negative index
  // turns into a huge unsigned number, so at() throws for it just as for one past the end.
  return i < controls_.size() ? controls_[i] : winControls_.at(i - controls_.size());
}

DeletionSafeList<TControl> TWinControl::Children() const {
  std::vector<TControl*> all(controls_);
  all.insert(all.end(), winControls_.begin(), winControls_.end());
  return DeletionSafeList(all);
}

bool TWinControl::ContainsControl(const TControl* control) const {
  while (control && control != this) control = control->Parent();
  return control != nullptr;
}

void TWinControl::Broadcast(TMessage& message) {
  for (TControl* child : Children()) {
    // The list is a snapshot, so handlers may add or remove children during the loop. Once a child
    // has set a result, the rest are skipped.
    if (message.Result == 0) child->WindowProc(message);
  }
}

void TWinControl::NotifyControls(std::uint32_t message) {
  TMessage record{message, 0, 0, 0, 0};
  Broadcast(record);
}

void TWinControl::ShowControl(TControl*) {
  if (Parent()) Parent()->ShowControl(this);
}

void TWinControl::SetChildOrder(TComponent* child, int order) {
  if (auto* control = dynamic_cast<TControl*>(child)) control->SetZOrderPosition(order);
}

void TWinControl::Insert(TControl* control) {
  if (control->IsWindowed) {
    // The new child goes to the end of its list, which makes it the frontmost of its kind and, if
    // windowed, the last in tab order.
    winControls_.push_back(static_cast<TWinControl*>(control));
    tabList_.push_back(static_cast<TWinControl*>(control));
  } else {
    controls_.push_back(control);
  }
  control->parent_ = this;
}

void TWinControl::Remove(TControl* control) {
  if (control->IsWindowed) {
    std::erase(tabList_, control);
    std::erase(winControls_, control);
  } else {
    std::erase(controls_, control);
  }
  control->parent_ = nullptr;
}

// Links the child first, then lets it take over inherited properties, brings its view up to date
// and aligns it. Each of these steps can run handlers, so isStillChild is tested again and again.
// CM_CONTROLLISTCHANGE is sent before the child is in the list, CM_CONTROLCHANGE after everything
// else.
void TWinControl::InsertControl(TControl* control) {
  const auto child = reinterpret_cast<std::uint64_t>(control);
  const TControlWatch inserted(control);
  const auto isStillChild = [&] { return inserted && control->parent_ == this; };  // no handler has removed it
  Perform(CM_CONTROLLISTCHANGE, child, 1);
  Insert(control);
  // While the child is being read from a form definition, it is only linked and announced;
  // inheriting, views and alignment are left out.
  if (!control->IsReading()) {
    for (const std::uint32_t message :
         {CM_PARENTCOLORCHANGED, CM_PARENTFONTCHANGED, CM_PARENTSHOWHINTCHANGED, CM_PARENTBIDIMODECHANGED,
          CM_PARENTDOUBLEBUFFEREDCHANGED, CM_PARENTCTL3DCHANGED}) {
      if (isStillChild() && (message != CM_PARENTCTL3DCHANGED || control->IsWindowed)) control->Perform(message);
    }
    if (!isStillChild()) return;
    // If this control is already showing, only the new child needs an update.
    if (!showing_) {
      UpdateControlState();
    } else if (control->IsWindowed) {
      static_cast<TWinControl*>(control)->UpdateControlState();
    }
    if (isStillChild() && !control->Name.empty() && !Name.empty() && control->IsWindowed) {
      // If just one of the two has a view, the other one gets its view now, so that the block
      // below can connect them.
      if (control->HandleAllocated() && !HandleAllocated()) {
        HandleNeeded();
      } else if (!control->HandleAllocated() && HandleAllocated()) {
        control->HandleNeeded();
      }
    }
    if (isStillChild() && control->HandleAllocated() && HandleAllocated()) {
      ObjectSetPropHandle(control->Handle(), ViewProp::Parent, Handle());
      control->SetViewBounds(control->BoundsRect());
    }
    if (isStillChild()) AlignControl(control);
  }
  if (isStillChild()) Perform(CM_CONTROLCHANGE, child, 1);
}

// Undoes InsertControl in reverse: CM_CONTROLCHANGE goes out while the control is still a child,
// CM_CONTROLLISTCHANGE after it has left the list. The remaining children are then aligned to fill
// the gap.
void TWinControl::RemoveControl(TControl* control) {
  const auto child = reinterpret_cast<std::uint64_t>(control);
  if (control->hostDockSite_ == this) control->LeaveDockSite();
  if (dockManager_) dockManager_->RemoveControl(control);  // the manager also places children that were never docked
  Perform(CM_CONTROLCHANGE, child, 0);
  if (control->IsWindowed) {
    const TControlWatch self(this), removed(control);
    static_cast<TWinControl*>(control)->RemoveFocus(true);
    // Exit handlers may have freed either control or moved the child to another parent. In that
    // case there is nothing left to remove here.
    if (!self || !removed || control->parent_ != this) return;
  } else if (HandleAllocated()) {
    // A plain child has no view that could disappear, so its area has to be repainted, and this
    // must happen while it still has a parent.
    control->InvalidateControl(control->Visible(), false);
  }
  if (control->HandleAllocated() && HandleAllocated())
    ObjectSetPropHandle(control->Handle(), ViewProp::Parent, nullptr);
  Remove(control);
  Perform(CM_CONTROLLISTCHANGE, child, 0);
  Realign();
}

TRect TWinControl::GetClientRect() {
  TRect client{0, 0, Width(), Height()};
  Perform(WM_NCCALCSIZE, 0, reinterpret_cast<std::int64_t>(&client));
  // Moves the result to the origin, so only the size of the border remains visible here. Its
  // offset is what GetClientOrigin adds.
  return client.Moved(-client.Left, -client.Top);
}

TPoint TWinControl::GetClientOrigin() {
  const TPoint origin = Super::GetClientOrigin();
  TRect client = TRect{0, 0, Width(), Height()}.Moved(origin.X, origin.Y);
  Perform(WM_NCCALCSIZE, 0, reinterpret_cast<std::int64_t>(&client));
  return {client.Left, client.Top};
}

void TWinControl::SetBounds(int left, int top, int width, int height) {
  const TControlWatch self(this);
  // A control without a view, or one with a zero width or height, skips the message and takes the
  // bounds as given.
  if (HandleAllocated() && width != 0 && height != 0) {
    TWindowPos position;
    position.Handle = Handle();
    position.X = left;
    position.Y = top;
    position.Width = width;
    position.Height = height;
    Perform(WM_WINDOWPOSCHANGING, 0, reinterpret_cast<std::int64_t>(&position));
    if (!self) return;
    // Handlers of the message can change the position but not the size, as only X and Y are read
    // back. For the main form, even the position is ignored.
    if (!Application || Application->MainForm() != this) {
      left = position.X;
      top = position.Y;
    }
  }
  Super::SetBounds(left, top, width, height);
  if (!self) return;
  UpdateAnchorRules();
  UpdateExplicitBounds();
  RequestAlign();
}

void TWinControl::ScaleBy(int m, int d) {
  const TControlWatch self(this);
  const TRect before = BoundsRect();
  ChangeScale(m, d);
  if (!self) return;
  // Scaling may also move the control. This puts it back at its old corner and keeps the new size.
  SetBounds(before.Left, before.Top, Width(), Height());
}

void TWinControl::ChangeScaleDpi(int m, int d, bool isDpiChange) {
  // Holds back alignment until the children, the control and its padding all have the new scale.
  // Otherwise a pass could mix scaled and unscaled values.
  const auto lock = LockAlign();
  const TControlWatch self(this);
  for (TControl* child : Children()) child->ChangeScale(m, d);
  if (!self) return;
  // Anchored children refer to this size while the form loads, so it must grow with them: at
  // 144/96, 400 x 300 becomes 600 x 450.
  if (m != d && IsLoading()) DesignSize = {MulDiv(DesignSize.X, m, d), MulDiv(DesignSize.Y, m, d)};
  Super::ChangeScaleDpi(m, d, isDpiChange);
  if (!self) return;
  Padding.SetBounds(MulDiv(Padding.Left(), m, d), MulDiv(Padding.Top(), m, d), MulDiv(Padding.Right(), m, d),
                    MulDiv(Padding.Bottom(), m, d));
}

void TWinControl::SetZOrderPosition(int position) {
  if (!Parent()) return;
  auto& siblings = Parent()->winControls_;
  const auto self = std::ranges::find(siblings, this);
  if (self == siblings.end()) return;
  const int last = static_cast<int>(siblings.size()) - 1;
  // The position counts all children, but a windowed control can only move among its own kind.
  // With three plain and four windowed children, position 5 becomes index 2, and positions 0 to 3
  // all become index 0.
  position = std::clamp(position - static_cast<int>(Parent()->controls_.size()), 0, last);
  const auto target = siblings.begin() + position;
  // Moves one element and keeps the order of the others: in A B C D, moving A to index 2 gives B C
  // A D. The tab order is a separate list and does not change.
  if (self < target) {
    std::rotate(self, self + 1, target + 1);
  } else {
    std::rotate(target, self, self + 1);
  }
  if (HandleAllocated() && Parent()->HandleAllocated())
    Cocoa.QNControlSetParent(Handle(), Parent()->Handle(), Parent()->ViewAbove(this));
}

void TWinControl::SetZOrder(bool topMost) {
  if (Parent())
    SetZOrderPosition(topMost ? Parent()->ControlCount() - 1 : static_cast<int>(Parent()->controls_.size()));
}

void TWinControl::SetCtl3D(bool value) { SetOwnValue(ctl3D_, value, parentCtl3D_, CM_CTL3DCHANGED); }
void TWinControl::SetParentCtl3D(bool value) { SetInherited(parentCtl3D_, value, CM_PARENTCTL3DCHANGED); }

void TWinControl::SetDoubleBuffered(bool value) {
  SetOwnValue(doubleBuffered_, value, parentDoubleBuffered_, CM_DOUBLEBUFFEREDCHANGED);
}

void TWinControl::SetParentDoubleBuffered(bool value) {
  SetInherited(parentDoubleBuffered_, value, CM_PARENTDOUBLEBUFFEREDCHANGED);
}

void TWinControl::SetParentBackground(bool value) {
  if (ParentBackground() == value) return;
  // Flipping the bit is enough, because the check above has made sure that the value differs.
  ControlStyle ^= csParentBackground;
  Invalidate();
}

void TWinControl::SetTabStop(bool value) {
  if (tabStop_ == value) return;
  tabStop_ = value;
  if (HandleAllocated()) ObjectSetPropBool(Handle(), ViewProp::TabStop, value);
  Perform(CM_TABSTOPCHANGED);
}

TControl* TWinControl::ControlAtPos(TPoint point, bool allowDisabled, bool allowWinControls) {
  if (!GetClientRect().Contains(point)) return nullptr;
  // Goes from the last index to the first, so the frontmost child wins and windowed children are
  // tried before plain ones.
  for (int i = ControlCount(); i-- > 0;) {
    TControl* child = GetControl(i);
    const TPoint inside{point.X - child->Left(), point.Y - child->Top()};
    // A windowed control is also hit on its border. A plain control can extend its client area beyond its bounds.
    const TRect area = child->IsWindowed ? TRect{0, 0, child->Width(), child->Height()} : child->GetClientRect();
    if (area.Contains(inside) && child->Visible() && (child->Enabled() || allowDisabled) &&
        !(child->ControlStyle & csNoStdEvents) && (!child->IsWindowed || allowWinControls) &&
        child->Perform(CM_HITTEST, 0, PointToLParam(inside)) != 0) {
      return child;
    }
  }
  return nullptr;
}

// Passes the event down the tree until it reaches the control that should handle it. A running
// drag comes first, then the control that has captured the mouse, then the child under the point;
// only if none applies does this control handle the event itself.
void TWinControl::HandleMouseEvent(TEventData& event, TPoint screenPoint, TPoint clientPoint, int hitTest) {
  const auto& mouse = event.As<BridgeMouse>();
  if (IsDragging()) {
    event.Result = 1;
    return DragWithMouse(mouse, screenPoint);
  }
  TControl* capture = GetCaptureControl();
  if (capture && capture != this) {
    const TPoint point = capture->ScreenToClient(screenPoint);
    // This does not loop: in the capturing control, capture equals this, so it does not forward
    // the event again.
    return capture->HandleMouseEvent(event, screenPoint, point,
                                     capture->GetClientRect().Contains(point) ? HTCLIENT : HTNOWHERE);
  }
  // Any value other than HTCLIENT skips the search for children below, so the event goes straight
  // to the base class.
  if (!capture && hitTest == HTCLIENT && (ControlStyle & csNoOwnView)) hitTest = HTVSCROLL;
  if (!capture && hitTest == HTCLIENT && Enabled()) {
    if (mouse.Action == MouseAction::Down && IsForm) {
      auto* form = static_cast<TCustomForm*>(this);
      // A form without its own native window is given the focus here on a mouse press, before the
      // child under the mouse receives the event.
      if (!form->NativeWindow() && !form->Active()) Perform(WM_SETFOCUS);
    }
    if (TControl* child = ControlAtPos(clientPoint, false)) {
      TRect client{0, 0, child->Width(), child->Height()};
      child->Perform(WM_NCCALCSIZE, 0, reinterpret_cast<std::int64_t>(&client));
      // Converts to the child's client area by taking off its position and its border. A click at
      // (50, 40) on a child at (20, 10) with a one-pixel edge becomes (29, 29).
      const TPoint point{clientPoint.X - child->Left() - client.Left, clientPoint.Y - child->Top() - client.Top};
      return child->HandleMouseEvent(event, screenPoint, point,
                                     child->GetClientRect().Contains(point) ? HTCLIENT : HTNOWHERE);
    }
  }
  Super::HandleMouseEvent(event, screenPoint, clientPoint, hitTest);
}

void TWinControl::ShowCursorOver(const TControl* child) {
  if (!Screen) return;
  // The first cursor that is not crDefault wins: that of the screen, then the child's, then this
  // control's own.
  TCursor cursor = Screen->Cursor();
  if (cursor == crDefault && child) cursor = child->Cursor();
  if (cursor == crDefault) cursor = Cursor();
  meshlo::SetCursor(Screen->GetCursors(cursor));
}

}  // namespace meshlo
