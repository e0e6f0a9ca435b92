#include <algorithm>

#include "runtime/Scope.h"
#include "window/Application.h"
#include "window/DragEngine.h"
#include "window/Form.h"
#include "window/KeyCodes.h"
#include "window/Menu.h"
#include "window/Screen.h"
#include "window/WindowApi.h"

// Passes key events to the control that handles them, and moves the focus.

namespace meshlo {

TKeyInfo LastKey;

namespace {

constexpr std::int32_t RepeatBit = 0x40000000;

/// The control that receives a WM_KEYDOWN after its KeyDown was called for the same key. The message is for classes
/// that handle it themselves.
const TWinControl* KeyDownCalled = nullptr;

std::int64_t DialogKeyMask(int key) {
  switch (key) {
    case VK_TAB:
      return DLGC_WANTTAB;
    case VK_LEFT:
    case VK_UP:
    case VK_RIGHT:
    case VK_DOWN:
      return DLGC_WANTARROWS;
    case VK_RETURN:
    case VK_EXECUTE:
    case VK_ESCAPE:
    case VK_CANCEL:
      return DLGC_WANTALLKEYS;
    default:
      return 0;
  }
}

bool FunctionKeyHeld() {
  std::uint64_t flags = 0;
  return Cocoa.QNCurrentEventFlags(&flags) && (flags & EventFlag::Function);
}

}  // namespace

void TWinControl::HandleKeyEvent(TEventData& event) {
  const auto& key = event.As<BridgeKey>();
  int code = MacKeyCodeToVK(key.KeyCode, key.Character);
  if (code == VK_RETURN && FunctionKeyHeld()) code = VK_INSERT;
  const TShiftState shift = KeysToShiftState(key.Modifiers);
  const std::int32_t data =
      MacKeyCodeToScanCode(key.KeyCode) << 16 | ShiftStateToKeyData(shift) | (key.Repeated ? RepeatBit : 0);
  LastKey = {key.KeyCode, static_cast<std::uint8_t>(key.Character), data};

  const bool down = event.Kind == WindowEvent::KeyDown;
  TWMKey message{down ? WM_KEYDOWN : WM_KEYUP, 0, static_cast<std::uint64_t>(code), data, 0};
  bool consumed = false;
  if (down) {
    if (code == VK_F1) {
      if (Application) Application->InvokeActiveControlHelp();
      event.Result = 1;
      return;
    }
    if (code == VK_ESCAPE && IsDragging() && !(shift & (ssShift | ssAlt | ssCtrl))) {
      CancelDrag();
      event.Result = 1;
      return;
    }
    const bool bypass = (ControlStyle & csAltKeysToControl) && (shift & ssAlt);
    if (!bypass) {
      consumed = IsMenuKey(message) || (Application && (Application->HookMessage(Handle(), message) ||
                                                        Application->DispatchKeyMessage(Handle(), message)));
    }
    if (!consumed) consumed = DoKeyDown(message);
  } else {
    consumed = (Application && Application->HookMessage(Handle(), message)) || DoKeyUp(message);
  }
  if (consumed) event.Result = 1;
}

bool TWinControl::IsMenuKey(TWMKey& message) {
  for (TWinControl* control = this; control; control = control->Parent()) {
    if (TPopupMenu* menu = control->GetPopupMenu(); menu && menu->HandleShortCut(message)) return true;
  }
  if (TCustomForm* form = GetParentForm(this); form && form->HandleShortCut(message)) return true;
  if (!Application) return false;
  TMessage application{CM_APPKEYDOWN, 0, message.WParam, message.LParam, 0};
  Application->Dispatch(application);
  return application.Result != 0;
}

bool TWinControl::DoKeyDown(TWMKey& message) {
  std::uint16_t key = LowWord(message.WParam);
  const TShiftState shift = KeyDataToShiftState(message.LParam);
  // Handlers receive a single UTF-16 code unit, which is `larger` for characters that need two.
  const char32_t typed = GlobalState().KeyCode;
  constexpr char16_t larger = 0xFFFD;
  auto character = typed > 0xFFFF ? larger : static_cast<char16_t>(typed);
  const TControlWatch self(this);
  // Returns whether the key was consumed, or a handler has freed one of the controls.
  const auto offer = [&](TWinControl* control) {
    const TControlWatch receiver(control);
    const auto ends = [&](int remaining) { return remaining == 0 || !receiver || !self; };
    control->KeyDown(key, shift);
    if (!receiver || character == 0) return ends(key);
    control->KeyPress(character);
    return ends(character) || key == 0;
  };
  TCustomForm* form = GetParentForm(this);
  if (form && form != this && form->KeyPreview && offer(form)) return true;
  if (IsForm) {
    form = static_cast<TCustomForm*>(this);
    if (offer(this)) return true;
  }
  TWinControl* active = form ? form->ActiveControl() : nullptr;
  if (active && offer(active)) return true;
  if (form && this != form && this != active && offer(this)) return true;

  TWinControl* target = active ? active : this;
  const TControlWatch receiver(target);
  const std::uint64_t code = character == larger ? typed : character;
  if ((!active || code != 0) && target->HandleAllocated() && target->Perform(WM_CHAR, code, message.LParam))
    return true;
  if (!receiver) return true;
  if (!active || !active->HandleAllocated()) return false;
  const During called(KeyDownCalled, active);
  return active->Perform(WM_KEYDOWN, message.WParam, message.LParam) != 0;
}

void TWinControl::WMKeyDown(TMessage& message) {
  if (KeyDownCalled == this) return;
  std::uint16_t key = LowWord(message.WParam);
  KeyDown(key, 0);
}

bool TWinControl::DoKeyUp(TWMKey& message) {
  TCustomForm* form = GetParentForm(this);
  if (form && form != this && form->KeyPreview && form->DoKeyUp(message)) return true;
  std::uint16_t key = LowWord(message.WParam);
  KeyUp(key, KeyDataToShiftState(message.LParam));
  return key == 0;
}

void TWinControl::CNKeyDown(TMessage& message) {
  message.Result = 1;
  if (IsMenuKey(message)) return;
  const int key = LowWord(message.WParam);
  if (Perform(CM_DESCENDANTKEY, static_cast<std::uint64_t>(key), reinterpret_cast<std::int64_t>(this))) return;
  const std::int64_t mask = DialogKeyMask(key);
  if (mask && !Perform(CM_WANTSPECIALKEY, static_cast<std::uint64_t>(key)) && !(Perform(WM_GETDLGCODE) & mask)) {
    TCustomForm* form = GetParentForm(this);
    if (form && form->Perform(CM_DIALOGNAVKEY, static_cast<std::uint64_t>(key), message.LParam)) return;
  }
  message.Result = 0;
}

void TWinControl::CNKeyUp(TMessage& message) {
  const int key = LowWord(message.WParam);
  if (DialogKeyMask(key)) message.Result = Perform(CM_WANTSPECIALKEY, static_cast<std::uint64_t>(key));
}

bool TWinControl::CanFocus() {
  TCustomForm* form = GetParentForm(this);
  if (!form) return false;
  for (TWinControl* control = this; control && control != form; control = control->Parent()) {
    if (!control->Visible() || !control->Enabled()) return false;
  }
  return !form->Parent() || form->CanFocus();
}

bool TWinControl::Focused() {
  TCustomForm* form = GetParentForm(this);
  return form && form->ActiveControl() == this && form->HasKeyboardFocus();
}

void TWinControl::SetFocus() {
  if (TCustomForm* form = GetParentForm(this)) form->FocusControl(this);
}

void TWinControl::RemoveFocus(bool removing) {
  if (TCustomForm* form = GetParentForm(this)) form->DefocusControl(this, removing);
}

void TWinControl::GetTabOrderList(std::vector<TWinControl*>& list) {
  for (TWinControl* child : tabList_) {
    list.push_back(child);
    child->GetTabOrderList(list);
  }
  // The tab order of the main form includes the forms inside other controls.
  if (!Screen || !Application || Application->MainForm() != this) return;
  for (TCustomForm* form : Screen->CustomForms()) {
    if (form != this && form->Parent()) list.push_back(form);
  }
}

TWinControl* TWinControl::FindNextControl(TWinControl* current, bool goForward, bool checkTabStop, bool checkParent) {
  std::vector<TWinControl*> list;
  GetTabOrderList(list);
  if (list.empty()) return nullptr;
  const std::size_t count = list.size();
  const auto found = std::ranges::find(list, current);
  const std::size_t start = found != list.end() ? static_cast<std::size_t>(found - list.begin())
                            : goForward         ? count - 1
                                                : 0;
  std::size_t i = start;
  do {
    i = goForward ? (i + 1) % count : (i + count - 1) % count;
    TWinControl* control = list[i];
    if (control->CanFocus() && (!checkTabStop || control->TabStop()) && (!checkParent || control->Parent() == this))
      return control;
  } while (i != start);
  return nullptr;
}

void TWinControl::SelectNext(TWinControl* current, bool goForward, bool checkTabStop) {
  if (TWinControl* next = FindNextControl(current, goForward, checkTabStop, !checkTabStop)) next->SetFocus();
}

void TWinControl::SelectFirst() {
  TCustomForm* form = GetParentForm(this);
  if (!form) return;
  TWinControl* first = FindNextControl(nullptr, true, true, false);
  if (!first) first = FindNextControl(nullptr, true, false, false);
  if (first) form->SetActiveControl(first);
}

int TWinControl::TabOrder() const {
  if (!Parent()) return -1;
  const auto& siblings = Parent()->tabList_;
  return static_cast<int>(std::ranges::find(siblings, this) - siblings.begin());
}

void TWinControl::SetTabOrder(int value) {
  // Controls from a form definition keep the order in which they were created.
  if ((ControlState & csReadingState) || !Parent()) return;
  auto& siblings = Parent()->tabList_;
  std::erase(siblings, this);
  siblings.insert(siblings.begin() + std::clamp(value, 0, static_cast<int>(siblings.size())), this);
}

}  // namespace meshlo
