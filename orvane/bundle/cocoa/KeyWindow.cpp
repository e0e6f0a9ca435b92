#include "bundle/cocoa/KeyWindow.h"

#include <QAbstractNativeEventFilter>
#include <QGuiApplication>
#include <QInputMethod>
#include <QTimer>

#include "bundle/cocoa/Application.h"
#include "bundle/cocoa/Input.h"
#include "bundle/cocoa/NativeWindow.h"
#include "bundle/cocoa/Window.h"
#include "bundle/cocoa/X11.h"

namespace meshlo::cocoa {

namespace {

/// After a request for the keyboard focus, reports of earlier changes can still arrive for this long.
constexpr int SettleMilliseconds = 250;

Window* keyWindow = nullptr;
bool active = false;

struct Request {
  const NativeWindow* Target = nullptr;  // only compared, never dereferenced
  bool IsRepeated = false;
  QTimer Settled;

  bool IsRecent() const { return Settled.isActive(); }
};

/// The last request for the keyboard focus.
Request& LastRequest() {
  static auto* request = new Request;
  return *request;
}

/// Windows that have been key, the latest first.
std::vector<Window*>& History() {
  static auto* history = new std::vector<Window*>;
  return *history;
}

void SetActive(bool value) {
  if (std::exchange(active, value) != value) SendToApplications(ApplicationEvent::ActiveChanged);
}

void Announce(Window* from, Window* to) {
  const BridgeHandle next = to ? to->Handle() : nullptr;
  if (from) from->Send(WindowEvent::KeyChanged);
  if (Find(next) && keyWindow == to) to->Send(WindowEvent::KeyChanged);
}

void ChangeKey(Window* window) {
  if (window == keyWindow) return;
  if (window) {
    std::erase(History(), window);
    History().insert(History().begin(), window);
  }
  Announce(std::exchange(keyWindow, window), window);
}

/// Returns the visible window that was key last and is not blocked, or nullptr. With `surface`, only windows that are
/// shown in that native window count.
Window* LastKeyWindow(const NativeWindow* surface) {
  for (Window* window : History()) {
    if (window->Visible() && !window->Blocked() && (!surface || &window->Surface().Native() == surface)) return window;
  }
  return nullptr;
}

/// Returns whether the keyboard focus is in one of our windows or in a foreign window inside, such as a plug-in's
/// editor.
bool FocusIsInside() {
  const auto chain = X11FocusChain();
  return std::ranges::any_of(Window::All(), [&](Window* window) {
    return window->Native().handle() && std::ranges::find(chain, window->Native().winId()) != chain.end();
  });
}

bool IsMenu(Window& window) { return window.Surface().Native().type() == Qt::ToolTip; }

/// Returns the window that needs the keyboard focus. A menu cannot have the focus: its keys arrive at the window that
/// was key before.
Window* KeyboardOwner() {
  if (!keyWindow || !IsMenu(*keyWindow)) return keyWindow;
  const auto opener = std::ranges::find_if(History(), [](Window* window) { return !IsMenu(*window); });
  return opener == History().end() ? nullptr : *opener;
}

void NativeFocusChanged(QWindow* focus) {
  if (LastRequest().IsRecent()) return;
  if (!focus) {
    if (FocusIsInside()) return;
    ChangeKey(nullptr);
    return SetActive(false);
  }
  SetActive(true);
  auto* native = dynamic_cast<NativeWindow*>(focus);
  Window* const owner = KeyboardOwner();
  if (!native || !native->Owner() || (owner && &owner->Surface().Native() == native)) return;
  if (Window* modal = native->Owner()->BlockedBy()) {
    // The user clicked on a window that is blocked by a dialog. Bring the dialog to the front.
    modal->SetZOrder(true);
    return SetKeyWindow(modal);
  }
  Window* last = LastKeyWindow(native);
  ChangeKey(last ? last : native->Owner());
}

/// Called when the last request has settled. Repeats it once if another window of ours has the focus. A window manager
/// may have moved the focus there if it noticed only after the request that a window was closed.
void RequestSettled() {
  QWindow* const focus = QGuiApplication::focusWindow();
  if (!LastRequest().IsRepeated && dynamic_cast<NativeWindow*>(focus)) ReclaimKeyboard();
  LastRequest().IsRepeated = true;
  NativeFocusChanged(focus);
}

/// Prepares events of the X server for Qt.
class EventWatch : public QAbstractNativeEventFilter {
 public:
  bool nativeEventFilter(const QByteArray&, void* message, qintptr*) override {
    RestoreX11Touchpad(message);
    // Before each key, update whether the input method composes characters and where the text cursor is.
    constexpr std::uint8_t keyPress = 2, kinds = 0x7F;
    if ((*static_cast<const std::uint8_t*>(message) & kinds) == keyPress) {
      QGuiApplication::inputMethod()->update(Qt::ImEnabled | Qt::ImCursorRectangle);
    }
    return false;
  }
};

}  // namespace

Window* KeyWindow() { return keyWindow; }

void SetKeyWindow(Window* window) {
  ChangeKey(window);
  if (keyWindow != window) return;
  ReclaimKeyboard();
  if (!HasX11()) SetActive(window != nullptr);
}

void LeaveKeyWindow(Window& window) {
  if (keyWindow != &window) return;
  std::erase(History(), &window);
  Window* next = LastKeyWindow(nullptr);
  History().push_back(&window);
  SetKeyWindow(next);
}

void ForgetKeyWindow(Window& window) {
  std::erase(History(), &window);
  if (keyWindow != &window) return;
  keyWindow = nullptr;
  SetKeyWindow(LastKeyWindow(nullptr));
}

void ReclaimKeyboard() {
  Window* const owner = KeyboardOwner();
  if (!owner) return;
  NativeWindow& native = owner->Surface().Native();
  const QWindow* focus = QGuiApplication::focusWindow();
  const bool hasKeyboard = focus && (focus == &native || native.isAncestorOf(focus, QWindow::ExcludeTransients));
  Request& request = LastRequest();
  const bool losesKeyboard = request.IsRecent() && request.Target != &native;  // to the window of that request
  if (!native.isVisible() || (hasKeyboard && !losesKeyboard)) return;
  request.Target = &native;
  request.IsRepeated = false;
  request.Settled.start(SettleMilliseconds);
  native.requestActivate();
}

void WatchNativeFocus() {
  QObject::connect(qGuiApp, &QGuiApplication::focusWindowChanged, qGuiApp, [](QWindow* focus) {
    if (!dynamic_cast<NativeWindow*>(focus)) ForgetKeys();
  });
  if (!HasX11()) return;  // other platforms activate every new window
  QObject::connect(qGuiApp, &QGuiApplication::focusWindowChanged, qGuiApp, &NativeFocusChanged);
  static auto* watch = new EventWatch;  // static, because Qt 6.8 drops its own pointer before sanitizers look for leaks
  qGuiApp->installNativeEventFilter(watch);
  QTimer& settled = LastRequest().Settled;
  settled.setSingleShot(true);
  QObject::connect(&settled, &QTimer::timeout, qGuiApp, &RequestSettled);
}

bool ApplicationIsActive() { return active; }

void Deactivate() {
  ChangeKey(nullptr);
  SetActive(false);
}

}  // namespace meshlo::cocoa
