/*
 * Receives the events of a native window and turns them into window messages, handler calls and
 * changes of the form's state. HandleWindowEvent is the entry point and picks a branch by the kind
 * of event; keys go on to HandleKeyEvent, mouse events to WindowMouseEvent and gestures to
 * WindowGestureEvent, which can send an unhandled zoom back through WindowMouseEvent as a wheel
 * event. A TControlWatch tells whether the form has survived a handler. GlobalState() carries the
 * current key, the form being pressed and the number of window order changes.
 */
#include <cmath>

#include "runtime/Scope.h"
#include "window/Form.h"
#include "window/MouseOwner.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

// Passes the events of a form's native window on to the form and its controls.

namespace meshlo {
namespace {

/// Returns the whole notches of a high-resolution wheel. The rest is added to the next event.
double TakeNotches(float& remainder, double delta) {
  // Ten units make one notch. A delta of 25 gives 2.5: two notches are returned and 0.5 is kept,
  // so a following delta of 6 gives 1.1 and one more notch. Truncation towards zero treats both
  // directions alike.
  remainder += static_cast<float>(delta * 0.1);
  const float whole = std::trunc(remainder);
  remainder -= whole;
  return whole * WheelNotch;
}

}  // namespace

void TCustomForm::HandleWindowEvent(TEventData& event) {
  const TControlWatch used(this);
  switch (event.Kind) {
    case ObjectEvent::Posted:
      return HandleEvent(event);
    case WindowEvent::KeyDown:
      // The key is stored before the dispatch, so that handlers can read it from the global state
      // while they run.
      GlobalState().KeyCode = static_cast<std::uint32_t>(event.As<BridgeKey>().TypedCharacter);
      GlobalState().KeyChar = event.As<BridgeKey>().Character;
      return HandleKeyEvent(event);
    case WindowEvent::KeyUp: {
      // Clears the key after the handlers have run, on an exception as well.
      const AtExit released([] { GlobalState().KeyChar = GlobalState().KeyCode = 0; });
      return HandleKeyEvent(event);
    }
    case WindowEvent::CloseButton:
      event.Result = 1;  // refuse if a handler throws, for example because it cannot save
      event.Result = !CloseAndAct();
      return;
    case WindowEvent::Closed:
      // A modal form only has its native window closed here; it is neither hidden nor released by
      // this branch.
      if (IsModal()) return Cocoa.QNWindowClose(nativeWindow_);
      Hide();
      // Hide() can run handlers that free the form, so the watch must be tested before
      // freeOnClose_ is read.
      if (used && freeOnClose_) Release();
      return;
    case WindowEvent::FrameChanged: {
      UpdateBoundsFromView();
      if (!used) return;
      TWindowPos position{nullptr, nullptr, 0, 0, ClientWidth(), ClientHeight(), 0};
      Perform(WM_WINDOWPOSCHANGED, 0, reinterpret_cast<std::int64_t>(&position));
      return;
    }
    // The proposed rectangle is changed in place, and that is the answer to the window. If the
    // form is freed during DoCanResize, the proposal stays as it came.
    case WindowEvent::ResizeProposed: {
      auto& proposed = event.As<BridgeRect>();
      int width = static_cast<int>(std::nearbyint(proposed.Width));
      int height = static_cast<int>(std::nearbyint(proposed.Height));
      const bool accepted = DoCanResize(width, height);
      if (!used) return;
      // A refused resize is answered with the current size, so the window keeps it.
      if (!accepted) {
        width = Width();
        height = Height();
      }
      proposed.Width = width;
      proposed.Height = height;
      TWindowPos position{nullptr, nullptr, 0, 0, ClientWidth(), ClientHeight(), 0};
      Perform(WM_WINDOWPOSCHANGING, 0, reinterpret_cast<std::int64_t>(&position));
      return;
    }
    case WindowEvent::FocusChanged:
      return FocusActiveControl();
    case WindowEvent::KeyChanged:
      // active_ must be up to date first: FocusActiveControl, UpdateMenu and the branches below
      // depend on it. When the form has just become inactive, FocusActiveControl returns without
      // doing anything.
      active_ = ObjectGetPropBool(nativeWindow_, WindowProp::Key);
      if (active_ && !activeControl_) SetActiveControl(FindNextControl(nullptr, true, true, false));
      FocusActiveControl();
      if (!used) return;
      if (!active_) {
        // Stop the blinking caret. The control receives WM_SETFOCUS again when the form becomes active.
        if (Screen && ContainsControl(Screen->ActiveControl)) Screen->ActiveControl->Perform(WM_KILLFOCUS);
        if (used) Deactivate();
        return;
      }
      UpdateMenu();
      return Activate();
    case WindowEvent::StateChanged:
      NativeStateChanged();
      if (used) Perform(WM_SIZE, windowState_, PointToLParam({Width(), Height()}));
      return;
    case WindowEvent::Mouse:
      return WindowMouseEvent(event);
    case WindowEvent::DragBegan:
      Perform(WM_ENTERSIZEMOVE);
      return;
    case WindowEvent::DragEnded:
      Perform(WM_EXITSIZEMOVE);
      return;
    case WindowEvent::Gesture:
      return WindowGestureEvent(event);
    case WindowEvent::EnteredFullScreen:
    case WindowEvent::LeftFullScreen:
      return FullScreenChanged(event.Kind == WindowEvent::EnteredFullScreen);
    default:
      return;
  }
}

// During drag and drop, keys are dropped unless a modal view is open. Otherwise a windowed control
// that holds the mouse comes first, then the active control, then the form itself.
void TCustomForm::HandleKeyEvent(TEventData& event) {
  TApplicationGlobalState& state = GlobalState();
  if (state.DragDropActive && !state.ModalView) return;
  TControl* capture = MouseOwner::Control();
  // The depth lets the capture take the key only on the outermost call. If the captured control is
  // itself a form, its nested HandleKeyEvent sees a depth of 1 and goes on to its active control
  // instead of calling itself forever.
  if (capture && capture->IsWindowed && state.KeyDispatchDepth == 0) {
    const AtExit handled([] { --GlobalState().KeyDispatchDepth; });
    ++state.KeyDispatchDepth;
    return static_cast<TWinControl*>(capture)->HandleKeyEvent(event);
  }
  if (activeControl_) return activeControl_->HandleKeyEvent(event);
  Super::HandleKeyEvent(event);
}

// Tests from the outside in: the resize band, the outside, the client area, then the parts of the
// frame. `screen` is compared with the form's bounds and `client` with the client rectangle, so
// the two points must describe the same position.
int TCustomForm::HitTestAt(TPoint screen, TPoint client) {
  const TRect bounds = BoundsRect();
  if (borderStyle_ == bsSizeable || borderStyle_ == bsSizeToolWin) {
    constexpr int Band = 3;
    // With bounds from 100 to 300 the outer rectangle runs from 97 to 304. A point in the band
    // gives HTBOTTOMRIGHT, whichever side it is on.
    const TRect outer{bounds.Left - Band, bounds.Top - Band, bounds.Right + Band + 1, bounds.Bottom + Band + 1};
    if (outer.Contains(screen) && !bounds.Contains(screen)) return HTBOTTOMRIGHT;
  }
  if (!bounds.Contains(screen)) return HTNOWHERE;
  if (GetClientRect().Contains(client)) return HTCLIENT;
  switch (Cocoa.QNWindowHitTest(nativeWindow_, screen.X, screen.Y)) {
    case FramePart::Close:
      return HTCLOSE;
    case FramePart::Minimize:
      return HTMINBUTTON;
    case FramePart::Zoom:
      return HTMAXBUTTON;
    case FramePart::Menu:
      return HTSYSMENU;
    case FramePart::Help:
      return HTHELP;
    default:
      return HTCAPTION;
  }
}

void TCustomForm::WindowMouseEvent(TEventData& event) {
  auto& mouse = event.As<BridgeMouse>();
  // With the Super key, a left click is a right click. If the key changes before the release, the release must still
  // match the press.
  static std::uint64_t superAtPress = 0;
  // The variable is static and thus shared by all forms, so the release finds the flag even if it
  // arrives at another form than the press.
  if (mouse.Button == 0 && mouse.Action == MouseAction::Down) superAtPress = mouse.Flags & MouseFlag::Control;
  if (mouse.Button == 0 && mouse.Action == MouseAction::Up)
    mouse.Flags = (mouse.Flags & ~MouseFlag::Control) | superAtPress;
  const TControlWatch self(this);
  if (!MouseOwner::UpdateFromEvent(*this, mouse) || !self) return;
  // Runs on each way out below, including exceptions. It captures the event and a copy of the
  // press flag but not the form, because a mouse handler may have freed the form by then.
  const AtExit delivered([&event, press = mouse.Action == MouseAction::Down] {
    TApplicationGlobalState& state = GlobalState();
    if (!press) return;
    if (state.WindowOrderChanges > 0) event.Result = 1;
    state.WindowOrderChanges = 0;
    state.KeyForm = nullptr;
  });
  if (mouse.Action == MouseAction::Down) {
    // SetFocus counts a window order change only for a form other than KeyForm. A click that
    // focuses its own form therefore leaves the count at 0, while one that focuses another form
    // sets event.Result to 1.
    GlobalState().KeyForm = this;
    GlobalState().WindowOrderChanges = 0;
  }
  if (mouse.Action == MouseAction::Wheel) {
    if (mouse.Momentum != 0) return;
    if (mouse.PreciseDeltas) {
      // A new scroll starts without the fraction left by the previous one. Wheels without precise
      // deltas skip this block, and their deltas are passed on unchanged.
      if (mouse.Phase == EventPhase::Began || mouse.Phase == EventPhase::MayBegin)
        wheelRemainderX_ = wheelRemainderY_ = 0;
      mouse.DeltaX = TakeNotches(wheelRemainderX_, mouse.DeltaX);
      mouse.DeltaY = TakeNotches(wheelRemainderY_, mouse.DeltaY);
    }
  }
  const TPoint client = NSPointToPoint({mouse.X, mouse.Y});
  const TPoint screen = ClientToScreen(client);
  HandleMouseEvent(event, screen, client, HitTestAt(screen, client));
}

void TCustomForm::WindowGestureEvent(TEventData& event) {
  // Rotations are reported as a running total, zooms as the step of the single event. Other kinds
  // and phases are ignored.
  const auto gesture = event.As<BridgeGesture>();
  const bool turns = gesture.Kind == BridgeGesture::Rotation, zooms = gesture.Kind == BridgeGesture::Zoom;
  const bool begins = gesture.Phase == EventPhase::Began;
  const bool ends = gesture.Phase == EventPhase::Ended || gesture.Phase == EventPhase::Canceled;
  if (!begins && !ends && gesture.Phase != EventPhase::Changed) return;
  if (!turns && !zooms) return;
  TGestureEventInfo info;
  info.GestureID = turns ? GestureRotate : GestureZoom;
  info.Location = GetCursorPos();
  info.Flags = begins ? gfBegin : ends ? gfEnd : 0;
  if (turns) {
    // The first event restarts the sum. Values of 10 and then 15 give a sum of 25 and an angle of
    // 0.5.
    rotationSum_ = (begins ? 0 : rotationSum_) + gesture.Value;
    info.Angle = rotationSum_ * 0.02;
  } else {
    info.Distance = static_cast<int>(std::nearbyint(gesture.Value * 0.2));
  }
  if (begins) MouseOwner::SetGesture(nullptr);  // the end of the previous gesture may be lost
  const TControlWatch self(this);
  bool handled = false;
  HandleGestureEvent(handled, info);
  if (!self || handled || !zooms) return;
  // Turn a zoom that was not handled into a scroll with the Command key.
  const TPoint at = ScreenToClient(info.Location);
  BridgeMouse wheel;
  wheel.Action = MouseAction::Wheel;
  wheel.Flags = gesture.Flags | MouseFlag::Command;
  wheel.X = at.X;
  wheel.Y = at.Y;
  // A magnification of 0.05 becomes a delta of 30, which TakeNotches turns into three notches if
  // no remainder is waiting. Marking the delta as precise sends it through that path. Very small
  // steps, such as 0.0005, round to 0.
  wheel.DeltaY = std::nearbyint(gesture.Magnification * 600);
  wheel.PreciseDeltas = -1;
  TEventData scroll(Handle(), WindowEvent::Mouse, &wheel);
  WindowMouseEvent(scroll);
}

}  // namespace meshlo
