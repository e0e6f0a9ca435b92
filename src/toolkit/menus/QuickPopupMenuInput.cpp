#include <algorithm>

#include "platform/Clock.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "window/WindowApi.h"

// What mouse and keys do in an open menu.

namespace meshlo {
namespace {

constexpr std::int64_t AltHeld = 1 << 29;  // in the data of a key message
constexpr double TypingPause = 1;          // seconds that end a name

int KeyToMenuChar(int key) {
  if (key >= VK_NUMPAD0 && key <= VK_NUMPAD9) return key - VK_NUMPAD0 + '0';
  return (key >= '0' && key <= '9') || (key >= 'A' && key <= 'Z') ? key : 0;
}

/// Blanks and signs in a name may be typed or left out.
bool IsSign(int key) {
  constexpr int noLetter = 255;
  return key == VK_SPACE || key == noLetter;
}

/// What has to be typed of an entry's caption.
String NameToType(const TMenuInfo& info) {
  String name = info.Selectable() ? UpperCase(info.Item()->Caption()) : String();
  std::erase_if(name, [](char16_t c) { return KeyToMenuChar(c) != c; });
  return name;
}

/// The entry of this name, else the first whose name begins so; -1 for none.
int FindTyped(const TQuickPopupMenuWindow& window, const String& typed) {
  const auto& infos = window.Infos();
  auto found = std::ranges::find(infos, typed, NameToType);
  if (found == infos.end()) {
    found = std::ranges::find_if(
        infos, [&](const String& name) { return name.starts_with(typed); }, NameToType);
  }
  return found == infos.end() ? -1 : static_cast<int>(found - infos.begin());
}

/// The next entry with this letter, -1 for none. One that is alone with its mark is chosen at once, and one that is
/// alone opens its sub-menu.
std::pair<int, bool> FindLetter(const TQuickPopupMenuWindow& window, char16_t letter) {
  const int selected = window.SelectedIndex(), count = static_cast<int>(window.Infos().size());
  const auto mark = [](const TMenuInfo& info) {
    return info.Flags & qmfNormalCaption ? char16_t{0} : ToUpper(GetHotkey(info.Item()->Caption()));
  };
  for (const bool byMark : {true, false}) {
    int found = -1, matches = 0;
    for (int step = 1; step <= count; ++step) {
      const int index = (selected + step + count) % count;
      const TMenuInfo& info = window.Entry(index);
      if (!info.Selectable()) continue;
      if (byMark ? mark(info) != letter : mark(info) || !NameToType(info).starts_with(letter)) continue;
      if (matches++ == 0) found = index;
    }
    if (found >= 0) return {found, matches == 1 && (byMark || window.Entry(found).OpensMenu())};
  }
  return {-1, false};
}

}  // namespace

void TQuickPopupMenu::MenuMouseMove(TPoint point) {
  // A window that comes under the resting pointer gets a move as well.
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
  if (!window) return CloseWindow(nullptr);
  if (button != mbLeft || window->PassToScrollBar(WM_LBUTTONDOWN, point)) return;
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

void TQuickPopupMenu::MenuMouseWheel(int delta) {
  if (!(options_ & poScrollOnMouseWheel) || windows_.empty() || std::abs(delta) < WheelNotch) return;
  TQuickPopupMenuWindow* window = windows_.back();
  const TControlWatch kept(window);
  if (window->ScrollByWheel(delta)) return;
  StepSelection(window, window->SelectedIndex(), delta < 0 ? 1 : -1);
  if (!window->Menu() || window->SelectedIndex() < 0) return;
  // The pointer goes with the selection, so that the next small move does not take it back.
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
  const String name = std::exchange(typed_, {});  // other keys end it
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
      return TypeAhead(GetPerformanceSeconds() - lastTyped_ < TypingPause ? name : String(), key);
  }
}

/// As a click, but a sub-menu opens with its first entry selected.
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
  if (from < 0 && direction < 0) from = 0;  // without a selection from either end
  for (; count > 0; --count) {
    do from = (from + direction + entries) % entries;
    while (!window->Entry(from).Selectable());
  }
  window->SelectIndex(from);
}

/// The entry at the same height in the column beside; -1 for none.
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

/// At the edge the menu bar goes on to its next menu.
void TQuickPopupMenu::MoveToColumn(TQuickPopupMenuWindow* window, int direction, bool atEdge, const TWMKey& message) {
  TControl* owner = GetQuickMenuOwner();
  if (atEdge && owner) {
    owner->Perform(WM_KEYDOWN, message.WParam, message.LParam);
    return;
  }
  if (const int index = NextColumnIndex(window, direction); index >= 0) window->SelectIndex(index);
}

/// `name`: what was typed just before.
bool TQuickPopupMenu::TypeAhead(const String& name, int key) {
  const auto letter = static_cast<char16_t>(KeyToMenuChar(key));
  if (!letter && (name.empty() || !IsSign(key))) return false;
  lastTyped_ = GetPerformanceSeconds();
  typed_ = letter ? name + letter : name;
  if (!letter) return true;
  const std::size_t top = windows_.size() - 1;
  const bool isLetter = typed_.find_first_not_of(letter) == String::npos;
  if (isLetter) typedLevel_ = top;
  // A sub-menu that the first letter or the resting mouse has opened need not have the name. One letter alone leaves
  // none that was entered.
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
  windows_.back()->SelectIndex(-1);  // or Return would choose something else
  return true;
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
  const bool turned = code < 10;  // a wheel goes both ways, a button counts when it is pressed
  if (key == 0 || (!turned && amount <= 0)) return true;
  TWMKey message{WM_KEYDOWN, 0, static_cast<std::uint64_t>(key), 0, 0};
  HandleKey(message);
  return true;
}

}  // namespace meshlo
