#include "window/Control.h"

#include "bindings/DragDrop.h"
#include "raster/GraphicsObjects.h"
#include "raster/Regions.h"
#include "runtime/Exceptions.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "window/Action.h"
#include "window/Application.h"
#include "window/DockForm.h"
#include "window/DragEngine.h"
#include "window/MouseOwner.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TControl)

TControl::TControl() : FloatingDockSiteClass(&TCustomDockForm::Info) {}
TControl::~TControl() = default;

TControlWatch* TControlWatch::newest_ = nullptr;
bool TControlWatch::hasWaitingForms_ = false;
TControl::MouseDelivery* TControl::currentDelivery_ = nullptr;

namespace {

/// Packs two coordinates into a message parameter. Allocated memory would leak if the message were dropped.
std::uint64_t PackPair(std::int32_t low, std::int32_t high) {
  return static_cast<std::uint32_t>(low) | static_cast<std::uint64_t>(static_cast<std::uint32_t>(high)) << 32;
}

}  // namespace

bool TControlWatch::AnyIn(const TWinControl* container) {
  for (const TControlWatch* watch = newest_; watch; watch = watch->older_) {
    if (container->ContainsControl(*watch)) return hasWaitingForms_ = true;
  }
  return false;
}

void TControlWatch::FreeWaitingForms() {
  hasWaitingForms_ = false;
  if (!Screen) return;
  for (TCustomForm* form : Screen->CustomForms()) {
    if (form->Released()) form->FreeLater();
  }
}

std::span<const Property> TControl::Published() {
  static constexpr Property list[] = {
      PublishedProperty<&TControl::Caption, &TControl::SetCaption>("Caption"),
      PublishedProperty<&TControl::Hint, &TControl::SetHint>("Hint"),
      PublishedProperty<&TControl::Action>("Action"),
  };
  return list;
}

void TControl::Create(TComponent* owner) {
  Super::Create(owner);
  font_ = New<TFont>();
  font_->OnChange = On<&TControl::FontChanged>(this);
  Margins.OnChange = On<&TControl::MarginsChanged>(this);
  WindowProc = On<&TControl::WndProc>(this);
}

void TControl::Destroy() {
  CancelOrphanedDrag();
  if (Application) Application->ControlDestroyed(this);
  LeaveDockSite();
  SetParent(nullptr);
  DestroyHandle();
  SetAction(nullptr);
  FreeAndNil(font_);
  Super::Destroy();
}

std::int64_t TControl::Perform(std::uint32_t message, std::uint64_t wParam, std::int64_t lParam) {
  const TControlWatch used(this);
  TMessage record{message, 0, wParam, lParam, 0};
  WindowProc(record);
  return record.Result;
}

bool TControl::SurvivesMessage(std::uint32_t message, std::uint64_t wParam, std::int64_t lParam) {
  const TControlWatch self(this);
  Perform(message, wParam, lParam);
  return self != nullptr;
}

void TControl::WndProc(TMessage& message) {
  if (!IsMouseMessage(message.Msg)) return Dispatch(message);
  if (!(ControlStyle & csDoubleClicks) && (message.Msg == WM_LBUTTONDBLCLK || message.Msg == WM_RBUTTONDBLCLK ||
                                           message.Msg == WM_MBUTTONDBLCLK || message.Msg == WM_XBUTTONDBLCLK)) {
    message.Msg -= WM_LBUTTONDBLCLK - WM_LBUTTONDOWN;
  }
  if (message.Msg == WM_LBUTTONDOWN || message.Msg == WM_LBUTTONDBLCLK) {
    if (DragMode == dmAutomatic) return BeginAutoDrag();
    ControlState |= csLButtonDown;
  }
  if (message.Msg == WM_LBUTTONUP) ControlState &= ~csLButtonDown;
  Dispatch(message);
}

void TControl::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_PAINT:
      Super::Dispatch(message);
      return PaintHandler(reinterpret_cast<TPaintContext*>(message.WParam));
    case WM_CANCELMODE:
      return WMCancelMode(message);
    case WM_MOUSEACTIVATE:
      message.Result = maActivateAndEat;
      if (parent_) message.Result = parent_->Perform(WM_MOUSEACTIVATE, message.WParam, message.LParam);
      return;
    case WM_CONTEXTMENU:
      return WMContextMenu(message);
    case WM_NCLBUTTONDOWN:
    case WM_NCLBUTTONUP:
    case WM_LBUTTONDOWN:
    case WM_LBUTTONUP:
    case WM_LBUTTONDBLCLK:
    case WM_RBUTTONDOWN:
    case WM_RBUTTONUP:
    case WM_RBUTTONDBLCLK:
    case WM_MBUTTONDOWN:
    case WM_MBUTTONUP:
    case WM_MBUTTONDBLCLK:
    case WM_XBUTTONDOWN:
    case WM_XBUTTONUP:
    case WM_XBUTTONDBLCLK:
    case WM_MOUSEMOVE:
      return WMMouse(message);
    case WM_MOUSEWHEEL:
    case WM_MOUSEHWHEEL:
      return WMMouseWheel(message);
    case CM_PARENTFONTCHANGED:
      if (!parentFont_) return;
      SetFont(message.WParam ? reinterpret_cast<TFont*>(message.LParam) : parent_ ? parent_->Font() : font_);
      parentFont_ = true;
      return;
    case CM_PARENTCOLORCHANGED:
      if (!parentColor_) return;
      SetColor(message.WParam ? static_cast<TColor>(message.LParam) : parent_ ? parent_->Color() : color_);
      parentColor_ = true;
      return;
    case CM_HITTEST:
      message.Result = 1;
      return;
    case CM_VISIBLECHANGED:
      return InvalidateControl(true, visible_ && (ControlStyle & csOpaque));
    case CM_ENABLEDCHANGED:
      if (handle_) ObjectSetPropBool(handle_, ViewProp::Enabled, enabled_);
      // A disabled control does not receive the release, and would never give up the mouse.
      if (!enabled_ && MouseCapture()) MouseOwner::Cancel();
      return;
    case CM_COLORCHANGED:
      return Invalidate();
    case CM_FONTCHANGED:
      return CMFontChanged();
    case CM_CURSORCHANGED:
      // Without a cursor of its own, the control shows an arrow. The parent's cursor may belong to a part of the
      // parent, such as the frame of a form.
      if (parent_ && Screen && GlobalState().MouseControl == this)
        meshlo::SetCursor(Screen->GetCursors(Screen->Cursor() != crDefault ? Screen->Cursor() : cursor_));
      return;
    case CM_MOUSEENTER:
    case CM_MOUSELEAVE: {
      const TControlWatch self(this);
      const bool entered = message.Msg == CM_MOUSEENTER;
      mouseInControl_ = entered;
      if (parent_) parent_->Perform(message.Msg, 0, reinterpret_cast<std::int64_t>(this));
      if (self) (entered ? OnMouseEnter : OnMouseLeave)(this);
      return;
    }
    case CM_SHOWHINTCHANGED:
      if (handle_) ObjectSetPropString(handle_, ViewProp::ToolTip, showHint_ ? GetToolTip() : String());
      return;
    case CM_PARENTSHOWHINTCHANGED:
      if (!parentShowHint_) return;
      if (parent_) SetShowHint(parent_->ShowHint());
      parentShowHint_ = true;
      return;
    case CM_RECREATEWND: {
      const TControlWatch self(this);
      DestroyHandle();
      if (self) CreateHandle();
      return;
    }
    case CM_MOUSEWHEEL:
    case CM_MOUSEWHEELHORZ:
      return CMMouseWheel(message);
    case CM_CONTROLSIZECHANGED:
      if (handle_) ObjectSetPropInt(handle_, ViewProp::ControlSize, controlSize_);
      return;
    case CM_INVALIDATE:
      if (message.WParam == 0 && message.LParam == 0) return Invalidate();
      return InvalidateViewRect(
          {static_cast<std::int32_t>(message.WParam), static_cast<std::int32_t>(message.WParam >> 32),
           static_cast<std::int32_t>(message.LParam), static_cast<std::int32_t>(message.LParam >> 32)});
    default:
      return Super::Dispatch(message);
  }
}

void TControl::DefaultHandler(TMessage& message) {
  const bool mouse =
      IsMouseMessage(message.Msg) || (message.Msg >= WM_NCMOUSEMOVE && message.Msg <= WM_NCXBUTTONDBLCLK);
  if (mouse && currentDelivery_ && currentDelivery_->Matches(this, message)) {
    currentDelivery_->Consumed = false;
  } else if (message.Msg == WM_LBUTTONUP && !(ControlStyle & csNativeMouseUp)) {
    // The release was sent by code. Tell the native window, which would otherwise still wait for the release.
    TCustomForm* form = GetParentForm(this);
    if (!form || !form->NativeWindow()) return;
    const TPoint point = ClientToScreen(LParamToPoint(message.LParam));
    BridgeMouse event;
    event.Action = MouseAction::Up;
    event.X = point.X - form->Left();
    event.Y = point.Y - form->Top();
    Cocoa.QNWindowPostMouseEvent(form->NativeWindow(), &event);
  } else if (message.Msg >= WM_KEYDOWN && message.Msg <= WM_KEYLAST) {
    if (TCustomForm* form = GetParentForm(this)) {
      message.Result = form->Perform(CM_DIALOGKEY, LowWord(message.WParam), message.LParam);
    }
  } else {
    Super::DefaultHandler(message);
  }
}

BridgeHandle TControl::GetHandle() {
  if (!IsWindowed) throw Exception("fail on gethandle");
  const TControlWatch self(this);
  HandleNeeded();
  return self ? Handle() : nullptr;
}

void TControl::HandleNeeded() {
  if (handle_) return;
  const TControlWatch self(this);
  if (parent_) parent_->HandleNeeded();
  if (self) CreateHandle();
}

void TControl::CreateHandle() {
  // Handlers may request the view while it is being created or destroyed.
  if (handle_ || IsDestroying() || (ControlState & (csCreating | csDestroyingHandle))) return;
  const auto creating = HoldState(csCreating);
  CreateWnd();
}

void TControl::CreateWnd() {
  if (IsWindowed) SetHandle(CreateControlHandle());
  if (!handle_) return;
  if (parent_ && parent_->Handle())
    Cocoa.QNControlSetParent(handle_, parent_->Handle(), parent_->ViewAbove(static_cast<TWinControl*>(this)));
  if (!IsForm || parent_) ObjectSetPropBool(handle_, ViewProp::Shown, false);
  ObjectSetPropInt(handle_, ViewProp::Anchors, 3);
  if (showHint_ && !hint_.empty()) Perform(CM_SHOWHINTCHANGED);
  if (SurvivesMessage(CM_CONTROLSIZECHANGED) && SurvivesMessage(CM_FONTCHANGED)) Perform(CM_CURSORCHANGED);
}

BridgeHandle TControl::CreateControlHandle() {
  const BridgeHandle application = Application ? Application->Handle() : nullptr;
  const BridgeRect frame = RectToNSRect(BoundsRect());
  return UsesControlView ? Cocoa.QNControlCreate(application, frame)
                         : Cocoa.QNControlCreateEmptyNSView(application, frame);
}

void TControl::SetHandle(BridgeHandle value) {
  handle_ = value;
  if (!value) return;
  if (ObjectGetPropInt(value, ViewProp::IsNative) == 1) ControlStyle |= csNativeView;
  ObjectSetPropPointer(value, ObjectProp::Owner, this);
  ObjectSetEventHandler(value, On<&TControl::HandleEvent>(this));
}

void TControl::DestroyHandle() {
  if (!handle_) return;
  const TControlWatch self(this);
  OnHandleDestroy(this);
  if (self) DestroyWnd();
}

void TControl::DestroyWindowHandle() {
  const TControlWatch self(this);
  const auto destroying = HoldState(csDestroyingHandle);
  DisposeHandle();
  if (self) handle_ = nullptr;
}

void TControl::DisposeHandle() {
  if (!SurvivesMessage(WM_DESTROY)) return;
  if (const BridgeHandle handle = std::exchange(handle_, nullptr)) Cocoa.QNObjectDispose(handle);
}

void TControl::RecreateWnd() {
  if (handle_) Perform(CM_RECREATEWND);
}

TRect TControl::GetViewBounds() { return ObjectGetPropRect(handle_, ViewProp::Frame); }

void TControl::SetViewBounds(const TRect& rect) {
  const bool sameSize = rect.Width() == width_ && rect.Height() == height_;
  ObjectSetPropRect(handle_, sameSize ? ViewProp::Position : ViewProp::Frame, rect);
}

TRect TControl::GetViewUpdateRect() const {
  return handle_ ? ObjectGetPropRect(handle_, ViewProp::DirtyRect) : TRect();
}

void TControl::HandleEvent(TEventData& event) {
  const TControlWatch used(this);
  switch (event.Kind) {
    case ObjectEvent::Posted: {
      TMessage message = TakePostedMessage(event);
      return WindowProc(message);
    }
    case FiredEvent:
      if (ControlStyle & csNativeClick) Click();
      return;
    default:
      return HandleViewEvent(event);
  }
}

void TControl::HandleViewEvent(TEventData& event) {
  switch (event.Kind) {
    case ViewEvent::FrameChanged:
      return UpdateBoundsFromView();
    case ViewEvent::Draw:
      Perform(WM_PAINT, reinterpret_cast<std::uint64_t>(ObjectGetPropPointer(handle_, ViewProp::PaintContext)));
      return;
    case ViewEvent::DragAndDrop:
      return HandleDragEvent(event);
    case ViewEvent::MouseActivate:
      event.Result = static_cast<std::int32_t>(Perform(WM_MOUSEACTIVATE));
      return;
    default:
      return;
  }
}

TControl* TControl::EnclosingControl() const {
  return parent_ || !IsWindowed ? parent_ : FindControl(static_cast<const TWinControl*>(this)->ParentWindow());
}

void TControl::HandleDragEvent(TEventData& event) {
  auto& drag = event.As<BridgeDrag>();
  if (drag.Phase == DragPhase::Query) {
    event.Result = 1;
    return;
  }
  TControl* target = drag.Phase == DragPhase::End ? nullptr : this;
  while (target && !meshlo::DragDrop().IsDragDropRegistered(target->handle_)) target = target->EnclosingControl();
  const TPoint screen = ClientToScreen(NSPointToPoint({drag.X, drag.Y}));
  const auto process = target && drag.Action == BridgeDrag::Dropped ? meshlo::DragDrop().ProcessDragDrop
                                                                    : meshlo::DragDrop().ProcessDragOver;
  process(target ? target->handle_ : nullptr, PointToNSPoint(screen), &drag);
}

void TControl::UpdateBoundsFromView() {
  if (const TRect bounds = GetViewBounds(); bounds != BoundsRect()) {
    const TControlWatch self(this);
    StoreBounds(bounds);
    RequestAlign();
    if (!self) return;
  }
  const TRect client = GetClientRect();
  if (TPoint{client.Right, client.Bottom} == lastClientSize_) return;
  lastClientSize_ = {client.Right, client.Bottom};
  if (!IsLoading()) Perform(WM_SIZE, 0xFFFFFFFF, PointToLParam(lastClientSize_));
}

void TControl::PaintHandler(TPaintContext* context) {
  Perform(WM_ERASEBKGND, reinterpret_cast<std::uint64_t>(context));
  PaintWindow(context);
}

void TControl::Invalidate() {
  const BridgeHandle handle = handle_;
  if (!handle) return;
  if (!MainQueue::OnMainThread()) return PostMessage(handle, CM_INVALIDATE);
  if (UsesControlView) Cocoa.QNControlInvalidate(handle, nullptr);
}

void TControl::InvalidateViewRect(const TRect& rect) {
  const BridgeHandle handle = handle_;
  if (!handle || rect.Empty()) return;
  if (!MainQueue::OnMainThread()) {
    return PostMessage(handle, CM_INVALIDATE, PackPair(rect.Left, rect.Top),
                       static_cast<std::int64_t>(PackPair(rect.Right, rect.Bottom)));
  }
  if (!UsesControlView) return;
  TRect view = rect;
  Perform(WM_NCCALCSIZE, 0, reinterpret_cast<std::int64_t>(&view));
  const BridgeRect area = RectToNSRect(TRect{0, 0, rect.Width(), rect.Height()}.Moved(view.Left, view.Top));
  Cocoa.QNControlInvalidate(handle, &area);
}

void TControl::Update() {
  if (parent_) parent_->Update();
}

void TControl::Repaint() {
  Invalidate();
  Update();
}

void TControl::InvalidateControl(bool isVisible, bool /*isOpaque*/) {
  if (isVisible && parent_) parent_->InvalidateViewRect(BoundsRect());
}

TRect TControl::GetOpaqueRect() {
  return (ControlStyle & csOpaque) && Opacity >= 256 ? TRect{0, 0, width_, height_} : TRect();
}

RegionHandle TControl::GetRepaintRegion() { return CreateRectRgnIndirect(GetRepaintRect()); }

void TControl::MakeTransparent(BridgeHandle view) {
  if (!view && UsesControlView) view = handle_;
  if (view) Cocoa.QNControlMakeTransparent(view);
}

TControl* FindControl(BridgeHandle handle) {
  return handle ? static_cast<TControl*>(ObjectGetPropPointer(handle, ObjectProp::Owner)) : nullptr;
}

}  // namespace meshlo
