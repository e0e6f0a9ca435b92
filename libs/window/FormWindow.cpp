/*
 * Creates, adopts and destroys the native window of a form, and keeps the form's fields and the
 * window's properties in agreement. Setters store a value and push it if a window exists;
 * CreateControlHandle pushes the stored values again for a new window. A form with a parent has no
 * native window, so the methods fall back to the base class or imitate the window state by
 * alignment. State changes run both ways: SetWindowState applies a state to the window, and
 * NativeStateChanged takes over what the window reports.
 */
#include <algorithm>

#include "raster/Icon.h"
#include "window/Application.h"
#include "window/Form.h"
#include "window/Menu.h"
#include "window/Screen.h"

// The native window of a form: its creation and its properties.

namespace meshlo {
namespace {

// Shared by all forms: the form in full screen, or null.
const TCustomForm* fullScreenForm = nullptr;
// Set by ToggleFullScreen alone. Full screen entered through the window itself is recorded in
// fullScreenForm but leaves this false.
bool fullScreenRequested = false;

constexpr double NoSizeLimit = 10000;

// Without a title bar the icons are ignored and the style is 0. For example, bsSizeToolWin with
// biSystemMenu gives Titled, Closable, Resizable and Tool.
std::int64_t WindowStyleOf(TBorderStyle border, TBorderIcons icons) {
  if (border == bsNone || border == bsSingle) return 0;
  std::int64_t style = WindowStyle::Titled;
  if (icons & biSystemMenu) style |= WindowStyle::Closable;
  if (icons & biMinimize) style |= WindowStyle::Minimizable;
  if (border == bsSizeable || border == bsSizeToolWin) style |= WindowStyle::Resizable;
  if (border == bsToolWindow || border == bsSizeToolWin) style |= WindowStyle::Tool;
  return style;
}

}  // namespace

bool TCustomForm::FullScreenActive() { return fullScreenForm != nullptr; }

BridgeHandle TCustomForm::CreateControlHandle() {
  if (Parent()) return Super::CreateControlHandle();
  const BridgeHandle application = Application ? Application->Handle() : nullptr;
  // AdoptWindow sets nativeWindow_ before it asks for the handle. The existing window is then set
  // up below instead of a new one being created.
  if (!nativeWindow_) {
    nativeWindow_ =
        Cocoa.QNWindowCreate(application, WindowStyleOf(borderStyle_, borderIcons_), RectToNSRect(BoundsRect()));
  }
  if (!nativeWindow_) return nullptr;
  // Stored as a TControl pointer, so whoever reads the property must take it back as that type.
  ObjectSetPropPointer(nativeWindow_, ObjectProp::Owner, static_cast<TControl*>(this));
  ObjectSetEventHandler(nativeWindow_, On<&TCustomForm::HandleWindowEvent>(this));
  // Removes the native limits. AdoptWindow must therefore have read the limits of its window
  // before this runs.
  ObjectSetPropSize(nativeWindow_, WindowProp::MinimumSize, 0, 0);
  ObjectSetPropSize(nativeWindow_, WindowProp::MaximumSize, NoSizeLimit, NoSizeLimit);
  Perform(CM_TEXTCHANGED);
  ObjectSetPropInt(nativeWindow_, WindowProp::BackgroundColor, Color());
  // Styles, opacity and mouse handling set before the window existed have only been stored, so
  // they are applied here.
  PushFormStyle();
  PushOpacity();
  if (ignoresMouse_) SetIgnoreMouseEvents(true);
  const BridgeHandle view = Cocoa.QNControlCreateFromWindowRoot(application, nativeWindow_);
  // A form that creates its handle again while it is hosted returns to the same host view.
  if (hostView_) Cocoa.QNControlSetParent(view, hostView_, nullptr);
  return view;
}

// Copies the properties of an existing window into the form before taking it over. nativeWindow_
// is set only after the reading is done, because HandleNeeded() then runs CreateControlHandle,
// which writes properties to the window.
void TCustomForm::AdoptWindow(BridgeHandle window) {
  DestroyHandle();
  const std::int64_t style = ObjectGetPropInt(window, WindowProp::Style);
  const bool resizable = style & WindowStyle::Resizable, tool = style & WindowStyle::Tool;
  // A titled, resizable window that is not a tool window becomes bsSizeable. Without a title the
  // style is bsNone, and borderIcons_ keeps its value.
  borderStyle_ = !(style & WindowStyle::Titled) ? bsNone
                 : tool                         ? (resizable ? bsSizeToolWin : bsToolWindow)
                                                : (resizable ? bsSizeable : bsDialog);
  if (borderStyle_ != bsNone) {
    borderIcons_ =
        (style & WindowStyle::Closable ? biSystemMenu : 0) | (style & WindowStyle::Minimizable ? biMinimize : 0);
  }
  StoreCaption(ObjectGetPropString(window, WindowProp::Title));
  const auto limits = [window](int property) {
    const BridgeSize size = ObjectGetPropSize(window, property);
    // In the constraints 0 stands for no limit, so 10000 or more becomes 0. Smaller values lose
    // their fraction: 640.9 becomes 640.
    const auto limit = [](double value) { return value >= NoSizeLimit ? 0 : static_cast<int>(value); };
    return TPoint{limit(size.Width), limit(size.Height)};
  };
  const TPoint min = limits(WindowProp::MinimumSize), max = limits(WindowProp::MaximumSize);
  Constraints.SetMinWidth(min.X);
  Constraints.SetMinHeight(min.Y);
  Constraints.SetMaxWidth(max.X);
  Constraints.SetMaxHeight(max.Y);
  windowState_ = static_cast<TWindowState>(ObjectGetPropInt(window, WindowProp::State));
  position_ = poDefault;  // keep the window where it is
  StoreBounds(ObjectGetPropRect(window, WindowProp::Frame));
  const bool shown = ObjectGetPropBool(window, WindowProp::Shown);
  nativeWindow_ = window;
  HandleNeeded();
  SetVisible(shown);
}

void TCustomForm::CreateWnd() {
  // Kept because events sent during creation can reach NativeStateChanged, which overwrites
  // windowState_.
  const TWindowState state = windowState_;
  const TControlWatch self(this);
  Super::CreateWnd();
  if (!self) return;
  windowState_ = state;  // the new window has reported the normal state
  if (nativeWindow_ && windowState_ != wsNormal) ApplyWindowState();
}

// The view goes first, through the base class, and the native window after it. This form's
// pointers in the full-screen state and in Application are cleared before the window is disposed
// of.
void TCustomForm::DisposeHandle() {
  const TControlWatch self(this);
  Super::DisposeHandle();
  if (!self || !nativeWindow_) return;
  if (fullScreenForm == this) {
    fullScreenForm = nullptr;
    fullScreenRequested = false;
  }
  if (Application) Application->ForgetInput(this);
  // The field is already null while the window is being disposed of, so code that runs meanwhile
  // finds a form without a window.
  Cocoa.QNObjectDispose(std::exchange(nativeWindow_, nullptr));
  active_ = false;
}

void TCustomForm::PushFormStyle() {
  // Windows with a level of 0 or more stay above the others.
  constexpr int FirstFloating = fsStayOnTop;
  // fsStayOnTop itself gives level 0; the style just before it gives -1.
  if (nativeWindow_) ObjectSetPropInt(nativeWindow_, WindowProp::Level, formStyle_ - FirstFloating);
}

void TCustomForm::PushOpacity() {
  // Without alpha blending the window is opaque at 255, and alphaBlendValue_ is kept for when
  // blending is turned on.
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
  // The window style is passed only when the window is created, so a change needs a new window.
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
  // The form asks to be told when its menu is freed, so the request moves from the old menu to the
  // new one.
  if (menu_) RemoveFreeNotification(menu_);
  menu_ = value;
  FreeNotification(value);
  UpdateMenu();
}

// The application has one main menu, which follows the active form. A form without a menu, or a
// modal one, leaves it as it is.
void TCustomForm::UpdateMenu() {
  if (!menu_ || !active_ || IsModal() || !Application) return;
  Application->MenuOwnerForm = this;
  Cocoa.QNApplicationSetMainMenu(Application->Handle(), menu_->Items()->GetHandle(), nullptr);
}

void TCustomForm::SetIgnoreMouseEvents(bool value) {
  ignoresMouse_ = value;
  if (nativeWindow_) Cocoa.QNWindowIgnoreMouseEvents(nativeWindow_, value);
}

void TCustomForm::SetZOrder(bool topMost) {
  if (!nativeWindow_) return Super::SetZOrder(topMost);
  if (!IsModal()) Cocoa.QNWindowSetZOrder(nativeWindow_, topMost ? -1 : 0);
}

// For a native window this is the whole frame including the title bar, not the client area.
TRect TCustomForm::GetViewBounds() {
  return nativeWindow_ ? ObjectGetPropRect(nativeWindow_, WindowProp::Frame) : Super::GetViewBounds();
}

void TCustomForm::SetViewBounds(const TRect& rect) {
  if (!nativeWindow_) return Super::SetViewBounds(rect);
  ObjectSetPropRect(nativeWindow_, WindowProp::Frame, rect);
}

TPoint TCustomForm::GetClientOrigin() {
  if (!nativeWindow_) return Super::GetClientOrigin();
  TRect client = BoundsRect();
  Perform(WM_NCCALCSIZE, 0, reinterpret_cast<std::int64_t>(&client));
  return {client.Left, client.Top};
}

// Moves each edge by the distance between frame and content, so the rectangle may have another
// origin than the window. With a frame of 100, 100, 500, 400 and content of 100, 128, 500, 400,
// the rectangle 0, 0, 400, 300 becomes 0, 28, 400, 300.
void TCustomForm::WMNCCalcSize(TMessage& message) {
  if (nativeWindow_) {
    const TRect frame = ObjectGetPropRect(nativeWindow_, WindowProp::Frame);
    const TRect content = ObjectGetPropRect(nativeWindow_, WindowProp::ContentRect);
    auto& rect = *reinterpret_cast<TRect*>(message.LParam);
    rect = {rect.Left + content.Left - frame.Left, rect.Top + content.Top - frame.Top,
            rect.Right + content.Right - frame.Right, rect.Bottom + content.Bottom - frame.Bottom};
  }
  Super::Dispatch(message);
}

TMonitor* TCustomForm::GetMonitor() {
  TCustomForm* form = Parent() ? GetParentForm(this) : this;
  const auto find = [&]() -> TMonitor* {
    for (int i = 0; i < Screen->MonitorCount(); ++i) {
      if (Cocoa.QNMonitorContainsWindow(Screen->Monitors(i)->Handle(), form->nativeWindow_)) return Screen->Monitors(i);
    }
    return nullptr;
  };
  if (form && form->nativeWindow_) {
    if (TMonitor* monitor = find()) return monitor;
    // The list may be out of date after a change of displays, so it is read again before falling
    // back to the first monitor.
    Screen->RefreshMonitors();
    if (TMonitor* monitor = find()) return monitor;
  }
  return Screen->Monitors(0);
}

void TCustomForm::SetWindowState(TWindowState value) {
  if (windowState_ == value) return;
  const TControlWatch self(this);
  const TWindowState before = std::exchange(windowState_, value);
  // Remembered for the way back: NativeStateChanged returns to this state when the window is no
  // longer minimized.
  if (value == wsMinimized) stateBeforeMinimize_ = before;
  ApplyWindowState();
  if (self && before == wsMinimized && nativeWindow_ && Application) Application->Restore();
}

void TCustomForm::RestoreBounds() {
  // A width of 0 means that nothing is saved. The saved value is cleared before the bounds change,
  // so a nested call from a resize event does not restore them twice.
  if (restoredBounds_.Width() > 0) SetBoundsRect(std::exchange(restoredBounds_, {}));
}

void TCustomForm::ApplyWindowState() {
  if (!nativeWindow_) {
    // Without a parent or a window there is nothing to apply yet; CreateWnd calls this again once
    // the window exists.
    if (!Parent()) return;
    if (windowState_ == wsMaximized) {
      // A form inside a parent is maximized by filling its client area. The bounds and alignment
      // must be saved before they are changed.
      restoredBounds_ = BoundsRect();
      alignBeforeMaximize_ = Align();
      SetBounds(0, 0, Parent()->ClientWidth(), Parent()->ClientHeight());
      SetAlign(alClient);
    } else if (windowState_ == wsNormal && restoredBounds_.Width() > 0) {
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
      if (fullScreenForm) {
        // In full screen, minimizing only leaves full screen, and the state goes back to what it
        // was before.
        windowState_ = stateBeforeMinimize_;
        ToggleFullScreen(false);
        break;
      }
      setNative(WindowState::Minimized);
      break;
    case wsMaximized: {
      const TRect target = GetMonitor()->WorkAreaRect();
      // If the form already has the target size, the saved bounds stay as they are; otherwise
      // applying the state twice would replace them with the maximized ones. The saved size is cut
      // to the work area: 2000 by 500 in an area of 1600 by 900 is saved as 1600 by 500.
      if (target.Width() != Width() || target.Height() != Height()) {
        restoredBounds_ = {Left(), Top(), Left() + std::min(Width(), target.Width()),
                           Top() + std::min(Height(), target.Height())};
      }
      // Only windows with a title bar are maximized natively: the window manager then makes room for the bar.
      if (!HasTitleBar()) setNative(WindowState::Normal);
      const TControlWatch self(this);
      SetBoundsRect(target);
      if (self && HasTitleBar()) setNative(WindowState::Maximized);
      break;
    }
  }
}

/// Called after the user or the program has changed the state of the native window.
void TCustomForm::NativeStateChanged() {
  const int native = ObjectGetPropInt(nativeWindow_, WindowProp::State);
  const bool minimized = native == WindowState::Minimized;
  // SetWindowState does the bookkeeping here. If a maximized window is minimized, wsMaximized is
  // stored, and the form returns to it afterwards.
  if (minimized != (windowState_ == wsMinimized)) return SetWindowState(minimized ? wsMinimized : stateBeforeMinimize_);
  // A form without a title bar is maximized by its bounds alone, while its native state stays
  // normal. Taking over that state would lose wsMaximized.
  if (minimized || !HasTitleBar()) return;
  windowState_ = native == WindowState::Maximized ? wsMaximized : wsNormal;
  if (windowState_ == wsNormal) RestoreBounds();
}

void TCustomForm::FullScreenChanged(bool on) {
  fullScreenForm = on ? this : nullptr;
  // The work area may differ now, so a maximized form is fitted to it again.
  if (windowState_ == wsMaximized) ApplyWindowState();
}

// With onlyWhenOn, the call does nothing unless full screen was turned on through this method.
// Otherwise it toggles and returns the new state, which is recorded at once without waiting for
// the window's event.
bool TCustomForm::ToggleFullScreen(bool onlyWhenOn) {
  if (onlyWhenOn && !fullScreenRequested) return false;
  if (!nativeWindow_) return FullScreenActive();
  const bool active = !fullScreenForm;
  Cocoa.QNWindowToggleFullScreen(nativeWindow_);
  fullScreenForm = active ? this : nullptr;
  return fullScreenRequested = active;
}

void TCustomForm::DisplaysChanged() {
  if (!Visible() || !nativeWindow_ || hostView_) return;
  const TRect area = GetMonitor()->WorkAreaRect();
  if (area.Empty()) return;  // all monitors are off
  if (windowState_ == wsMaximized) return SetBoundsRect(area);
  // Do not shrink the window below its minimum size, which the editors of plug-ins need.
  const BridgeSize min = ObjectGetPropSize(nativeWindow_, WindowProp::MinimumSize);
  // The width shrinks to the work area but not below the window's minimum, and it never grows.
  const int width = std::min(Width(), std::max(area.Width(), static_cast<int>(min.Width)));
  const int height = std::min(Height(), std::max(area.Height(), static_cast<int>(min.Height)));
  // Pushes the form back from the right and bottom, then from the left and top. In an area from 0
  // to 1280, a form 800 wide at 1500 moves to 480. One 1400 wide would get -120 and is placed at
  // 0, so its left edge stays visible.
  SetBounds(std::max(area.Left, std::min(Left(), area.Right - width)),
            std::max(area.Top, std::min(Top(), area.Bottom - height)), width, height);
}

// The handle can belong to a control of this library or to a foreign view. The first becomes an
// ordinary parent; the second hosts the form's view while the form keeps its own native window and
// has no Parent().
void TCustomForm::SetParentWindow(BridgeHandle value) {
  if (parentWindow_ == value) return;
  if (hostView_) {
    Cocoa.QNControlSetParent(Handle(), nullptr, nullptr);
    hostView_ = nullptr;
  }
  SetParent(nullptr);
  parentWindow_ = value;
  if (!value) {
    // The form fills its own window again, which may have another position and size.
    if (nativeWindow_ && !IsDestroying()) UpdateBoundsFromView();
    return;
  }
  TControl* owner = IsQNControlView(value) ? FindControl(value) : nullptr;
  if (owner && owner->IsWindowed) return SetParent(static_cast<TWinControl*>(owner));
  // The handle is created before hostView_ is set. Otherwise CreateControlHandle would already
  // attach the view, and the call below would do it again.
  HandleNeeded();
  hostView_ = value;
  Cocoa.QNControlSetParent(Handle(), hostView_, nullptr);
  UpdateBoundsFromView();
}

void TCustomForm::SetParent(TWinControl* value) {
  if (value == Parent() || value == this) return;
  if (!Parent()) {
    // A form with a parent uses another kind of handle than one without, so the old handle is
    // destroyed on a change in either direction. The position starts at 0, 0 in the new parent,
    // and the size is kept.
    DestroyHandle();
    SetBounds(0, 0, Width(), Height());
  }
  Super::SetParent(value);
  if (!value) {
    DestroyHandle();
    UpdateControlState();
  }
  // A visible form lost its handle above and has to be shown again.
  if (Visible() && !IsDestroying()) Show();
}

}  // namespace meshlo
