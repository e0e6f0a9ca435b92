#include "bundle/cocoa/Window.h"

#include <QBuffer>
#include <QFile>
#include <QGuiApplication>
#include <QPixmap>
#include <QScreen>
#include <QTimer>
#include <cmath>

#include "bundle/cocoa/Application.h"
#include "bundle/cocoa/Cursor.h"
#include "bundle/cocoa/Editor.h"
#include "bundle/cocoa/Input.h"
#include "bundle/cocoa/KeyWindow.h"
#include "bundle/cocoa/NativeWindow.h"
#include "bundle/cocoa/X11.h"

namespace meshlo::cocoa {

namespace {

std::int64_t lastNumber = 0;
std::int64_t lastShow = 0;

std::vector<Window*>& Windows() {
  static auto* windows = new std::vector<Window*>;
  return *windows;
}

std::vector<Window*>& ModalWindows() {
  static auto* windows = new std::vector<Window*>;
  return *windows;
}

}  // namespace

Window::Window(std::int64_t style, const QRect& frame)
    : native_(new NativeWindow(*this)), frame_(frame), style_(style), number_(++lastNumber) {
  Windows().push_back(this);
  ApplyFlags();
}

Window::~Window() {
  InvalidateHandle();
  std::erase(Windows(), this);
  std::erase(ModalWindows(), this);
  if (modalLoop_) modalLoop_->quit();
  ForgetKeyWindow(*this);
  delete root_;
  pixels_.Release();
  native_->Detach();
}

const std::vector<Window*>& Window::All() { return Windows(); }

View& Window::Root() {
  if (!root_) {
    root_ = new View(QRect(QPoint(), frame_.size()), true);
    root_->SetRootOf(this);
  }
  return *root_;
}

void Window::RootDeleted() {
  root_ = nullptr;
  pixels_.Rearranged();
}

void Window::HostDeleted() {
  hostDeleted_ = true;
  Root().SetParent(nullptr, nullptr);
  LeaveKeyWindow(*this);  // an event handler may delete this window
}

void Window::RootMoved() {
  if (Embedded()) {
    hostDeleted_ = false;
  } else {
    Root().Resize(frame_.size());
  }
  UpdateNative();
}

Window& Window::Surface() {
  Window* const surface = Root().Surface();
  return surface ? *surface : *this;
}

QRect Window::Frame() const { return Embedded() ? QRect(root_->ScreenOrigin(), root_->Frame().size()) : frame_; }

void Window::SetFrame(const QRect& frame) {
  if (Embedded()) return root_->SetFrame(QRect(root_->Frame().topLeft(), frame.size()));
  if (frame == frame_) return;
  const bool resized = frame.size() != frame_.size();
  frame_ = frame;
  if (resized) {
    Root().Resize(frame.size());
    pixels_.ExposeAll();
  }
  UpdateNative();
  const BridgeHandle self = Handle();
  Send(WindowEvent::FrameChanged);
  if (!Find(self)) return;
  // Embedded windows have moved on the screen, too.
  for (Window* window : std::vector(Windows())) {
    if (Find(self) && window->Embedded() && &window->Surface() == this) window->Send(WindowEvent::FrameChanged);
  }
}

void Window::UpdateNative() {
  const bool visible = Shown() && !Embedded() && !frame_.isEmpty();
  if (visible) {
    const bool fixed = (style_ & WindowStyle::Titled) && !(style_ & WindowStyle::Resizable);
    // The minimum limits only the user. The program may make the window smaller.
    native_->setMinimumSize(fixed ? frame_.size() : minimum_.boundedTo(frame_.size()));
    native_->setMaximumSize(fixed ? frame_.size() : maximum_);
    native_->Place(frame_);
  }
  if (visible != native_->isVisible()) {
    native_->setProperty("_q_showWithoutActivating", !becomesKey_);
    if (visible && !becomesKey_ && native_->type() != Qt::ToolTip) {
      // KDE marks a window that opens without the focus as urgent. Qt removes that mark at the end of an alert.
      constexpr int milliseconds = 250;
      native_->create();
      native_->alert(milliseconds);
    }
    native_->setVisible(visible);
    if (visible && ignoresMouse_) {  // Qt drops this flag when it recreates the native window, as it does here
      native_->setFlag(Qt::WindowTransparentForInput, false);
      ApplyFlags();
    }
    // The window may open under a mouse that does not move, and a cursor can be set only once the window is visible.
    if (visible) native_->setCursor(CurrentCursor());
    if (level_ == WindowLevel::Menu) GrabForMenu();
    // Do not wait for the window system to report what a closed menu has uncovered: the chosen command may take long.
    if (level_ == WindowLevel::Menu && !visible) {
      for (Window* window : Windows()) window->pixels_.ShowStored(frame_.translated(-window->frame_.topLeft()));
    }
    if (visible) KeepToolsInFront();
  }
}

void Window::KeepToolsInFront() {
  if (!HasX11()) return;
  const auto shown = [](const Window& window, Qt::WindowType type) {
    return window.native_->isVisible() && window.native_->type() == type && !window.modalLoop_;
  };
  const Window* main = nullptr;
  for (const Window* window : Windows()) {
    if (shown(*window, Qt::Window) && (!main || window->number_ < main->number_)) main = window;
  }
  if (!main) return;
  for (auto tool = Windows().rbegin(); tool != Windows().rend(); ++tool) {
    if ((*tool != this && this != main) || !shown(**tool, Qt::Dialog)) continue;
    SetX11Owner(QtDisplay(), (*tool)->native_->winId(), main->native_->winId());
    // A window manager does this itself, and could activate a window that is raised here.
    if (this == main && !X11WindowsAreManaged()) (*tool)->native_->raise();
  }
}

void Window::GrabForMenu() {
  // A grab during a touch would keep the end of the touch from Qt, which would then ignore all further touches.
  if (!HasX11() || UsesFinger()) return;
  const auto isOpenMenu = [](const Window* window) {
    return window->level_ == WindowLevel::Menu && !window->ignoresMouse_ && window->native_->isVisible();
  };
  const auto menu = std::ranges::find_if(Windows(), isOpenMenu);
  if (menu == Windows().end()) return;
  GrabX11Pointer(QtDisplay(), (*menu)->native_->winId());
}

void Window::ApplyFlags() {
  const bool floating = level_ >= 0;
  // Tools are dialogs, too: some window managers hide a Qt::Tool while another program is active.
  const Qt::WindowType managed = modalLoop_ || floating || style_ & WindowStyle::Tool ? Qt::Dialog : Qt::Window;
  Qt::WindowFlags flags;
  if (style_ & WindowStyle::Titled) {
    flags = managed | Qt::CustomizeWindowHint | Qt::WindowTitleHint;
    if (style_ & WindowStyle::Closable) flags |= Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint;
    if (style_ & WindowStyle::Minimizable) flags |= Qt::WindowMinimizeButtonHint;
    if (style_ & WindowStyle::Resizable) flags |= Qt::WindowMaximizeButtonHint;
  } else {
    // A window manager would move menus and images that follow the mouse, and draw frames around them, so it does not
    // manage these. It must manage all other windows, because only managed ones receive the keyboard focus.
    const bool unmanaged = level_ == WindowLevel::Menu || (floating && ignoresMouse_);
    flags = (unmanaged ? Qt::ToolTip : managed) | Qt::FramelessWindowHint;
  }
  if (ignoresMouse_) flags |= Qt::WindowTransparentForInput;
  if (native_->flags() != flags) native_->setFlags(flags);
}

void Window::SetShown(bool shown) {
  const bool before = Shown();
  shown_ = shown;
  hostDeleted_ = false;
  if (shown == before) return;
  Root().Rearranged();
  Surface().Content().ExposeAll();
  if (shown) {
    shownAt_ = ++lastShow;
    SetZOrder(true);
  }
  UpdateNative();
  if (!shown) return LeaveKeyWindow(*this);
  if (becomesKey_ && Visible()) SetKeyWindow(this);  // not in a hidden window, which may open without becoming key
}

void Window::SetZOrder(bool front) {
  auto& windows = Windows();
  std::erase(windows, this);
  const auto sameLevel = [floating = Floats()](const Window* window) { return window->Floats() == floating; };
  const auto first = std::ranges::find_if(windows, sameLevel);
  if (front) {
    windows.insert(Floats() ? windows.begin() : first, this);
    if (!native_->isVisible() || !HasX11()) return;
    native_->raise();
    KeepToolsInFront();
    if (native_->type() == Qt::ToolTip) return;
    // A window can open while dialogs wait for an answer, for example after an undo. Keep the dialogs in front, and the
    // keyboard in the last one.
    if (!modalLoop_ && !ModalWindows().empty()) {
      for (Window* dialog : ModalWindows()) dialog->SetZOrder(true);
      // A handler of the key window's events may delete this window, so wait until the caller no longer uses it.
      if (KeyWindow() == this) {
        QTimer::singleShot(0, qGuiApp, [] {
          if (!ModalWindows().empty()) SetKeyWindow(ModalWindows().back());
        });
      }
    }
    if (QWindow* dialog = QGuiApplication::modalWindow()) dialog->raise();
  } else {
    const auto last = std::find_if(windows.rbegin(), windows.rend(), sameLevel);
    windows.insert(last.base(), this);
    if (native_->isVisible() && HasX11()) native_->lower();
  }
}

void Window::SetState(int state) {
  if (state == state_) return;
  state_ = state;
  native_->setWindowState(state == WindowState::Minimized   ? Qt::WindowMinimized
                          : state == WindowState::Maximized ? Qt::WindowMaximized
                                                            : Qt::WindowNoState);
  Send(WindowEvent::StateChanged);
}

void Window::ToggleFullScreen() {
  const QScreen* screen = QGuiApplication::screenAt(frame_.center());
  if (!screen) screen = QGuiApplication::primaryScreen();
  fullScreen_ = !fullScreen_;
  if (fullScreen_) normalFrame_ = frame_;
  native_->setWindowState(fullScreen_ ? Qt::WindowFullScreen : Qt::WindowNoState);
  const BridgeHandle self = Handle();
  // Without a window manager, nothing else resizes the window.
  SetFrame(fullScreen_ ? screen->geometry() : normalFrame_);
  if (Find(self)) Send(fullScreen_ ? WindowEvent::EnteredFullScreen : WindowEvent::LeftFullScreen);
}

void Window::Close() {
  if (modalLoop_) modalLoop_->quit();
  if (closing_) return;
  closing_ = true;
  std::erase(ModalWindows(), this);  // lets the window that was blocked become key
  const BridgeHandle self = Handle();
  SetShown(false);
  if (Find(self)) Send(WindowEvent::Closed);
  if (Find(self)) closing_ = false;
}

void Window::RunModal() {
  if (modalLoop_) return;
  const BridgeHandle self = Handle();
  QEventLoop loop;
  modalLoop_ = &loop;
  ApplyFlags();
  // Some window managers hide a program's tools while its active window has no owner.
  if (Window* opener = KeyWindow(); opener && opener->Visible() && &opener->Surface() != this)
    native_->setTransientParent(&opener->Surface().Native());
  ModalWindows().push_back(this);
  SetShown(true);
  if (Find(self)) {
    shownAt_ = ++lastShow;
    SetKeyWindow(this);
  }
  if (Find(self) && shown_) loop.exec();  // an event handler may already have closed it
  if (Find(self)) {
    std::erase(ModalWindows(), this);
    modalLoop_ = nullptr;
  }
  UpdateMouseTarget();
}

Window* Window::BlockedBy() {
  Window* modal = ModalWindows().empty() ? nullptr : ModalWindows().back();
  return modal && this != modal && &Surface() != modal && Surface().shownAt_ < modal->shownAt_ ? modal : nullptr;
}

void Window::IgnoreMouse(bool ignore) {
  ignoresMouse_ = ignore;
  ApplyFlags();
}

void Window::MakeTranslucent() {
  if (pixels_.Translucent()) return;
  pixels_.MakeTranslucent();
  QSurfaceFormat format = native_->requestedFormat();
  format.setAlphaBufferSize(8);
  const bool visible = native_->isVisible();
  pixels_.Release();
  Editor::DetachFrom(*native_);
  native_->destroy();  // the format of an existing native window cannot change
  native_->setFormat(format);
  if (visible) native_->setVisible(true);
  Root().Rearranged();
  pixels_.ExposeAll();
}

void Window::NativeMoved(const QRect& frame) {
  const BridgeHandle self = Handle();
  BridgeRect proposed = cocoa::ToBridge(frame);
  if (frame.size() != frame_.size()) Send(WindowEvent::ResizeProposed, &proposed);
  if (Find(self)) SetFrame(ToQRect(proposed));
}

void Window::NativeStateChanged(Qt::WindowStates states) {
  const int state = states & Qt::WindowMinimized   ? WindowState::Minimized
                    : states & Qt::WindowMaximized ? WindowState::Maximized
                                                   : WindowState::Normal;
  if (state == std::exchange(state_, state)) return;
  Send(WindowEvent::StateChanged);
}

void Window::CloseRequested() {
  if (Blocked()) return;
  // On Wayland, a window can be asked to close while a menu of its plug-in is open. GTK's menus have grabbed the mouse
  // and the keyboard, and would never release them.
  if (Editor::ShowsMenu(*this) && X11PointerIsGrabbed()) return;
  const BridgeHandle self = Handle();
  if (Send(WindowEvent::CloseButton) == 0 && Find(self)) Close();
}

void Window::GetProperty(int id, const PropertyBuffer& buffer) {
  const auto putSize = [&](const QSize& size) { buffer.Put(BridgeSize{double(size.width()), double(size.height())}); };
  switch (id) {
    case WindowProp::Title:
      return buffer.Put(cocoa::ToBridge(title_));
    case WindowProp::Frame:
    case WindowProp::ContentRect:
      return buffer.Put(cocoa::ToBridge(Frame()));
    case WindowProp::Shown:
      return buffer.PutBool(Shown());
    case WindowProp::Style:
      return buffer.Put(style_);
    case WindowProp::MaximumSize:
      return putSize(maximum_);
    case WindowProp::MinimumSize:
      return putSize(minimum_);
    case WindowProp::FocusedView:
      return buffer.Put(Find(focusedView_) ? focusedView_ : nullptr);
    case WindowProp::Key:
      return buffer.PutBool(KeyWindow() == this);
    case WindowProp::State:
      return buffer.Put<std::int64_t>(state_);
    case WindowProp::MousePosition: {
      BridgePoint point;
      QNScreenGetCursorPos(&point);
      return buffer.Put(BridgePoint{point.X - Frame().x(), point.Y - Frame().y()});
    }
    case WindowProp::Visible:
      return buffer.PutBool(Visible());
    case WindowProp::StoredText:
      return buffer.Put(cocoa::ToBridge(storedText_));
    default:
      return Object::GetProperty(id, buffer);
  }
}

void Window::SetProperty(int id, const PropertyBuffer& buffer) {
  const auto takeSize = [&] {
    const auto size = buffer.Take<BridgeSize>();
    return QSize(static_cast<int>(size.Width), static_cast<int>(size.Height));
  };
  switch (id) {
    case WindowProp::Title:
      title_ = FromBridge(buffer.Take<BridgeString*>());
      return native_->setTitle(title_);
    case WindowProp::Frame:
      return SetFrame(ToQRect(buffer.Take<BridgeRect>()));
    case WindowProp::Shown:
    case WindowProp::Visible:
      return SetShown(buffer.TakeBool());
    case WindowProp::Level:
      level_ = buffer.Take<std::int32_t>();
      ApplyFlags();
      return SetZOrder(true);
    case WindowProp::MaximumSize:
      maximum_ = takeSize();
      return UpdateNative();
    case WindowProp::MinimumSize:
      minimum_ = takeSize();
      return UpdateNative();
    case WindowProp::FocusedView: {
      const auto view = buffer.Take<BridgeHandle>();
      if (view != std::exchange(focusedView_, view)) Send(WindowEvent::FocusChanged);
      return;
    }
    case WindowProp::Key:
      if (buffer.TakeBool()) {
        SetKeyWindow(this);
      } else if (KeyWindow() == this) {
        LeaveKeyWindow(*this);
      }
      return;
    case WindowProp::State:
      return SetState(buffer.Take<std::int32_t>());
    case WindowProp::BackgroundColor:
      return pixels_.SetBackground(QNScreenGetSystemColor(buffer.Take<std::int32_t>()));
    case WindowProp::Opacity:
      return native_->setOpacity(buffer.Take<std::int32_t>() / 255.0);
    case WindowProp::BecomesKey:
      becomesKey_ = buffer.TakeBool();
      return;
    case WindowProp::StoredText:
      storedText_ = FromBridge(buffer.Take<BridgeString*>());
      return;
    default:
      return Object::SetProperty(id, buffer);
  }
}

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

BridgeHandle QNWindowCreate(BridgeHandle, std::int64_t style, BridgeRect frame) {
  if (!StartApplication()) return nullptr;
  return (new Window(style, ToQRect(frame)))->Handle();
}

void QNWindowClose(BridgeHandle window) {
  if (Window* found = FindAs<Window>(window)) found->Close();
}

/// The window manager draws the frame and handles the mouse on it.
std::int64_t QNWindowHitTest(BridgeHandle, double, double) { return FramePart::None; }

/// Does nothing, because there is no native mouse tracking that needs the event.
void QNWindowPostMouseEvent(BridgeHandle, const BridgeMouse*) {}

void QNWindowSetZOrder(BridgeHandle window, std::int64_t front) {
  if (Window* found = FindAs<Window>(window)) found->SetZOrder(front != 0);
}

std::int64_t QNWindowShowModal(BridgeHandle window, std::int64_t) {
  if (Window* found = FindAs<Window>(window)) found->RunModal();
  return 0;
}

void QNWindowToggleFullScreen(BridgeHandle window) {
  if (Window* found = FindAs<Window>(window)) found->ToggleFullScreen();
}

void QNWindowIgnoreMouseEvents(BridgeHandle window, std::int32_t ignore) {
  if (Window* found = FindAs<Window>(window)) found->IgnoreMouse(ignore != 0);
}

std::int64_t QNWindowGetNumber(BridgeHandle window) {
  const Window* found = FindAs<Window>(window);
  return found ? found->Number() : 0;
}

BridgeHandle QNWindowFromNumber(std::int64_t number) {
  for (const Window* window : Window::All()) {
    if (window->Number() == number) return window->Handle();
  }
  return nullptr;
}

/// Returns 0 if a dialog blocks the window, because it cannot be clicked then.
std::int64_t QNWindowNumberAtPoint(double x, double y, std::int64_t belowNumber) {
  if (QGuiApplication::modalWindow()) return 0;  // one of Qt's dialogs blocks all windows
  const auto numberOf = [](Window* window) { return window && !window->Blocked() ? window->Number() : 0; };
  const QPoint point(static_cast<int>(std::floor(x)), static_cast<int>(std::floor(y)));
  bool below = belowNumber == 0;
  if (below && HasX11() && !dynamic_cast<NativeWindow*>(QGuiApplication::focusWindow())) {
    // The keyboard focus is in another program or in one of Qt's dialogs, which may be in front.
    const auto* front = dynamic_cast<NativeWindow*>(QGuiApplication::topLevelAt(point));
    return front ? numberOf(front->Owner()) : 0;
  }
  for (Window* window : Window::All()) {
    if (!below) {
      below = window->Number() == belowNumber;
    } else if (!window->Embedded() && window->Visible() && window->TakesMouse() && window->Frame().contains(point)) {
      return numberOf(window);
    }
  }
  return 0;
}

BridgeArray* QNApplicationGetWindows(BridgeHandle) {
  const auto& windows = Window::All();
  BridgeArray* list = NewBridgeArray(static_cast<std::int32_t>(windows.size()), false);
  for (std::size_t i = 0; i < windows.size(); ++i) list->Items()[i] = windows[i]->Handle();
  return list;
}

void QNWindowOrderOut(BridgeHandle window) {
  if (Window* found = FindAs<Window>(window)) found->SetShown(false);
}

void QNWindowOrderBack(BridgeHandle window) {
  if (Window* found = FindAs<Window>(window)) found->SetShown(true);
  // A handler of the key window's events may have deleted this window.
  if (Window* found = FindAs<Window>(window)) found->SetZOrder(false);
}

std::int32_t QNMakeScreenshot(BridgeHandle window, BridgeString* pngFile) {
  Window* found = FindAs<Window>(window);
  if (!found) return 0;
  Window& surface = found->Surface();
  QImage picture = surface.Content().Picture();
  // The content of foreign windows can only be read from the screen.
  if (Editor::ExistsIn(surface) && surface.Native().isVisible()) {
    picture = surface.Native().screen()->grabWindow(surface.Native().winId()).toImage();
  }
  QByteArray png;
  QBuffer buffer(&png);
  if (!buffer.open(QIODevice::WriteOnly) || !picture.save(&buffer, "PNG")) return 0;
  QFile file(FromBridge(pngFile));
  // An unbuffered file reports immediately if the disk is full.
  return file.open(QIODevice::WriteOnly | QIODevice::Unbuffered) && file.write(png) == png.size();
}

}  // namespace meshlo
