#include <algorithm>

#include "platform/Clock.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "window/MouseOwner.h"
#include "window/WindowApi.h"

// Mouse and keyboard input of an open menu.

namespace meshlo {
namespace {

constexpr std::int64_t AltHeld = 1 << 29;  // a bit in LParam of a key message
constexpr double TypingPause = 1000;       // milliseconds after which typing begins a new name

int KeyToMenuChar(int key) {
  if (key >= VK_NUMPAD0 && key <= VK_NUMPAD9) return key - VK_NUMPAD0 + '0';
  return (key >= '0' && key <= '9') || (key >= 'A' && key <= 'Z') ? key : 0;
}

/// Returns whether the key is a space or punctuation, which may be typed or left out.
bool IsSpaceOrPunctuation(int key) {
  constexpr int otherKey = 255;
  const bool isOnNumberPad = key > VK_NUMPAD9 && key < VK_F1;
  return key == VK_SPACE || key == otherKey || isOnNumberPad;
}

/// Returns the part of the caption that has to be typed: letters and digits in upper case. `first` is the first typed
/// character. Unless it is a digit, the number in captions such as "12. Cutoff" is left out.
String NameToType(const TMenuInfo& info, char16_t first) {
  String name = info.Selectable() ? UpperCase(info.Item()->Caption()) : String();
  if (const std::size_t dot = name.find(u". "); first > u'9' && dot == name.find_first_not_of(u"0123456789")) {
    name.erase(0, dot);
  }
  std::erase_if(name, [](char16_t c) { return KeyToMenuChar(c) != c; });
  return name;
}

/// Returns the item with this name, otherwise the first one whose name begins with it, otherwise -1.
int FindTyped(const TQuickPopupMenuWindow& window, const String& typed) {
  const auto& infos = window.Infos();
  const auto name = [&](const TMenuInfo& info) { return NameToType(info, typed.front()); };
  auto found = std::ranges::find(infos, typed, name);
  if (found == infos.end()) {
    found = std::ranges::find_if(infos, [&](const TMenuInfo& info) { return name(info).starts_with(typed); });
  }
  return found == infos.end() ? -1 : static_cast<int>(found - infos.begin());
}

/// Returns the next item with this hotkey, otherwise the next one without a hotkey whose name begins with the letter,
/// otherwise -1. The second value tells whether to open or choose the item immediately: if no other item matches, and
/// the item was found by its hotkey or has a sub-menu.
std::pair<int, bool> FindLetter(const TQuickPopupMenuWindow& window, char16_t letter) {
  const int selected = window.SelectedIndex(), count = static_cast<int>(window.Infos().size());
  const auto hotkey = [](const TMenuInfo& info) {
    return info.Flags & qmfNormalCaption ? char16_t{0} : ToUpper(GetHotkey(info.Item()->Caption()));
  };
  for (const bool byHotkey : {true, false}) {
    int found = -1, matches = 0;
    for (int step = 1; step <= count; ++step) {
      const int index = (selected + step + count) % count;
      const TMenuInfo& info = window.Entry(index);
      if (!info.Selectable()) continue;
      if (byHotkey ? hotkey(info) != letter : hotkey(info) || !NameToType(info, letter).starts_with(letter)) continue;
      if (matches++ == 0) found = index;
    }
    if (found >= 0) return {found, matches == 1 && (byHotkey || window.Entry(found).OpensMenu())};
  }
  return {-1, false};
}

/// Returns whether a press in a menu is the second one of a double-click. The first one has opened the menu.
bool EndsDoubleClick(TPoint point) {
  constexpr std::uint32_t longest = 500;  // milliseconds
  constexpr int farthest = 10;
  const MouseOwner::TPress first = MouseOwner::LastPress();
  const int distance = std::abs(point.X - first.Position.X) + std::abs(point.Y - first.Position.Y);
  return GetTickCount() - first.Time <= longest && distance <= MenuDispMetrics->ScaleFloor(farthest);
}

}  // namespace

void TQuickPopupMenu::MenuMouseMove(TPoint point) {
  // A window that opens under the resting pointer also gets a move, which must not select anything.
  if (windows_.empty() || lastPoint_ == point) return;
  lastPoint_ = point;
  if (DragOut(point)) return;
  TQuickPopupMenuWindow* window = WindowAt(point);
  if (!window) {
    TControl* owner = GetQuickMenuOwner();
    if (!owner) return;
    const TPoint at = owner->ScreenToClient(point);
    if (owner->GetClientRect().Contains(at)) owner->Perform(WM_MOUSEMOVE, 0, PointToLParam(at));
    return;
  }
  const TControlWatch kept(window);
  SetHotWindow(window);
  if (!window->Menu()) return;
  if (window->PassToScrollBar(WM_MOUSEMOVE, point)) return;
  const int index = window->IndexAt(point);
  if (index < 0 || index == window->SelectedIndex()) return;
  window->SelectIndex(index);
  if (window->Menu()) StartSubMenuTimer(window, index);
}

void TQuickPopupMenu::MenuMouseDown(TMouseButton button, TPoint point) {
  TQuickPopupMenuWindow* window = WindowAt(point);
  // A press that another window has received was made before the menu appeared.
  const TCustomForm* const receiver = GlobalState().KeyForm;
  if (!window || (receiver && receiver != window)) return CloseWindow(nullptr);
  ignoreMouseUp_ = EndsDoubleClick(point);
  if (window->PassToScrollBar(WM_LBUTTONDOWN, point)) return;
  const TControlWatch kept(window);
  window->HoldStill();
  if (button != mbLeft || !window->Menu()) return;
  const int index = window->IndexAt(point);
  if (index < 0) return;
  if (window->Entry(index).Flags & qmfDraggable) dragStart_ = point;
}

void TQuickPopupMenu::MenuMouseUp(TMouseButton button, TPoint point) {
  dragStart_.reset();
  if (std::exchange(ignoreMouseUp_, false)) return;
  TQuickPopupMenuWindow* window = WindowAt(point);
  if (!window) return;
  const int index = window->IndexAt(point);
  if (index < 0 || !window->Entry(index).Selectable()) return;
  const TControlWatch kept(window);
  window->SelectIndex(index);
  const bool plain = button == mbLeft || button == mbMiddle;
  if (window->Menu()) ItemAction(window, index, plain ? TMenuClick::Normal : TMenuClick::KeepOpen);
}

void TQuickPopupMenu::MenuDoubleClick() {
  TQuickPopupMenuWindow* window = lastPoint_ ? WindowAt(*lastPoint_) : nullptr;
  const int index = window ? window->IndexAt(*lastPoint_) : -1;
  if (index >= 0) ItemAction(window, index, TMenuClick::Double);
}

void TQuickPopupMenu::MenuMouseWheel(TShiftState shift, int delta) {
  if (!(options_ & poScrollOnMouseWheel) || windows_.empty()) return;
  TQuickPopupMenuWindow* window = windows_.back();
  const TControlWatch kept(window);
  if (window->ScrollByWheel(shift, delta) || std::abs(delta) < WheelNotch) return;
  StepSelection(window, window->SelectedIndex(), delta < 0 ? 1 : -1);
  if (!window->Menu() || window->SelectedIndex() < 0) return;
  // Move the pointer to the selected item. Otherwise the next small movement would select the previous one again.
  const TRect rect = window->ItemRectOnScreen(window->SelectedIndex());
  const int x = GetCursorPos().X;
  const bool inside = x >= rect.Left + 4 && x < rect.Right - 5;
  SetCursorPos(inside ? x : rect.Left + rect.Width() * 3 / 4, (rect.Top + rect.Bottom) / 2);
}

bool TQuickPopupMenu::HandleKey(TWMKey& message) {
  const int key = LowWord(message.WParam);
  std::uint32_t number = message.Msg;
  if (number == WM_KEYDOWN && (key == VK_SHIFT || key == VK_CONTROL)) return false;
  if (number == WM_SYSKEYDOWN) {
    if (key == VK_MENU) return false;
    if (message.LParam & AltHeld) number = WM_KEYDOWN;
  }
  StopSubMenuTimer();
  if (windows_.empty()) return false;
  if (number == WM_SYSKEYUP && key == VK_MENU) {
    CloseWindow(nullptr);
    return true;
  }
  if (number != WM_KEYDOWN) return false;

  constexpr int F3 = 114, page = 8;
  TQuickPopupMenuWindow* top = windows_.back();
  const int selected = top->SelectedIndex();
  const String name = std::exchange(typed_, {});  // any other key ends the name
  switch (key) {
    case VK_RETURN:
      if (selected < 0 || (top->Entry(selected).Flags & qmfNoClick)) return true;
      OpenByKey(top, selected);
      return true;
    case VK_ESCAPE:
    case F3:
      CloseWindow(top);
      return true;
    case VK_UP:
      StepSelection(top, selected, -1);
      return true;
    case VK_DOWN:
      StepSelection(top, selected, 1);
      return true;
    case VK_PRIOR:
      StepSelection(top, selected, -1, page);
      return true;
    case VK_NEXT:
      StepSelection(top, selected, 1, page);
      return true;
    case VK_HOME:
      StepSelection(top, -1, 1);
      return true;
    case VK_END:
      StepSelection(top, 0, -1);
      return true;
    case VK_LEFT:
      MoveLeft(top, message);
      return true;
    case VK_RIGHT:
      MoveRight(top, message);
      return true;
    default:
      return TypeAhead(name, key);
  }
}

/// Works like a click, but also selects the first item of a sub-menu that opens without a selection.
void TQuickPopupMenu::OpenByKey(TQuickPopupMenuWindow* window, int index) {
  const TWatch alive(this);
  const std::size_t levels = windows_.size();
  ItemAction(window, index);
  if (alive && windows_.size() > levels && windows_.back()->SelectedIndex() < 0) {
    StepSelection(windows_.back(), -1, 1);
  }
}

void TQuickPopupMenu::StepSelection(TQuickPopupMenuWindow* window, int from, int direction, int count) {
  const int entries = static_cast<int>(window->Infos().size());
  if (std::ranges::none_of(window->Infos(), &TMenuInfo::Selectable)) return;
  if (from < 0 && direction < 0) from = 0;  // without a selection, go up to the last item
  for (; count > 0; --count) {
    do from = (from + direction + entries) % entries;
    while (!window->Entry(from).Selectable());
  }
  window->SelectIndex(from);
}

/// Returns the item at the same height in the neighboring column, or -1.
int TQuickPopupMenu::NextColumnIndex(const TQuickPopupMenuWindow* window, int direction) const {
  if (window->SelectedIndex() < 0) return -1;
  const auto& infos = window->Infos();
  const TMenuInfo& from = window->Entry(window->SelectedIndex());
  const int column = (from.Column + direction + window->ColumnCount()) % window->ColumnCount();
  const int middle = (from.Bounds.Top + from.Bounds.Bottom) / 2;
  int found = -1;
  for (std::size_t i = 0; i < infos.size(); ++i) {
    if (infos[i].Column != column || !infos[i].Selectable()) continue;
    found = static_cast<int>(i);
    if (infos[i].Bounds.Bottom >= middle) break;
  }
  return found;
}

void TQuickPopupMenu::MoveLeft(TQuickPopupMenuWindow* window, const TWMKey& message) {
  const int selected = window->SelectedIndex();
  const bool subMenu = window->Level() > 0;
  const bool atEdge = selected < 0 || window->Entry(selected).Column == 0;
  if (subMenu && atEdge) return CloseWindow(window);
  MoveToColumn(window, -1, atEdge, message);
}

void TQuickPopupMenu::MoveRight(TQuickPopupMenuWindow* window, const TWMKey& message) {
  const int selected = window->SelectedIndex();
  if (selected >= 0) {
    const TMenuInfo& info = window->Entry(selected);
    if (info.OpensMenu()) return OpenByKey(window, selected);
  }
  const bool atEdge = selected < 0 || window->Entry(selected).Column == window->ColumnCount() - 1;
  MoveToColumn(window, 1, atEdge, message);
}

/// Selects an item in the neighboring column. At the edge of a menu that belongs to a menu bar, the bar opens its next
/// menu instead.
void TQuickPopupMenu::MoveToColumn(TQuickPopupMenuWindow* window, int direction, bool atEdge, const TWMKey& message) {
  TControl* owner = GetQuickMenuOwner();
  if (atEdge && owner) {
    owner->Perform(WM_KEYDOWN, message.WParam, message.LParam);
    return;
  }
  if (const int index = NextColumnIndex(window, direction); index >= 0) window->SelectIndex(index);
}

/// `name` is what has been typed before this key.
bool TQuickPopupMenu::TypeAhead(const String& name, int key) {
  const auto letter = static_cast<char16_t>(KeyToMenuChar(key));
  if (!letter && (name.empty() || !IsSpaceOrPunctuation(key))) return false;
  typingPause_ = 0;
  RegisterAnimation(CountTypingPause, this);
  typed_ = letter ? name + letter : name;
  if (!letter) return true;
  const std::size_t top = windows_.size() - 1;
  const bool isLetter = typed_.find_first_not_of(letter) == String::npos;
  if (isLetter) typedLevel_ = top;
  // Search the parent menus, too: the first letter or the resting mouse may have opened a sub-menu that does not
  // contain the name. A single letter, even if repeated, stays in a sub-menu that has a selection.
  const bool stays = isLetter && windows_.back()->SelectedIndex() >= 0;
  for (std::size_t level = top + 1; level-- > (stays ? top : 0);) {
    TQuickPopupMenuWindow* const window = windows_[level];
    const auto [index, opens] = isLetter ? FindLetter(*window, letter) : std::pair(FindTyped(*window, typed_), false);
    if (index < 0) continue;
    typedLevel_ = level;
    const TControlWatch kept(window);
    CloseWindowsAbove(window);
    if (window->Menu()) window->SelectIndex(index);
    if (window->Menu() && opens) OpenByKey(window, index);
    return true;
  }
  if (isLetter) return false;
  if (typedLevel_ < top && TypeAhead({}, key)) return true;
  windows_.back()->SelectIndex(-1);  // otherwise Return would choose an item that does not match
  return true;
}

/// Ends the name after a pause. Animation time almost stops while the program is busy, so that keys which had to wait
/// still continue the name.
void TQuickPopupMenu::CountTypingPause(void* self) {
  auto* const menu = static_cast<TQuickPopupMenu*>(self);
  menu->typingPause_ += GetAnimationFrameTime();
  if (menu->typingPause_ < TypingPause) return;
  menu->typed_.clear();
  RemoveAnimationsOf(menu);
}

bool TQuickPopupMenu::HandleNavigation(int code, int amount) {
  int key = 0;
  switch (code) {
    case 0:
    case 1:
    case 3:
    case 7:
      key = amount > 0 ? VK_DOWN : amount < 0 ? VK_UP : 0;
      break;
    case 10:
      key = VK_RETURN;
      break;
    case 11:
      key = VK_ESCAPE;
      break;
    case 13:
    case 40:
      key = VK_UP;
      break;
    case 14:
    case 41:
      key = VK_DOWN;
      break;
    case 42:
      key = VK_LEFT;
      break;
    case 43:
      key = VK_RIGHT;
      break;
    default:
      return false;
  }
  const bool isWheel = code < 10;  // a wheel turns both ways, a button only counts when pressed
  if (key == 0 || (!isWheel && amount <= 0)) return true;
  TWMKey message{WM_KEYDOWN, 0, static_cast<std::uint64_t>(key), 0, 0};
  HandleKey(message);
  return true;
}

}  // namespace meshlo
