#include "bundle/cocoa/Input.h"

#include <QCursor>
#include <QGuiApplication>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <QMouseEvent>
#include <QNativeGestureEvent>
#include <QScopeGuard>
#include <QStyleHints>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>
#include <optional>
#include <set>

#include "bundle/cocoa/Application.h"
#include "bundle/cocoa/Cursor.h"
#include "bundle/cocoa/Editor.h"
#include "bundle/cocoa/KeyWindow.h"
#include "bundle/cocoa/Keys.h"
#include "bundle/cocoa/NativeWindow.h"
#include "bundle/cocoa/ToolTip.h"
#include "bundle/cocoa/Window.h"
#include "bundle/cocoa/X11.h"

namespace meshlo::cocoa {

namespace {

/// Results of ViewEvent::MouseActivate that keep the window from becoming the key window.
constexpr std::int64_t NoActivate = 3, NoActivateAndEat = 4;

struct Click {
  BridgeHandle Window = nullptr;
  int Button = -1;
  QPoint Position;
  // Timestamp of the event in milliseconds. The event may be handled much later, for example because a plug-in was
  // opening its editor.
  std::uint64_t Time = 0;
};

struct WindowDrag {
  BridgeHandle Window = nullptr;
  QPoint Grip;  // position of the pointer in the window
};

/// A gesture of two fingers on a touchpad.
struct Pinch {
  std::int64_t Kind = 0;  // Zoom or Rotation of BridgeGesture, or 0 until one of them is recognized
  double Scale = 1;
  double Angle = 0;  // in degrees
};

/// Characters that an input method composes from several keys.
struct Composition {
  bool IsEnding = false;  // a click is ending the composition
  QString EndedWith;      // text that was entered because of the last such click
};

struct InputState {
  BridgeHandle Pressed = nullptr;  // the window that receives the mouse until all buttons are released
  bool UsesFinger = false;         // whether the last mouse event came from a touch screen
  std::uint64_t Buttons = 0;
  Click LastClick;
  WindowDrag Dragging;
  Pinch Fingers;
  Composition Composed;
  std::set<int> KeysDown;
  std::uint64_t Modifiers = 0;              // MouseFlag bits
  bool HasInput = false;                    // whether there was any input yet
  std::optional<QPoint> SimulatedPosition;  // from QNSendInput, until the real mouse moves
};

InputState& State() {
  static auto* state = new InputState;
  return *state;
}

/// Indexed by BridgeMouse::Button.
constexpr Qt::MouseButton Buttons[] = {Qt::LeftButton, Qt::RightButton, Qt::MiddleButton, Qt::BackButton,
                                       Qt::ForwardButton};

std::uint64_t ButtonFlag(int button) { return FlagsOf(Buttons[button]); }

bool IsAtLastClick(const QPoint& position) {
  const int distance = (State().LastClick.Position - position).manhattanLength();
  return distance <= QGuiApplication::styleHints()->mouseDoubleClickDistance();
}

bool IsDoubleClick(const Window& window, int button, const QPoint& position, std::uint64_t time) {
  Click& last = State().LastClick;
  const int interval = QGuiApplication::styleHints()->mouseDoubleClickInterval();
  const bool again = last.Window == window.Handle() && last.Button == button && IsAtLastClick(position) &&
                     time - last.Time <= static_cast<std::uint64_t>(interval);
  last.Window = again ? nullptr : window.Handle();  // a third click counts as a first one
  last.Button = button;
  last.Position = position;
  last.Time = time;
  return again;
}

/// Makes the clicked window the key window, unless its content refuses. Returns whether the window may receive the
/// click.
bool Activate(Window& window) {
  if (KeyWindow() == &window) return true;
  const BridgeHandle self = window.Handle();
  const std::int64_t answer = window.Root().Send(ViewEvent::MouseActivate);
  if (!Find(self)) return false;
  if (answer != NoActivate && answer != NoActivateAndEat) {
    window.Surface().SetZOrder(true);
    SetKeyWindow(&window);
  }
  return answer != NoActivateAndEat && Find(self);
}

Window* MouseTarget(Window& surface, const QPoint& position) {
  if (Window* pressed = PressedWindow()) return pressed;
  View* view = ViewAt(surface, position);
  return view ? view->EventWindow() : &surface;
}

bool DragWindow(std::int64_t action) {
  WindowDrag& drag = State().Dragging;
  Window* window = FindAs<Window>(drag.Window);
  if (!window || action == MouseAction::Up || !State().Buttons) {
    drag.Window = nullptr;
    return false;
  }
  if (action == MouseAction::Move) window->SetFrame(QRect(PointerPosition() - drag.Grip, window->Frame().size()));
  return true;
}

/// `position` is in the surface's pixels. Returns whether the event was consumed.
bool SendMouse(Window& surface, BridgeMouse mouse, const QPoint& position) {
  // Sent last, because the handler may delete the window.
  const auto sendDragEnded = qScopeGuard([dragged = State().Dragging.Window] {
    Window* window = FindAs<Window>(dragged);
    if (window && State().Dragging.Window != dragged) window->Send(WindowEvent::DragEnded);
  });
  if (surface.Blocked() || DragWindow(mouse.Action)) return false;
  const QPoint onScreen = surface.Frame().topLeft() + position;  // activating another window may delete the surface
  Window* window = MouseTarget(surface, position);
  if (window->Blocked()) return false;
  const BridgeHandle target = window->Handle();
  InputState& state = State();
  if (mouse.Action == MouseAction::Down) {
    if (!state.Buttons) state.Pressed = target;
    state.Buttons |= ButtonFlag(mouse.Button);
    HideToolTip();
    if (!Activate(*window)) return false;
  } else if (mouse.Action == MouseAction::Up) {
    if (!(state.Buttons & ButtonFlag(mouse.Button))) return false;  // a dialog or a drag received the press
    state.Buttons &= ~ButtonFlag(mouse.Button);
    if (!state.Buttons) state.Pressed = nullptr;
  } else if (mouse.Action == MouseAction::Move && !state.Buttons) {
    View* view = ViewAt(surface, position);
    FollowCursor(view);
    FollowToolTip(view);
  }
  mouse.Flags |= state.Buttons;
  const QPoint inWindow = onScreen - window->Root().ScreenOrigin();
  mouse.X = inWindow.x();
  mouse.Y = inWindow.y();
  return window->Send(WindowEvent::Mouse, &mouse) != 0;
}

/// Forgets buttons that are no longer held. Their release may have gone elsewhere, for example to a dialog that opened
/// during the press.
void ForgetReleased(Qt::MouseButtons held) {
  State().Buttons &= FlagsOf(held);
  if (!State().Buttons) State().Pressed = nullptr;
}

/// Enters the characters that are being composed, before a click moves the text cursor or closes the window. Returns
/// whether the clicked window still exists.
bool EndComposition(const Window& clicked) {
  const BridgeHandle window = clicked.Handle();
  State().Composed.IsEnding = true;
  QGuiApplication::inputMethod()->commit();
  QGuiApplication::inputMethod()->reset();  // older versions of Fcitx commit only here
  State().Composed.IsEnding = false;
  return Find(window);
}

bool HandleMouse(Window& surface, const QMouseEvent& event) {
  NoteModifiers(event.modifiers());
  State().SimulatedPosition.reset();
  State().UsesFinger = event.deviceType() == QInputDevice::DeviceType::TouchScreen;
  BridgeMouse mouse;
  const bool press = event.type() == QEvent::MouseButtonPress;
  if (press && !EndComposition(surface)) return false;
  mouse.Action = press                                        ? MouseAction::Down
                 : event.type() == QEvent::MouseButtonRelease ? MouseAction::Up
                                                              : MouseAction::Move;
  if (mouse.Action != MouseAction::Move) {
    const auto* button = std::ranges::find(Buttons, event.button());
    if (button == std::end(Buttons)) return false;
    mouse.Button = static_cast<std::int32_t>(button - Buttons);
  }
  mouse.Flags = State().Modifiers;
  ForgetReleased(event.buttons() ^ event.button());
  // While a button is held, the window may follow the mouse and have moved since the event. Only the position on the
  // screen is then still correct.
  const QPoint position =
      State().Buttons ? event.globalPosition().toPoint() - surface.Frame().topLeft() : event.position().toPoint();
  if (press && IsDoubleClick(surface, mouse.Button, position, event.timestamp())) mouse.Flags |= MouseFlag::Double;
  if (!press && !IsAtLastClick(position)) State().LastClick.Window = nullptr;  // it was a drag
  return SendMouse(surface, mouse, position);
}

/// Sends a mouse move to the window that is now under the pointer, although the mouse may not have moved. Menus receive
/// none: they react only when the mouse really moves.
void SendMouseMove(Window& surface, const QPoint& position) {
  if (surface.Native().type() == Qt::ToolTip) return;
  if (!State().SimulatedPosition) ForgetReleased(QGuiApplication::mouseButtons());
  BridgeMouse mouse;
  mouse.Action = MouseAction::Move;
  mouse.Flags = State().Modifiers;
  SendMouse(surface, mouse, position);
}

std::int32_t PhaseOf(Qt::ScrollPhase phase) {
  switch (phase) {
    case Qt::ScrollBegin:
      return EventPhase::Began;
    case Qt::ScrollUpdate:
      return EventPhase::Changed;
    case Qt::ScrollEnd:
      return EventPhase::Ended;
    default:
      return EventPhase::None;
  }
}

/// One notch of the wheel is 120. Touchpads and high-resolution wheels report fractions of a notch, which the program
/// adds up.
void SetWheelDeltas(BridgeMouse& mouse, double x, double y) {
  constexpr double Notch = 120;
  const bool precise = std::fmod(x, Notch) != 0 || std::fmod(y, Notch) != 0;
  mouse.PreciseDeltas = precise ? -1 : 0;
  mouse.DeltaX = precise ? x / Notch * BridgeMouse::PreciseNotch : x;
  mouse.DeltaY = precise ? y / Notch * BridgeMouse::PreciseNotch : y;
}

bool HandleWheel(Window& surface, const QWheelEvent& event) {
  NoteModifiers(event.modifiers());
  BridgeMouse mouse;
  mouse.Action = MouseAction::Wheel;
  mouse.Flags = State().Modifiers;
  mouse.Phase = PhaseOf(event.phase());
  mouse.Momentum = event.phase() == Qt::ScrollMomentum;
  SetWheelDeltas(mouse, event.angleDelta().x(), event.angleDelta().y());
  // While Alt is held, Qt swaps the two directions. On Wayland, only newer versions do. This is undone, because the
  // program decides what Alt does.
  if (mouse.Flags & MouseFlag::Option && (HasX11() || mouse.DeltaY == 0)) std::swap(mouse.DeltaX, mouse.DeltaY);
  return SendMouse(surface, mouse, event.position().toPoint());
}

bool SendKey(Window& surface, int kind, BridgeKey key) {
  Window* target = KeyWindow() && !KeyWindow()->Blocked() ? KeyWindow() : &surface;
  if (target->Blocked()) return false;
  const BridgeHandle window = target->Surface().Handle();
  if (target->Send(kind, &key) != 0) return true;
  // Keys that embedded content does not use go to the window around it. Keys that a menu does not use do not go to the
  // window behind the menu.
  Window* around = FindAs<Window>(window);
  return around && around != target && !around->Blocked() && around->Send(kind, &key) != 0;
}

/// Returns whether keys that arrive at this native window are for its own content.
bool ReceivesKeys(Window& surface) {
  return !surface.Blocked() && (!KeyWindow() || &KeyWindow()->Surface() == &surface);
}

/// Sends a key that the program has not used to a plug-in's editor. Most plug-ins receive keys only from the window
/// system, and the window system sends them only while the mouse is over the editor.
bool SendToEditor(BridgeHandle surface, const QKeyEvent& event) {
  Window* window = FindAs<Window>(surface);
  return window && ReceivesKeys(*window) && Editor::SendKey(*window, event);
}

bool HandleKey(Window& surface, const QKeyEvent& event) {
  const bool down = event.type() == QEvent::KeyPress;
  const int macKey = MacKeyOf(event);
  State().HasInput = true;
  if (down) {
    State().KeysDown.insert(macKey);
  } else if (!event.isAutoRepeat() && State().KeysDown.erase(macKey) == 0 && macKey != MacKey::None) {
    return false;  // A dialog received the press. Keys without a code are not checked, because they share None.
  }
  // The event of a modifier key contains the modifiers that were held before it, so the current ones are queried.
  NoteModifiers(QGuiApplication::queryKeyboardModifiers());
  const BridgeHandle window = surface.Handle();
  if (IsModifierKey(macKey) || IsComposingKey(event)) return SendToEditor(window, event);
  // Escape closes the menu of a plug-in, and not the window behind it.
  if (event.key() == Qt::Key_Escape && Editor::ShowsMenu(surface)) return SendToEditor(window, event);
  if (!down && event.isAutoRepeat()) return false;
  State().Modifiers = FlagsOf(event.modifiers());
  return SendKey(surface, down ? WindowEvent::KeyDown : WindowEvent::KeyUp, ToBridgeKey(event)) ||
         SendToEditor(window, event);
}

/// Sends characters that an input method has composed from several keys.
bool HandleComposed(Window& surface, const QInputMethodEvent& event) {
  const QString text = event.commitString();
  Composition& composition = State().Composed;
  if (composition.IsEnding) {
    composition.EndedWith = text;
  } else if (!event.preeditString().isEmpty()) {
    composition.EndedWith.clear();
  } else if (!text.isEmpty() && text == std::exchange(composition.EndedWith, {})) {
    return true;  // with Qt 6.4, ibus enters the text a second time
  }
  for (const char32_t character : text.toStdU32String()) {
    BridgeKey key;
    key.KeyCode = MacKey::None;
    key.Character = character;
    key.TypedCharacter = character;
    SendKey(surface, WindowEvent::KeyDown, key);
    SendKey(surface, WindowEvent::KeyUp, key);
  }
  return true;
}

/// Fingers that zoom also rotate a little, and vice versa. Only the movement that exceeds its threshold first is
/// reported.
bool HandleGesture(Window& surface, const QNativeGestureEvent& event) {
  constexpr double SpreadThreshold = 0.05, TurnThreshold = 10;
  Pinch& pinch = State().Fingers;
  BridgeGesture gesture;
  gesture.Phase = EventPhase::Changed;
  bool isDeliberate = false;
  switch (event.gestureType()) {
    case Qt::BeginNativeGesture:
      pinch = {};
      return true;
    case Qt::EndNativeGesture:
      gesture.Phase = EventPhase::Ended;
      gesture.Kind = pinch.Kind;
      break;
    case Qt::ZoomNativeGesture:
      gesture.Kind = BridgeGesture::Zoom;
      gesture.Magnification = event.value();
      pinch.Scale += event.value();
      isDeliberate = std::abs(pinch.Scale - 1) >= SpreadThreshold;
      break;
    case Qt::RotateNativeGesture:
      gesture.Kind = BridgeGesture::Rotation;
      gesture.Value = -event.value();
      pinch.Angle += event.value();
      isDeliberate = std::abs(pinch.Angle) >= TurnThreshold;
      break;
    default:
      return false;
  }
  if (!pinch.Kind && isDeliberate) {
    pinch.Kind = gesture.Kind;
    gesture.Phase = EventPhase::Began;
  }
  if (!pinch.Kind || gesture.Kind != pinch.Kind) return true;
  if (gesture.Kind == BridgeGesture::Zoom) gesture.Value = pinch.Scale * BridgeGesture::FullScale;
  if (gesture.Phase == EventPhase::Ended) pinch.Kind = 0;
  gesture.Flags = State().Modifiers;
  if (surface.Blocked()) return false;
  return MouseTarget(surface, event.position().toPoint())->Send(WindowEvent::Gesture, &gesture) != 0;
}

std::uint64_t EventFlags() {
  const InputState& state = State();
  const auto held = [&](int key) { return state.KeysDown.contains(key); };
  struct Modifier {
    std::uint64_t Flag, Class, Left, Right;
    int RightKey;
  };
  constexpr Modifier modifiers[] = {
      {MouseFlag::Shift, EventFlag::Shift, EventFlag::LeftShift, EventFlag::RightShift, MacKey::RightShift},
      {MouseFlag::Command, EventFlag::Command, EventFlag::LeftCommand, EventFlag::RightCommand, MacKey::RightCommand},
      {MouseFlag::Option, EventFlag::Option, EventFlag::LeftOption, EventFlag::RightOption, MacKey::RightOption},
      {MouseFlag::Control, EventFlag::Control, 0, 0, MacKey::RightControl},
  };
  std::uint64_t flags = 0;
  for (const Modifier& modifier : modifiers) {
    if (state.Modifiers & modifier.Flag) {
      flags |= modifier.Class | (held(modifier.RightKey) ? modifier.Right : modifier.Left);
    }
  }
  return flags;
}

}  // namespace

bool HandleInput(Window& surface, QEvent& event) {
  switch (event.type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseMove:
      HandleMouse(surface, static_cast<QMouseEvent&>(event));
      return true;
    case QEvent::MouseButtonDblClick:
      return true;  // comes in addition to the press
    case QEvent::Enter:
      SendMouseMove(surface, static_cast<QEnterEvent&>(event).position().toPoint());
      return true;
    case QEvent::Leave:
      FollowToolTip(nullptr);
      return false;
    case QEvent::Wheel:
      HandleWheel(surface, static_cast<QWheelEvent&>(event));
      return true;
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
      event.setAccepted(HandleKey(surface, static_cast<QKeyEvent&>(event)));
      return true;
    case QEvent::InputMethod:
      return HandleComposed(surface, static_cast<QInputMethodEvent&>(event));
    case QEvent::NativeGesture:
      return HandleGesture(surface, static_cast<QNativeGestureEvent&>(event));
    default:
      return false;
  }
}

void NoteModifiers(Qt::KeyboardModifiers modifiers) {
  State().Modifiers = FlagsOf(modifiers);
  State().HasInput = true;
}

bool ComposesCharacters(Window& surface) { return !ReceivesKeys(surface) || !Editor::ListensToKeys(surface); }

Window* PressedWindow() { return FindAs<Window>(State().Pressed); }

bool UsesFinger() { return State().UsesFinger; }

void UpdateMouseTarget() {
  const QPoint position = PointerPosition();
  for (Window* window : Window::All()) {
    if (!window->Embedded() && window->Visible() && window->Frame().contains(position)) {
      return SendMouseMove(*window, position - window->Frame().topLeft());
    }
  }
}

void ForgetButtons() {
  State().Buttons = 0;
  State().Pressed = nullptr;
}

void ForgetKeys() { State().KeysDown.clear(); }

View* ViewAt(Window& surface, const QPoint& position) {
  if (!QRect(QPoint(), surface.Frame().size()).contains(position)) return nullptr;
  View* view = &surface.Root();
  for (QPoint inside = position;;) {
    const auto& children = view->Children();
    const auto hit = std::find_if(children.rbegin(), children.rend(), [&](const View* child) {
      return child->Shown() && (!child->RootOf() || child->RootOf()->Shown()) && child->Frame().contains(inside);
    });
    if (hit == children.rend()) return view;
    view = *hit;
    inside -= view->Frame().topLeft();
  }
}

QPoint PointerPosition() {
  const auto& simulated = State().SimulatedPosition;
  return simulated ? *simulated : QCursor::pos();
}

}  // namespace meshlo::cocoa

namespace meshlo {

using namespace cocoa;

std::int32_t QNCurrentEventFlags(std::uint64_t* flags) {
  *flags = EventFlags();
  return State().HasInput;
}

std::int32_t QNKeyIsDown(std::int64_t keyCode) {
  const int evdev = EvdevFromMacKey(static_cast<int>(keyCode));
  return State().KeysDown.contains(static_cast<int>(keyCode)) || (HasX11() && evdev >= 0 && X11KeyIsDown(evdev));
}

void QNScreenGetCursorPos(BridgePoint* point) {
  const QPoint position = PointerPosition();
  *point = {double(position.x()), double(position.y())};
}

void QNScreenSetCursorPos(double x, double y) {
  const QPoint position(static_cast<int>(x), static_cast<int>(y));
  if (State().SimulatedPosition) State().SimulatedPosition = position;
  QCursor::setPos(position);
}

void QNWindowDrag(BridgeHandle window) {
  Window* found = FindAs<Window>(window);
  if (found && !found->Embedded() && State().Buttons) {
    State().Dragging = {window, PointerPosition() - found->Frame().topLeft()};
    found->Send(WindowEvent::DragBegan);
  }
}

std::int64_t QNSendInput(BridgeHandle window, const BridgeInput* input) {
  Window* found = FindAs<Window>(window);
  if (!found || !found->Visible()) return 0;
  InputState& state = State();
  state.HasInput = true;
  state.Modifiers = input->Flags & ~MouseFlag::Buttons;
  Window& surface = found->Surface();
  if (input->Kind == BridgeInput::KeyDown || input->Kind == BridgeInput::KeyUp) {
    const bool down = input->Kind == BridgeInput::KeyDown;
    const int macKey = static_cast<int>(input->KeyCode);
    down ? void(state.KeysDown.insert(macKey)) : void(state.KeysDown.erase(macKey));
    BridgeKey key;
    key.KeyCode = input->KeyCode;
    key.Character = input->Character;
    key.Modifiers = static_cast<std::uint16_t>(state.Modifiers);
    if (!(state.Modifiers & (MouseFlag::Command | MouseFlag::Option))) key.TypedCharacter = input->Character;
    return SendKey(surface, down ? WindowEvent::KeyDown : WindowEvent::KeyUp, key);
  }
  BridgeMouse mouse;
  mouse.Action = input->Kind;
  mouse.Button = input->Button;
  mouse.Flags = state.Modifiers | (input->Clicks == 2 ? MouseFlag::Double : 0);
  SetWheelDeltas(mouse, input->DeltaX, input->DeltaY);
  const QPoint position = found->Root().Origin() + QPoint(static_cast<int>(input->X), static_cast<int>(input->Y));
  state.SimulatedPosition = surface.Frame().topLeft() + position;
  return SendMouse(surface, mouse, position);
}

}  // namespace meshlo
