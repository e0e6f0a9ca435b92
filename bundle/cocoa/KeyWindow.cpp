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

/// Reports of focus that was moved before can still arrive this long after the keyboard was asked for.
constexpr int SettleMilliseconds = 250;

Window* keyWindow = nullptr;
bool active = false;

struct Request {
  const NativeWindow* For = nullptr;  // only to compare
  bool IsRepeated = false;
  QTimer Settled;

  bool IsRecent() const { return Settled.isActive(); }
};

/// The last time the window system was asked for the keyboard.
Request& LastRequest() {
  static auto* request = new Request;
  return *request;
}

/// Those that were key, the last one first.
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

/// The visible window that was key last; `surface` limits it to those that are shown there.
Window* LastKey(const NativeWindow* surface) {
  for (Window* window : History()) {
    if (window->Visible() && !window->Blocked() && (!surface || &window->Surface().Native() == surface)) return window;
  }
  return nullptr;
}

/// The keyboard went to a window inside one of ours, such as the editor of a hosted plug-in.
bool FocusIsInside() {
  const auto chain = X11FocusChain();
  return std::any_of(Window::All().begin(), Window::All().end(), [&](Window* window) {
    return window->Native().handle() && std::find(chain.begin(), chain.end(), window->Native().winId()) != chain.end();
  });
}

bool IsMenu(Window& window) { return window.Surface().Native().type() == Qt::ToolTip; }

/// Menus have no keyboard of their own: theirs come from the window that was key before them.
Window* KeyboardOwner() {
  if (!keyWindow || !IsMenu(*keyWindow)) return keyWindow;
  const auto opener = std::find_if(History().begin(), History().end(), [](Window* window) { return !IsMenu(*window); });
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
    // The user clicked on a window that waits for a dialog, which comes back to the front.
    modal->SetZOrder(true);
    return SetKeyWindow(modal);
  }
  Window* last = LastKey(native);
  ChangeKey(last ? last : native->Owner());
}

/// A window manager that hears of a closed window only after the request gives the keyboard to another one of ours.
void RequestSettled() {
  QWindow* const focus = QGuiApplication::focusWindow();
  if (!LastRequest().IsRepeated && dynamic_cast<NativeWindow*>(focus)) ReclaimKeyboard();
  LastRequest().IsRepeated = true;
  NativeFocusChanged(focus);
}

/// Asks before each key who composes characters of several keys, and where.
class KeyWatch : public QAbstractNativeEventFilter {
 public:
  bool nativeEventFilter(const QByteArray&, void* message, qintptr*) override {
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
  Window* next = LastKey(nullptr);
  History().push_back(&window);
  SetKeyWindow(next);
}

void ForgetKeyWindow(Window& window) {
  std::erase(History(), &window);
  if (keyWindow != &window) return;
  keyWindow = nullptr;
  SetKeyWindow(LastKey(nullptr));
}

void ReclaimKeyboard() {
  Window* const owner = KeyboardOwner();
  if (!owner) return;
  NativeWindow& native = owner->Surface().Native();
  const QWindow* focus = QGuiApplication::focusWindow();
  const bool hasKeyboard = focus && (focus == &native || native.isAncestorOf(focus, QWindow::ExcludeTransients));
  Request& request = LastRequest();
  const bool losesIt = request.IsRecent() && request.For != &native;  // to the window that was asked for
  if (!native.isVisible() || (hasKeyboard && !losesIt)) return;
  request.For = &native;
  request.IsRepeated = false;
  request.Settled.start(SettleMilliseconds);
  native.requestActivate();
}

void WatchNativeFocus() {
  QObject::connect(qGuiApp, &QGuiApplication::focusWindowChanged, qGuiApp, [](QWindow* focus) {
    if (!dynamic_cast<NativeWindow*>(focus)) ForgetKeys();
  });
  if (!HasX11()) return;  // others activate every window that appears
  QObject::connect(qGuiApp, &QGuiApplication::focusWindowChanged, qGuiApp, &NativeFocusChanged);
  qGuiApp->installNativeEventFilter(new KeyWatch);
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
