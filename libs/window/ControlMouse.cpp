#include <cmath>

#include "runtime/Scope.h"
#include "window/Application.h"
#include "window/Control.h"
#include "window/DragEngine.h"
#include "window/Form.h"
#include "window/Menu.h"
#include "window/MouseOwner.h"
#include "window/WindowApi.h"

namespace meshlo {

int DragThreshold = 5;
int HorizontalWheelSpeed = 256;
int VerticalWheelSpeed = 256;

namespace {

int ScaledWheel(int speed, double delta) { return static_cast<int>(std::nearbyint(speed * (1.0 / 512) * delta * 2)); }

std::uint64_t WheelParam(std::uint64_t low, int delta) {
  return (low & 0xFFFF) | static_cast<std::uint64_t>(static_cast<std::uint16_t>(delta)) << 16;
}

TMouseButton ButtonOf(const TMessage& message) {
  if (message.Msg >= WM_XBUTTONDOWN) return HighWord(message.WParam) == 2 ? mbX2 : mbX1;
  return message.Msg >= WM_MBUTTONDOWN ? mbMiddle : message.Msg >= WM_RBUTTONDOWN ? mbRight : mbLeft;
}

TControl* FindFormInside(BridgeHandle view, TPoint point);

/// Returns the form that owns the view, or the frontmost form inside the view.
TControl* FindFormInView(BridgeHandle view, TPoint point) {
  TControl* const control = FindControl(view);
  if (!control) return FindFormInside(view, point);
  return control->Visible() && !control->Parent() ? control : nullptr;
}

/// Returns the frontmost form inside a view. A view of the host or of a control can contain forms, such as the editors
/// of plug-ins.
TControl* FindFormInside(BridgeHandle view, TPoint point) {
  const TBridgeList children(Cocoa.QNViewGetChildren(view));
  for (std::int32_t i = children->Count; i-- > 0;) {
    const BridgeHandle child = children->HandleAt(i);
    const TRect frame = ObjectGetPropRect(child, ViewProp::Frame);
    if (!frame.Contains(point) || !ObjectGetPropBool(child, ViewProp::Shown)) continue;
    if (TControl* form = FindFormInView(child, {point.X - frame.Left, point.Y - frame.Top})) return form;
  }
  return nullptr;
}

/// Calls a handler and reports its exceptions. The control must still handle the press or release itself, or it could
/// stay pressed.
template <class Handler>
void RunHandler(Handler handler) {
  try {
    handler();
  } catch (...) {
    if (!Application) throw;
    Application->HandleException(Application);
  }
}

}  // namespace

TShiftState KeysToShiftState(std::uint64_t keys) {
  constexpr std::pair<std::uint64_t, TShiftState> bits[] = {{MouseFlag::Command, ssCtrl}, {MouseFlag::Shift, ssShift},
                                                            {MouseFlag::Option, ssAlt},   {MouseFlag::Left, ssLeft},
                                                            {MouseFlag::Right, ssRight},  {MouseFlag::Middle, ssMiddle},
                                                            {MouseFlag::Double, ssDouble}};
  TShiftState shift = 0;
  for (const auto& [flag, state] : bits) {
    if (keys & flag) shift |= state;
  }
  return shift;
}

TControl* GetCaptureControl() { return MouseOwner::Control(); }
void SetCaptureControl(TControl* control) { MouseOwner::SetControl(control); }

bool TControl::MouseCapture() const { return GetCaptureControl() == this; }

void TControl::SetMouseCapture(bool value) {
  if (MouseCapture() != value) SetCaptureControl(value ? this : nullptr);
}

void TControl::HandleMouseEvent(TEventData& event, TPoint screenPoint, TPoint clientPoint, int hitTest) {
  if (!enabled_) return;
  auto& mouse = event.As<BridgeMouse>();
  if (mouse.Action == MouseAction::Wheel) {
    const int horizontal = ScaledWheel(HorizontalWheelSpeed, mouse.DeltaX);
    const int vertical = ScaledWheel(VerticalWheelSpeed, mouse.DeltaY);
    const TControlWatch self(this);
    bool consumed = vertical != 0 && PerformMouse(WM_MOUSEWHEEL, WheelParam(mouse.Flags, vertical), screenPoint);
    if (self && horizontal != 0)
      consumed |= PerformMouse(WM_MOUSEHWHEEL, WheelParam(mouse.Flags, -horizontal), screenPoint);
    if (consumed) event.Result = 1;
    return;
  }
  const bool press = mouse.Action == MouseAction::Down;
  int button = 0;
  std::uint32_t message = press ? WM_LBUTTONDOWN : mouse.Action == MouseAction::Up ? WM_LBUTTONUP : WM_MOUSEMOVE;
  if (message != WM_MOUSEMOVE) {
    button = mouse.Button;
    if (button == 0 && (mouse.Flags & MouseFlag::Control)) {
      button = 1;
      mouse.Flags = (mouse.Flags & ~MouseFlag::Left) | MouseFlag::Right;
    }
    message += MouseButtonOffset(button);
    if (press && (mouse.Flags & MouseFlag::Double)) message += WM_LBUTTONDBLCLK - WM_LBUTTONDOWN;
  }
  const bool nonClient = MouseCapture() ? MouseOwner::OutsideClient() : hitTest != HTCLIENT;
  const std::uint64_t low = nonClient ? static_cast<std::uint64_t>(hitTest) : mouse.Flags;
  const bool consumed = PerformMouse(nonClient ? message - (WM_MOUSEMOVE - WM_NCMOUSEMOVE) : message,
                                     MouseButtonParam(button, low), nonClient ? screenPoint : clientPoint);
  if (consumed) event.Result = 1;
}

bool TControl::PerformMouse(std::uint32_t number, std::uint64_t wParam, TPoint point) {
  TMessage message{number, 0, wParam, PointToLParam(point), 0};
  if (handle_ && Application && Application->HookMessage(handle_, message)) return true;
  MouseDelivery delivery{TControlWatch(this), message};
  const During current(currentDelivery_, &delivery);
  WindowProc(message);
  return delivery.Consumed;
}

void TControl::WMMouse(TMessage& message) {
  const TControlWatch self(this);
  const TPoint at = LParamToPoint(message.LParam);
  const TShiftState shift = KeysToShiftState(LowWord(message.WParam));
  const bool events = !(ControlStyle & csNoStdEvents);
  const auto isHeld = [] { return (GlobalState().MouseFlags & MouseFlag::Buttons) != 0; };
  const auto down = [&, form = MouseOwner::Form(), held = isHeld()](TMouseButton button) {
    // The handler may end the press, by opening a dialog or disabling the control. A derived class may then still
    // continue the press in its own MouseDown, so the control is only notified after MouseDown has returned.
    const AtExit handled([&] {
      if (!self) return;
      const bool ended = !enabled_ || (form && !MouseOwner::Form()) || (held && !isHeld());
      if (!ended) return;
      if (MouseCapture()) SetMouseCapture(false);
      if (events) MouseUp(button, shift, CanceledPress.X, CanceledPress.Y);
    });
    if (events) MouseDown(button, shift, at.X, at.Y);
  };
  const auto up = [&](TMouseButton button) {
    if (events) MouseUp(button, shift, at.X, at.Y);
  };

  switch (message.Msg) {
    case WM_NCLBUTTONDOWN:
      Super::Dispatch(message);
      return MouseOwner::SetControl(this, true);
    case WM_NCLBUTTONUP:
      Super::Dispatch(message);
      return SetMouseCapture(false);
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
      SendCancelMode(this);
      if (!self) return;
      Super::Dispatch(message);
      if (ControlStyle & csCaptureMouse) SetMouseCapture(true);
      if (ControlStyle & csClickEvents) {
        if (message.Msg == WM_LBUTTONDBLCLK) {
          RunHandler([&] { DblClick(); });
          // The handler may have ended the press, for example by opening a dialog.
          if (!self || ((ControlStyle & csCaptureMouse) && !MouseCapture())) return;
        } else if (!(ControlStyle & csNativeClick)) {
          ControlState |= csClicked;
        }
      }
      return down(mbLeft);
    case WM_LBUTTONUP:
      Super::Dispatch(message);
      GlobalState().MouseFlags &= ~static_cast<std::uint32_t>(MouseFlag::Left);
      if (ControlStyle & csCaptureMouse) SetMouseCapture(false);
      if (ControlState & csClicked) {
        ControlState &= ~csClicked;
        if (GetClientRect().Contains(at)) RunHandler([&] { Click(); });
        if (!self) return;
      }
      return up(mbLeft);
    case WM_RBUTTONUP:
      Super::Dispatch(message);
      GlobalState().MouseFlags &= ~static_cast<std::uint32_t>(MouseFlag::Right);
      up(mbRight);
      // During a drag with the left button, the menu would receive the release that ends the drag.
      if (self && !(shift & ssLeft)) Perform(WM_CONTEXTMENU, 0, PointToLParam(ClientToScreen(at)));
      return;
    case WM_MBUTTONUP:
    case WM_XBUTTONUP:
      Super::Dispatch(message);
      return up(ButtonOf(message));
    case WM_MOUSEMOVE:
      Super::Dispatch(message);
      if (events) MouseMove(shift, at.X, at.Y);
      return;
    default:
      Super::Dispatch(message);
      return down(ButtonOf(message));
  }
}

void TControl::WMCancelMode(TMessage& message) {
  Super::Dispatch(message);
  if (!MouseCapture()) {
    ControlState &= ~csLButtonDown;
    return;
  }
  SetMouseCapture(false);
  ControlState &= ~csClicked;  // the client area of some controls contains CanceledPress
  if (ControlState & csLButtonDown) Perform(WM_LBUTTONUP, 0, PointToLParam(CanceledPress));
}

void TControl::WMMouseWheel(TMessage& message) {
  TShiftState shift = KeysToShiftState(LowWord(message.WParam));
  if (message.Msg == WM_MOUSEHWHEEL && !(shift & ssShift)) shift |= ssDouble;
  message.WParam = (message.WParam & ~std::uint64_t{0xFF}) | (shift & 0xFF);
  MouseWheelHandler(message);
  if (message.Result == 0) Super::Dispatch(message);
}

void TControl::MouseWheelHandler(TMessage& message) {
  message.Result = Perform(CM_MOUSEWHEEL, message.WParam, message.LParam);
}

void TControl::CMMouseWheel(TMessage& message) {
  const TShiftState shift = message.WParam & 0xFF;
  const int delta = HighWord(message.WParam);
  const TPoint at = LParamToPoint(message.LParam);
  const bool handled =
      message.Msg == CM_MOUSEWHEEL ? DoMouseWheel(shift, delta, at) : DoMouseWheelHorz(shift, delta, at);
  message.Result = handled ? 1 : parent_ ? parent_->Perform(message.Msg, message.WParam, message.LParam) : 0;
}

bool TControl::DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) {
  const TControlWatch self(this);
  bool handled = false;
  OnMouseWheel(this, shift, wheelDelta, mousePos, handled);
  if (handled || !self) return true;
  wheelAccumulator_ += wheelDelta;
  while (self && std::abs(wheelAccumulator_) >= WheelNotch) {
    const bool down = wheelAccumulator_ < 0;
    wheelAccumulator_ += down ? WheelNotch : -WheelNotch;
    handled = down ? DoMouseWheelDown(shift, mousePos) : DoMouseWheelUp(shift, mousePos);
  }
  return handled || !self;
}

bool TControl::DoMouseWheelDown(TShiftState shift, TPoint mousePos) {
  bool handled = false;
  OnMouseWheelDown(this, shift, mousePos, handled);
  return handled;
}

bool TControl::DoMouseWheelUp(TShiftState shift, TPoint mousePos) {
  bool handled = false;
  OnMouseWheelUp(this, shift, mousePos, handled);
  return handled;
}

bool TControl::DoMouseWheelHorz(TShiftState shift, int wheelDelta, TPoint mousePos) {
  bool handled = false;
  OnMouseWheelHorz(this, shift, wheelDelta, mousePos, handled);
  return handled;
}

void TControl::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  RunHandler([&] { OnMouseDown(this, button, shift, x, y); });
}

void TControl::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  // If a drag began during the press, this event has already been called.
  if (!IsDragging()) RunHandler([&] { OnMouseUp(this, button, shift, x, y); });
}

void TControl::MouseMove(TShiftState shift, int x, int y) { OnMouseMove(this, shift, x, y); }

TMouseActivate TControl::MouseActivate(TMouseButton button, TShiftState shift, int x, int y, int hitTest) {
  TMouseActivate activate = maDefault;
  OnMouseActivate(this, button, shift, x, y, hitTest, activate);
  return activate;
}

void TControl::DoContextPopup(TPoint mousePos, bool& handled) { OnContextPopup(this, mousePos, handled); }

void TControl::WMContextMenu(TMessage& message) {
  const TPoint screen = LParamToPoint(message.LParam);
  const TPoint client = ScreenToClient(screen);
  if (!GetClientRect().Contains(client)) return;
  const TControlWatch self(this);
  bool handled = false;
  DoContextPopup(client, handled);
  message.Result = handled;
  if (handled || !self) return;
  TPopupMenu* menu = GetPopupMenu();
  if (menu && menu->AutoPopup) {
    SendCancelMode(this);
    menu->SetPopupComponent(this);
    message.Result = 1;
    menu->Popup(screen.X, screen.Y);
  } else if (!menu && parent_) {
    parent_->WindowProc(message);
  }
}

void TControl::SendCancelMode(TControl* sender) {
  for (TControl* control = this; control;) {
    const TControlWatch current(control);
    if (control->IsForm) static_cast<TCustomForm*>(control)->CancelMode(sender);
    control = current ? control->parent_ : nullptr;
  }
}

void TControl::BeginDrag(bool immediate, int threshold) {
  if (IsForm && DragKind != dkDock) throw EInvalidOperation("Cannot drag a form");
  StoreDockSize();
  if (IsDragging()) return;
  // The press ends here. It is still a click if the mouse does not move.
  const TControlState clicked = ControlState & csClicked;
  ControlState &= ~csClicked;
  const std::int64_t mouse = PointToLParam(ScreenToClient(GetCursorPos()));
  if ((ControlState & csLButtonDown) && !SurvivesMessage(WM_LBUTTONUP, 0, mouse)) return;
  ControlState |= clicked;
  StartDrag(this, immediate, threshold < 0 ? DragThreshold : threshold);
}

void TControl::DragOver(TObject* source, int x, int y, TDragState state, bool& accept) {
  accept = static_cast<bool>(OnDragOver);
  OnDragOver(this, source, x, y, state, accept);
}

void TControl::DoGetGestureOptions(std::uint8_t& gestures, std::uint8_t& options) {
  gestures = Touch.InteractiveGestures;
  options = Touch.InteractiveGestureOptions;
}

void TControl::HandleGestureEvent(bool& handled, TGestureEventInfo& info) {
  if (handled) return;
  TControl* owner = MouseOwner::Gesture();
  if (!owner && (info.Flags & gfBegin)) owner = MouseOwner::MenuOver(this);
  if (owner && owner != this) return owner->HandleGestureEvent(handled, info);
  const TControlWatch self(this);
  const AtExit ended([&] {
    if ((info.Flags & gfEnd) && self == MouseOwner::Gesture()) MouseOwner::SetGesture(nullptr);
  });
  if (!owner && (info.Flags & gfBegin) && IsWindowed) {
    if (TControl* child = static_cast<TWinControl*>(this)->ControlAtPos(ScreenToClient(info.Location), false)) {
      child->HandleGestureEvent(handled, info);
      if (handled || !self) return;
    }
  }
  const int gesture = info.GestureID - GestureZoom;
  if (gesture >= 0 && gesture < 5 && (Touch.InteractiveGestures & 1 << gesture)) {
    TGestureEventInfo local = info;
    local.Location = ScreenToClient(info.Location);
    const bool ignored =
        info.GestureID == GesturePan && (info.Flags & gfInertia) && !(Touch.InteractiveGestureOptions & igoPanInertia);
    if (!ignored) {
      OnGesture(this, local, handled);
      if (self && !handled) DoGesture(local, handled);
      if (!self) handled = true;
    }
  }
  if (self && handled && (info.Flags & gfBegin)) MouseOwner::SetGesture(this);
}

TControl* FindDragTarget(TPoint screenPoint, bool allowDisabled) {
  if (!Application || !Application->Handle()) return nullptr;
  const std::int64_t number = Cocoa.QNWindowNumberAtPoint(screenPoint.X, screenPoint.Y, GlobalState().DragTargetBelow);
  if (number == 0) return nullptr;
  const BridgeHandle window = Cocoa.QNWindowFromNumber(number);
  const TRect content = ObjectGetPropRect(window, WindowProp::ContentRect);
  TControl* found = FindFormInView(Cocoa.QNControlCreateFromWindowRoot(Application->Handle(), window),
                                   {screenPoint.X - content.Left, screenPoint.Y - content.Top});
  if (!found || !found->IsForm || static_cast<TCustomForm*>(found)->AlphaBlend()) return nullptr;
  for (TControl* next = found; next && next->IsWindowed;) {
    auto* const around = static_cast<TWinControl*>(next);
    const TPoint point = around->ScreenToClient(screenPoint);
    next = around->ControlAtPos(point, allowDisabled);
    if (!next) next = FindFormInside(around->Handle(), point);
    if (next) found = next;
  }
  return found;
}

String GetLongHint(StringView hint) {
  const auto bar = hint.find(u'|');
  return String(bar == StringView::npos ? hint : hint.substr(bar + 1));
}

String GetShortHint(StringView hint) { return String(hint.substr(0, hint.find(u'|'))); }

}  // namespace meshlo
