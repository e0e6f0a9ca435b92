/*
 * Ties a form to its native window, or to a plain view when the form lies in a parent control.
 * Setters store a value and then push it to the window, rebuilding the window where the border
 * style or icons change; CreateControlHandle pushes the stored values again, so they survive a
 * rebuild. In the other direction HandleWindowEvent takes the window's events and turns them into
 * form state, messages and calls of the key, mouse and gesture handlers. Much of this can run
 * program code that frees the form, so a TControlWatch is tested before members are touched again.
 * Full screen state is shared by all forms.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>

#include "raster/GraphicsObjects.h"
#include "raster/Icon.h"
#include "runtime/Scope.h"
#include "window/Application.h"
#include "window/Form.h"
#include "window/Menu.h"
#include "window/MouseOwner.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

// A form's native window: how it is made, what it is told, and the events that come from it.

namespace meshlo {
namespace {

// Borrowed. DisposeHandle clears it when this form loses its window, so that it does not outlive
// the window it speaks of.
const TCustomForm* fullScreenForm = nullptr;
// Set by ToggleFullScreen but not by the window's own full screen events. It therefore tells a
// full screen that the program asked for from one that the user began.
bool fullScreenRequested = false;

// Stands for "no maximum" on the native side. AdoptWindow turns it back into 0 for Constraints.
constexpr double NoSizeLimit = 10000;

// Without a title bar the icons have no effect, as the result is 0 before they are looked at. For
// example bsSizeToolWin with biSystemMenu gives Titled, Closable, Resizable and Tool, while
// bsDialog gets Titled and its icons only.
std::int64_t WindowStyleOf(TBorderStyle border, TBorderIcons icons) {
  if (border == bsNone || border == bsSingle) return 0;
  std::int64_t style = WindowStyle::Titled;
  if (icons & biSystemMenu) style |= WindowStyle::Closable;
  if (icons & biMinimize) style |= WindowStyle::Minimisable;
  if (border == bsSizeable || border == bsSizeToolWin) style |= WindowStyle::Resizable;
  if (border == bsToolWindow || border == bsSizeToolWin) style |= WindowStyle::Tool;
  return style;
}

/// Whole notches of a fine wheel, what is left over being carried to the next event.
double TakeNotches(float& remainder, double delta) {
  // Ten units make a notch. Two events of 7 give 0.7 and then 1.4: the first returns 0, the second
  // one WheelNotch, and 0.4 stays for the next.
  remainder += static_cast<float>(delta * 0.1);
  // Truncation goes toward zero, so both directions need the same travel for a notch. Rounding
  // down would turn the smallest backward move into a whole one.
  const float whole = std::trunc(remainder);
  remainder -= whole;
  return whole * WheelNotch;
}

}  // namespace

bool TCustomForm::FullScreenActive() { return fullScreenForm != nullptr; }

// A form in a parent is an ordinary view. Otherwise the window comes first and the form's handle
// is the view made from the window's root, so such a form owns two native objects, which
// DisposeHandle releases in turn.
BridgeHandle TCustomForm::CreateControlHandle() {
  if (Parent()) return Super::CreateControlHandle();
  const BridgeHandle application = Application ? Application->Handle() : nullptr;
  // AdoptWindow has already stored a window here, which must be used and not replaced.
  if (!nativeWindow_) {
    nativeWindow_ =
        Cocoa.QNWindowCreate(application, WindowStyleOf(borderStyle_, borderIcons_), RectToNSRect(BoundsRect()));
  }
  if (!nativeWindow_) return nullptr;
  ObjectSetPropPointer(nativeWindow_, ObjectProp::Owner, static_cast<TControl*>(this));
  ObjectSetEventHandler(nativeWindow_, On<&TCustomForm::HandleWindowEvent>(this));
  // The window itself is left without limits; a size is judged when ResizeProposed arrives. This
  // overwrites the limits of an adopted window, so AdoptWindow has to read them earlier.
  ObjectSetPropSize(nativeWindow_, WindowProp::MinimumSize, 0, 0);
  ObjectSetPropSize(nativeWindow_, WindowProp::MaximumSize, NoSizeLimit, NoSizeLimit);
  // From here on the window receives what was set while there was none, since the setters skip a
  // missing window.
  Perform(CM_TEXTCHANGED);
  ObjectSetPropInt(nativeWindow_, WindowProp::BackgroundColor, Color());
  PushFormStyle();
  PushOpacity();
  if (ignoresMouse_) SetIgnoreMouseEvents(true);
  const BridgeHandle view = Cocoa.QNControlCreateFromWindowRoot(application, nativeWindow_);
  // A rebuilt handle has to go back into the host's view. On the first embedding hostView_ is
  // still null here and SetParentWindow attaches the view itself.
  if (hostView_) Cocoa.QNControlSetParent(view, hostView_, nullptr);
  return view;
}

// Takes over a window made elsewhere, reading its settings into the form instead of pushing the
// form's. The form owns it from then on: DisposeHandle disposes of it like one of its own. The
// reading must be finished before HandleNeeded, because CreateControlHandle writes to the window.
void TCustomForm::AdoptWindow(BridgeHandle window) {
  DestroyHandle();
  const std::int64_t style = ObjectGetPropInt(window, WindowProp::Style);
  const bool resizable = style & WindowStyle::Resizable, tool = style & WindowStyle::Tool;
  // The fields are written directly, as the setters would rebuild the window. Titled and Tool
  // without Resizable gives bsToolWindow. A window without a title bar becomes bsNone, even if it
  // was made from bsSingle, as both have the style 0.
  borderStyle_ = !(style & WindowStyle::Titled) ? bsNone
                 : tool                         ? (resizable ? bsSizeToolWin : bsToolWindow)
                                                : (resizable ? bsSizeable : bsDialog);
  if (borderStyle_ != bsNone) {
    borderIcons_ =
        (style & WindowStyle::Closable ? biSystemMenu : 0) | (style & WindowStyle::Minimisable ? biMinimize : 0);
  }
  StoreCaption(ObjectGetPropString(window, WindowProp::Title));
  const auto limits = [window](int property) {
    const BridgeSize size = ObjectGetPropSize(window, property);
    // 10000 and above becomes 0, no limit; 640.5 becomes 640.
    const auto limit = [](double value) { return value >= NoSizeLimit ? 0 : static_cast<int>(value); };
    return TPoint{limit(size.Width), limit(size.Height)};
  };
  const TPoint least = limits(WindowProp::MinimumSize), most = limits(WindowProp::MaximumSize);
  Constraints.SetMinWidth(least.X);
  Constraints.SetMinHeight(least.Y);
  Constraints.SetMaxWidth(most.X);
  Constraints.SetMaxHeight(most.Y);
  // The cast holds only as long as the native state numbers agree with those of TWindowState.
  windowState_ = static_cast<TWindowState>(ObjectGetPropInt(window, WindowProp::State));
  position_ = poDefault;  // it stays where it is
  StoreBounds(ObjectGetPropRect(window, WindowProp::Frame));
  const bool shown = ObjectGetPropBool(window, WindowProp::Shown);
  // Stored before HandleNeeded, so that CreateControlHandle finds this window and makes no other.
  nativeWindow_ = window;
  HandleNeeded();
  SetVisible(shown);
}

void TCustomForm::CreateWnd() {
  const TWindowState state = windowState_;
  // Creating the window raises events, and their handlers may free the form. The watch then tests
  // false, and no member may be used any more.
  const TControlWatch self(this);
  Super::CreateWnd();
  if (!self) return;
  windowState_ = state;  // the new window told its size as that of a normal one
  if (nativeWindow_ && windowState_ != wsNormal) ApplyWindowState();
}

// The view goes first, through the inherited method, and then the window that it came from. A form
// inside a parent has no window and is done after the first step.
void TCustomForm::DisposeHandle() {
  const TControlWatch self(this);
  Super::DisposeHandle();
  if (!self || !nativeWindow_) return;
  if (fullScreenForm == this) {
    fullScreenForm = nullptr;
    fullScreenRequested = false;
  }
  if (Application) Application->ForgetInput(this);
  // The field is emptied before the call, so events raised while the window goes find no window to
  // work on.
  Cocoa.QNObjectDispose(std::exchange(nativeWindow_, nullptr));
  active_ = false;
}

void TCustomForm::PushFormStyle() {
  // From 0 up the window stays above the others.
  constexpr int FirstFloating = fsStayOnTop;
  // fsStayOnTop itself gives 0 and the style declared just before it gives -1, so the result
  // depends on the order of TFormStyle.
  if (nativeWindow_) ObjectSetPropInt(nativeWindow_, WindowProp::Level, formStyle_ - FirstFloating);
}

void TCustomForm::PushOpacity() {
  // 255 is opaque. The blend value is kept while blending is off and counts again once it is
  // switched on.
  if (nativeWindow_) ObjectSetPropInt(nativeWindow_, WindowProp::Opacity, alphaBlend_ ? alphaBlendValue_ : 255);
}

void TCustomForm::SetFormStyle(TFormStyle value) {
  if (formStyle_ == value) return;
  formStyle_ = value;
  PushFormStyle();
}

void TCustomForm::SetAlphaBlend(bool value) {
  if (alphaBlend_ == value) return;
  alphaBlend_ = value;
  PushOpacity();
}

void TCustomForm::SetAlphaBlendValue(std::uint8_t value) {
  if (alphaBlendValue_ == value) return;
  alphaBlendValue_ = value;
  PushOpacity();
}

void TCustomForm::SetBorderIcons(TBorderIcons value) {
  if (borderIcons_ == value) return;
  borderIcons_ = value;
  // The native style is passed only when a window is created, so a change needs a new window.
  RecreateWnd();
}

void TCustomForm::SetBorderStyle(TBorderStyle value) {
  if (borderStyle_ == value) return;
  borderStyle_ = value;
  RecreateWnd();
}

void TCustomForm::SetIcon(TIcon* value) { icon_->Assign(value); }

void TCustomForm::SetMenu(TMainMenu* value) {
  if (menu_ == value) return;
  // The menu is borrowed. The form asks to hear of its end, and gives up that request for the old
  // menu before it takes the new one.
  if (menu_) RemoveFreeNotification(menu_);
  menu_ = value;
  FreeNotification(value);
  UpdateMenu();
}

void TCustomForm::UpdateMenu() {
  // The application has one menu bar, so only the active form may fill it, and a modal form leaves
  // it alone. A form without a menu leaves the bar as the last one set it. The form that becomes
  // active calls this again from KeyChanged.
  if (!menu_ || !active_ || IsModal() || !Application) return;
  Application->MenuOwnerForm = this;
  Cocoa.QNApplicationSetMainMenu(Application->Handle(), menu_->Items()->GetHandle(), nullptr);
}

void TCustomForm::SetIgnoreMouseEvents(bool value) {
  // Kept even without a window; CreateControlHandle applies it later.
  ignoresMouse_ = value;
  if (nativeWindow_) Cocoa.QNWindowIgnoreMouseEvents(nativeWindow_, value);
}

void TCustomForm::SetZOrder(bool topMost) {
  if (!nativeWindow_) return Super::SetZOrder(topMost);
  // A modal form keeps its place: the request is dropped.
  if (!IsModal()) Cocoa.QNWindowSetZOrder(nativeWindow_, topMost ? -1 : 0);
}

TRect TCustomForm::GetViewBounds() {
  return nativeWindow_ ? ObjectGetPropRect(nativeWindow_, WindowProp::Frame) : Super::GetViewBounds();
}

void TCustomForm::SetViewBounds(const TRect& rect) {
  if (!nativeWindow_) return Super::SetViewBounds(rect);
  ObjectSetPropRect(nativeWindow_, WindowProp::Frame, rect);
}

TPoint TCustomForm::GetClientOrigin() {
  if (!nativeWindow_) return Super::GetClientOrigin();
  // The message starts with the outer bounds and WMNCCalcSize moves the edges in, so its handlers
  // have a say in the origin too. LParam carries the address of a local, valid only during the
  // call.
  TRect client = BoundsRect();
  Perform(WM_NCCALCSIZE, 0, reinterpret_cast<std::int64_t>(&client));
  return {client.Left, client.Top};
}

void TCustomForm::WMNCCalcSize(TMessage& message) {
  if (nativeWindow_) {
    const TRect frame = ObjectGetPropRect(nativeWindow_, WindowProp::Frame);
    const TRect content = ObjectGetPropRect(nativeWindow_, WindowProp::ContentRect);
    auto& rect = *reinterpret_cast<TRect*>(message.LParam);
    // Each edge moves by the distance between frame and content, so the rectangle may be given in
    // any coordinates. With a frame top of 100 and a content top of 128, a Top of 100 becomes 128
    // and a Top of 0 becomes 28.
    rect = {rect.Left + content.Left - frame.Left, rect.Top + content.Top - frame.Top,
            rect.Right + content.Right - frame.Right, rect.Bottom + content.Bottom - frame.Bottom};
  }
  Super::Dispatch(message);
}

TMonitor* TCustomForm::GetMonitor() {
  // A form in a parent has no window of its own, so the window of the form around it is asked.
  TCustomForm* form = Parent() ? GetParentForm(this) : this;
  const auto find = [&]() -> TMonitor* {
    for (int i = 0; i < Screen->MonitorCount(); ++i) {
      if (Cocoa.QNMonitorContainsWindow(Screen->Monitors(i)->Handle(), form->nativeWindow_)) return Screen->Monitors(i);
    }
    return nullptr;
  };
  if (form && form->nativeWindow_) {
    if (TMonitor* monitor = find()) return monitor;
    // The list may be older than the last change of displays, so it is read anew once before the
    // first monitor is taken for want of a better one.
    Screen->RefreshMonitors();
    if (TMonitor* monitor = find()) return monitor;
  }
  return Screen->Monitors(0);
}

void TCustomForm::SetWindowState(TWindowState value) {
  if (windowState_ == value) return;
  const TControlWatch self(this);
  // The field changes before the window does. The StateChanged event that follows then finds both
  // agreeing on minimised or not, and does not call back here.
  const TWindowState before = std::exchange(windowState_, value);
  // The way back from minimised: a maximised form that was minimised becomes maximised again, not
  // normal.
  if (value == wsMinimized) stateBeforeMinimize_ = before;
  ApplyWindowState();
  if (self && before == wsMinimized && nativeWindow_ && Application) Application->Restore();
}

void TCustomForm::RestoreBounds() {
  // An empty rectangle means that nothing was saved. It is cleared before the bounds are set, so a
  // nested call does nothing and the bounds are used once.
  if (restoredBounds_.Width() > 0) SetBoundsRect(std::exchange(restoredBounds_, {}));
}

void TCustomForm::ApplyWindowState() {
  if (!nativeWindow_) {
    // Neither window nor parent yet: the state waits in the field until CreateWnd applies it.
    if (!Parent()) return;
    if (windowState_ == wsMaximized) {
      // Inside a parent, maximised means filling its client area. Bounds and alignment are saved
      // before they are overwritten.
      restoredBounds_ = BoundsRect();
      alignBeforeMaximize_ = Align();
      SetBounds(0, 0, Parent()->ClientWidth(), Parent()->ClientHeight());
      SetAlign(alClient);
    } else if (windowState_ == wsNormal && restoredBounds_.Width() > 0) {
      // The alignment goes back first; while alClient holds, the layout of the parent decides the
      // bounds.
      SetAlign(alignBeforeMaximize_);
      RestoreBounds();
    }
    return;
  }
  const auto setNative = [this](int state) { ObjectSetPropInt(nativeWindow_, WindowProp::State, state); };
  switch (windowState_) {
    case wsNormal:
      setNative(WindowState::Normal);
      if (fullScreenForm && Application && Application->MainForm() == this) ToggleFullScreen(false);
      RestoreBounds();
      break;
    case wsMinimized:
      // In full screen a request to minimise only ends the full screen. The state returns to the
      // one that SetWindowState has just saved, and the window is not minimised.
      if (fullScreenForm) {
        windowState_ = stateBeforeMinimize_;
        ToggleFullScreen(false);
        break;
      }
      setNative(WindowState::Minimised);
      break;
    case wsMaximized: {
      const TRect target = GetMonitor()->WorkAreaRect();
      // A form that already has the full size keeps its saved bounds, as when the state is applied
      // again after a full screen change. Otherwise the maximised size would be saved as the one
      // to return to.
      if (target.Width() != Width() || target.Height() != Height()) {
        // The saved size is cut to the work area: a form 2000 wide on an area of 1440 returns with
        // 1440.
        restoredBounds_ = {Left(), Top(), Left() + std::min(Width(), target.Width()),
                           Top() + std::min(Height(), target.Height())};
      }
      // Where there is a title bar the window manager makes room for it.
      if (!HasTitleBar()) setNative(WindowState::Normal);
      // The new bounds can run resize handlers, which may free the form before its title bar is
      // asked about.
      const TControlWatch self(this);
      SetBoundsRect(target);
      if (self && HasTitleBar()) setNative(WindowState::Maximised);
      break;
    }
  }
}

/// By the user, or in answer to the program.
void TCustomForm::NativeStateChanged() {
  const int native = ObjectGetPropInt(nativeWindow_, WindowProp::State);
  const bool minimized = native == WindowState::Minimised;
  // A difference here means that the user minimised the window or brought it back. SetWindowState
  // then does the rest, including saving the earlier state. After a change by the program both
  // sides agree already.
  if (minimized != (windowState_ == wsMinimized)) return SetWindowState(minimized ? wsMinimized : stateBeforeMinimize_);
  // Without a title bar a maximised form is natively Normal, so the native state would wrongly
  // make it wsNormal.
  if (minimized || !HasTitleBar()) return;
  // Written directly, as the window is in this state already and needs no order to go there.
  windowState_ = native == WindowState::Maximised ? wsMaximized : wsNormal;
  if (windowState_ == wsNormal) RestoreBounds();
}

// Returns whether full screen is on afterwards. With onlyWhenOn it acts only if the program had
// asked for full screen, so it can end one but not start one.
bool TCustomForm::ToggleFullScreen(bool onlyWhenOn) {
  if (onlyWhenOn && !fullScreenRequested) return false;
  if (!nativeWindow_) return FullScreenActive();
  const bool active = !fullScreenForm;
  Cocoa.QNWindowToggleFullScreen(nativeWindow_);
  // Set at once, without waiting for the window's own event, so FullScreenActive answers correctly
  // in between.
  fullScreenForm = active ? this : nullptr;
  return fullScreenRequested = active;
}

void TCustomForm::DisplaysChanged() {
  // A form in a host's view is placed by the host.
  if (!Visible() || !nativeWindow_ || hostView_) return;
  const TRect area = GetMonitor()->WorkAreaRect();
  if (area.Empty()) return;  // all displays are off for now
  if (windowState_ == wsMaximized) return SetBoundsRect(area);
  // It is moved rather than cut: the editors of plug-ins keep their size.
  const int width = std::min(Width(), area.Width()), height = std::min(Height(), area.Height());
  // On an area from 0 to 1440 a form 800 wide at 1000 moves to 640. The size has to be cut first:
  // otherwise the upper limit could fall below the lower one, for which std::clamp is undefined.
  SetBounds(std::clamp(Left(), area.Left, area.Right - width), std::clamp(Top(), area.Top, area.Bottom - height), width,
            height);
}

void TCustomForm::SetParentWindow(BridgeHandle value) {
  if (parentWindow_ == value) return;
  // The form leaves its old host before anything else, while hostView_ still tells that it has
  // one.
  if (hostView_) {
    Cocoa.QNControlSetParent(Handle(), nullptr, nullptr);
    hostView_ = nullptr;
  }
  SetParent(nullptr);
  parentWindow_ = value;
  if (!value) return;
  // The view may belong to one of the program's own controls. The form then becomes an ordinary
  // child of it and hostView_ stays null.
  TControl* owner = IsQNControlView(value) ? FindControl(value) : nullptr;
  if (owner && owner->IsWindowed) return SetParent(static_cast<TWinControl*>(owner));
  // The handle is made while hostView_ is null, so that CreateControlHandle does not attach the
  // view as well.
  HandleNeeded();
  hostView_ = value;
  Cocoa.QNControlSetParent(Handle(), hostView_, nullptr);
  UpdateBoundsFromView();
}

void TCustomForm::SetParent(TWinControl* value) {
  if (value == Parent() || value == this) return;
  // From a window into a parent: the window goes, and the position, which was one on the screen,
  // starts again at 0, 0 of the parent. The size stays.
  if (!Parent()) {
    DestroyHandle();
    SetBounds(0, 0, Width(), Height());
  }
  Super::SetParent(value);
  // Out of a parent: the old view goes, so that the next handle comes with a window.
  if (!value) {
    DestroyHandle();
    UpdateControlState();
  }
  if (Visible() && !IsDestroying()) Show();
}

void TCustomForm::HandleWindowEvent(TEventData& event) {
  const TControlWatch used(this);
  switch (event.Kind) {
    case ObjectEvent::Posted:
      return HandleEvent(event);
    case WindowEvent::KeyDown:
      // Key and character stay readable for all code until the key comes up.
      GlobalState().KeyCode = static_cast<std::uint32_t>(event.As<BridgeKey>().TypedCharacter);
      GlobalState().KeyChar = event.As<BridgeKey>().Character;
      return HandleKeyEvent(event);
    case WindowEvent::KeyUp: {
      // Cleared after the handlers of the release have run, so they still see the key, and also if
      // one of them throws.
      const AtExit released([] { GlobalState().KeyChar = GlobalState().KeyCode = 0; });
      return HandleKeyEvent(event);
    }
    case WindowEvent::CloseButton:
      event.Result = 1;  // also when a handler fails, as when it cannot save
      // The answer is turned round: a form that agrees to close gives 0. If CloseAndAct throws,
      // the 1 from above remains.
      event.Result = !CloseAndAct();
      return;
    case WindowEvent::Closed:
      if (IsModal()) return Cocoa.QNWindowClose(nativeWindow_);
      Hide();
      // Hide runs handlers that may already have freed the form, so the watch is tested before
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
    case WindowEvent::ResizeProposed: {
      auto& proposed = event.As<BridgeRect>();
      int width = static_cast<int>(std::nearbyint(proposed.Width));
      int height = static_cast<int>(std::nearbyint(proposed.Height));
      const bool accepted = DoCanResize(width, height);
      if (!used) return;
      // A refused size is answered with the present one, which leaves the window as it is.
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
      active_ = ObjectGetPropBool(nativeWindow_, WindowProp::Key);
      // A form that becomes active without a focused control gives the focus to the first one
      // found.
      if (active_ && !activeControl_) SetActiveControl(FindNextControl(nullptr, true, true, false));
      FocusActiveControl();
      if (!used) return;
      if (!active_) {
        // Its caret must not blink on. When the form comes back it is told WM_SETFOCUS again.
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
      // Covers full screen that the user began or ended at the window itself; after
      // ToggleFullScreen it confirms what is already stored.
      fullScreenForm = event.Kind == WindowEvent::EnteredFullScreen ? this : nullptr;
      // The window has changed its size, so a maximised form is fitted to the work area again.
      if (windowState_ == wsMaximized) ApplyWindowState();
      return;
    default:
      return;
  }
}

void TCustomForm::HandleKeyEvent(TEventData& event) {
  TApplicationGlobalState& state = GlobalState();
  // During a drag, keys are dropped unless a modal view is open.
  if (state.DragDropActive && !state.ModalView) return;
  TControl* capture = MouseOwner::Control();
  // The control that holds the mouse gets the key first, even in another form. The depth stops a
  // loop: if that control hands the key back to a form, the second pass goes on to the active
  // control.
  if (capture && capture->IsWindowed && state.KeyDispatchDepth == 0) {
    const AtExit handled([] { --GlobalState().KeyDispatchDepth; });
    ++state.KeyDispatchDepth;
    return static_cast<TWinControl*>(capture)->HandleKeyEvent(event);
  }
  if (activeControl_) return activeControl_->HandleKeyEvent(event);
  Super::HandleKeyEvent(event);
}

int TCustomForm::HitTestAt(TPoint screen, TPoint client) {
  const TRect bounds = BoundsRect();
  if (borderStyle_ == bsSizeable || borderStyle_ == bsSizeToolWin) {
    constexpr int Band = 3;
    // A sizeable form can be gripped a little outside its frame: bounds from 100 to 500 give a
    // band from 97 to 504. All four sides answer with the same code.
    const TRect outer{bounds.Left - Band, bounds.Top - Band, bounds.Right + Band + 1, bounds.Bottom + Band + 1};
    if (outer.Contains(screen) && !bounds.Contains(screen)) return HTBOTTOMRIGHT;
  }
  if (!bounds.Contains(screen)) return HTNOWHERE;
  // The client area is tested first, so the window is asked only about its frame. What it does not
  // name there counts as the caption.
  if (GetClientRect().Contains(client)) return HTCLIENT;
  switch (Cocoa.QNWindowHitTest(nativeWindow_, screen.X, screen.Y)) {
    case FramePart::Close:
      return HTCLOSE;
    case FramePart::Minimise:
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
  const TControlWatch self(this);
  if (!MouseOwner::TakeEvent(*this, mouse) || !self) return;
  // Runs on every way out from here, also after the form is freed, which is why it captures the
  // event and not the form. The press is noted now, as handlers may change the event.
  const AtExit delivered([&event, press = mouse.Action == MouseAction::Down] {
    TApplicationGlobalState& state = GlobalState();
    if (!press) return;
    if (state.WindowOrderChanges > 0) event.Result = 1;
    state.WindowOrderChanges = 0;
    state.KeyForm = nullptr;
  });
  if (mouse.Action == MouseAction::Down) {
    // Valid for this press only. The count starts at 0, so that the result tells of changes in
    // window order made by its handlers.
    GlobalState().KeyForm = this;
    GlobalState().WindowOrderChanges = 0;
  }
  if (mouse.Action == MouseAction::Wheel) {
    // Scrolling that runs on after the fingers have left is ignored.
    if (mouse.Momentum != 0) return;
    if (mouse.PreciseDeltas) {
      if (mouse.Phase == EventPhase::Began || mouse.Phase == EventPhase::MayBegin)
        wheelRemainderX_ = wheelRemainderY_ = 0;
      // The delta becomes whole notches and is often 0; the event is passed on even so.
      mouse.DeltaX = TakeNotches(wheelRemainderX_, mouse.DeltaX);
      mouse.DeltaY = TakeNotches(wheelRemainderY_, mouse.DeltaY);
    }
  }
  const TPoint client = NSPointToPoint({mouse.X, mouse.Y});
  const TPoint screen = ClientToScreen(client);
  HandleMouseEvent(event, screen, client, HitTestAt(screen, client));
}

void TCustomForm::WindowGestureEvent(TEventData& event) {
  const auto gesture = event.As<BridgeGesture>();
  const bool turns = gesture.Kind == BridgeGesture::Rotation, zooms = gesture.Kind == BridgeGesture::Zoom;
  const bool begins = gesture.Phase == EventPhase::Began;
  const bool ends = gesture.Phase == EventPhase::Ended || gesture.Phase == EventPhase::Cancelled;
  if (!begins && !ends && gesture.Phase != EventPhase::Changed) return;
  if (!turns && !zooms) return;
  TGestureEventInfo info;
  info.GestureID = turns ? GestureRotate : GestureZoom;
  info.Location = GetCursorPos();
  info.Flags = begins ? gfBegin : ends ? gfEnd : 0;
  if (turns) {
    // Rotation arrives in steps and is reported as a sum since the start: steps of 10 and 15 give
    // 25, an Angle of 0.5.
    rotationSum_ = (begins ? 0 : rotationSum_) + gesture.Value;
    info.Angle = rotationSum_ * 0.02;
  } else {
    info.Distance = static_cast<int>(std::nearbyint(gesture.Value * 0.2));
  }
  if (begins) MouseOwner::SetGesture(nullptr);  // the last one's end may have gone elsewhere
  const TControlWatch self(this);
  bool handled = false;
  HandleGestureEvent(handled, info);
  if (!self || handled || !zooms) return;
  // A zoom that nobody takes scrolls with the Command key held.
  const TPoint at = ScreenToClient(info.Location);
  BridgeMouse wheel;
  wheel.Action = MouseAction::Wheel;
  wheel.Flags = gesture.Flags | MouseFlag::Command;
  wheel.X = at.X;
  wheel.Y = at.Y;
  // A magnification of 0.05 gives 30, which TakeNotches turns into three notches if nothing was
  // left over.
  wheel.DeltaY = std::nearbyint(gesture.Magnification * 600);
  wheel.PreciseDeltas = -1;
  // Goes the way of a real wheel event, including MouseOwner and the hit test, so handlers need no
  // case for zooming.
  TEventData scroll(Handle(), WindowEvent::Mouse, &wheel);
  WindowMouseEvent(scroll);
}

}  // namespace meshlo
