/*
 * Implements a combo box as a button whose value counts only the lines that can be chosen, while
 * the list itself also holds separators and titles. ValueToIndex and IndexToValue translate
 * between the two numberings, and user selections from the menu, wheel and extra mouse buttons end
 * in ChangeValue. DropDown rebuilds the menu from the current lines before each opening. Each menu
 * item carries its line index in Tag, so sorting and filtering do not disturb the mapping.
 */
#include "toolkit/buttons/QuickCombo.h"

#include <algorithm>

#include "settings/Translation.h"
#include "toolkit/look/TouchTools.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickCombo)

bool (*ShowNameDialog)(int x, int y, const String& caption, String& name) = nullptr;

namespace {

bool CanBeChosen(StringView line) { return CaptionSeparatorKind(line) == TSeparatorKind::None; }

}  // namespace

std::span<const Property> TQuickCombo::Published() {
  static constexpr Property list[] = {
      PublishedField<&TQuickCombo::Items>("Items"),
      PublishedField<&TQuickCombo::Hints>("Hints"),
  };
  return list;
}

void TQuickCombo::Create(TComponent* owner) {
  Super::Create(owner);
  SetOptions(Options() | tbShowPressed | tbOnOver | tbBorder);
  Options2 = 0;
  SetStyle(FS_Glass);
  PopupAlign = Popup_Normal;  // the list opens below
  Items.OnChange = On<&TQuickCombo::ItemsChanged>(this);
}

void TQuickCombo::Loaded() {
  Super::Loaded();
  // Set again after loading, so that a value assigned meanwhile does not survive.
  PopupAlign = Popup_Normal;
}

void TQuickCombo::Dispatch(TMessage& message) {
  if (message.Msg == CM_REJECTSTOUCH) {
    message.Result = 1;
    return;
  }
  Super::Dispatch(message);
}

// --- Lines and values

void TQuickCombo::ItemsChanged(TStringList&) {
  SetOptions(Items.Count() > 1 ? Options() | tbDownArrow : Options() & ~tbDownArrow);
  ApplyDownArrowDefaults();
  // The range has to match the new lines before the value is set again, since ChangeValue limits
  // values to it.
  SetRange(0, ItemCount() - 1);
  SetValue(Value());
}

int TQuickCombo::ValueToIndex(int value) const {
  int line = 0;
  for (; line < Items.Count(); ++line) {
    if (CanBeChosen(Items[line]) && value-- <= 0) break;
  }
  return line;
}

int TQuickCombo::IndexToValue(int index) const {
  int value = 0;
  for (int line = 0; line < std::min(index, Items.Count()); ++line) value += CanBeChosen(Items[line]);
  return value;
}

void TQuickCombo::ChangeValue(int value, bool notify) {
  // Unlike std::clamp, this order stays defined when Max() is below Min(), and then yields Max().
  value = std::min(std::max(Min(), value), Max());
  if (!(Options() & tbNoText)) {
    const int line = ValueToIndex(value);
    String text = line < Items.Count() ? EscapeHotkeys(Items[line]) : String();
    OnGetText(this, value, text);
    SetCaption(text);
  }
  if ((Options() & tbGlyphFromValue) && std::exchange(GlyphIndex, value) != value) Invalidate();
  // Caption and glyph are refreshed before this test, so a renamed line shows up even though the
  // value is the same.
  if (value == Value()) return;
  StoreValue(value);
  if (notify) OnChange(this);
}

/// Returns the indices of the lines in the open list, in the order in which they are shown.
std::vector<int> TQuickCombo::ListedLines() const {
  const bool sorted = Options2 & tbSorted;
  std::vector<int> lines;
  for (int line = 0; line < Items.Count(); ++line) {
    const String& text = Items[line];
    if (text.empty() && (Options2 & tbRemoveEmptyMenus)) continue;
    // Separators and titles make no sense among sorted lines.
    if (!sorted || CanBeChosen(text)) lines.push_back(line);
  }
  if (sorted) {
    // Stable, so lines that compare equal keep their order from Items.
    std::ranges::stable_sort(lines, [&](int a, int b) { return Items.CompareStrings(Items[a], Items[b]) < 0; });
  }
  return lines;
}

TCIFlags TQuickCombo::FlagsOf(int line) {
  TCIFlags flags = 0;
  OnGetItemFlags(this, line, flags);
  return flags;
}

/// Selects the next or previous line that can be chosen, and wraps around at the ends.
void TQuickCombo::Step(int direction) {
  std::vector<int> lines = ListedLines();
  std::erase_if(lines,
                [&](int line) { return !CanBeChosen(Items[line]) || (FlagsOf(line) & (CIDisabled | CIHidden)); });
  if (lines.empty()) return;
  if (direction < 0) std::ranges::reverse(lines);
  const auto current = std::ranges::find(lines, CurrentIndex());
  // If the current line is not among the candidates, for example because it is hidden, stepping
  // starts at the first one in the chosen direction.
  const bool atEnd = current == lines.end() || current + 1 == lines.end();
  ChangeValue(IndexToValue(atEnd ? lines.front() : *(current + 1)), true);
}

// --- The open list

/// Also removes their hints. The current line stays selected.
void TQuickCombo::RemoveEmptyLines() {
  int current = CurrentIndex();
  {
    const StringListUpdate update(Items);
    for (int line = Items.Count() - 1; line >= 0; --line) {
      if (!Items[line].empty()) continue;
      Items.Delete(line);
      if (line < Hints.Count()) Hints.Delete(line);
      if (line < current) --current;
    }
  }
  SetValue(IndexToValue(current));
}

void TQuickCombo::DropDown() {
  // A sorted list keeps its empty lines in Items; ListedLines merely leaves them out of the menu.
  if ((Options2 & tbRemoveEmptyMenus) && !(Options2 & tbSorted)) RemoveEmptyLines();
  if (Items.Count() < 2) return;
  if (!menu_) {
    menu_ = New<TQuickPopupMenu>(this);
    menu_->SetAutoHotkeys(maManual);
    menu_->SetAutoLineReduction(maManual);
    menu_->SetOptions(menu_->Options() | poHideGutter | poHideSubArrows);
  }
  menu_->OnOpenWindow = OnOpenWindow;
  menu_->OnCloseWindow = OnCloseWindow;
  menu_->Alignment = Options() & tbLeftPopupAlign ? paRight : paLeft;
  menu_->Items()->Clear();
  FillMenu(menu_->Items(), On<&TQuickCombo::ItemClick>(this));
  DoPopup(menu_, PopupAlign == Popup_Top ? Popup_Top : Popup_Bottom, true);
}

void TQuickCombo::FillMenu(TMenuItem* root, const TNotifyEvent& onClick) {
  TStringList lines;
  // The line index travels as the object of the string, and msTagFromObject asks for it as the Tag
  // that MenuItemAdded and ItemClick read.
  for (const int line : ListedLines()) lines.AddObject(Items[line], reinterpret_cast<void*>(std::intptr_t{line}));
  const TMenuPathStyle style = Options2 & tbNoTree ? TMenuPathStyle::TitlesAndMenus : TMenuPathStyle::SubMenus;
  AddQuickMenuItemsFromStrings(root, lines, style, 0, onClick, On<&TQuickCombo::MenuItemAdded>(this),
                               msSeparators | msTagFromObject, MenuPathSeparator);
}

void TQuickCombo::MenuItemAdded(TQuickMenuItem* item, const String&) {
  const auto line = static_cast<int>(item->Tag);
  const bool separator = item->IsLine();
  String text = item->Caption();
  OnAddMenuItem(this, text);
  item->SetCaption(separator ? EscapeHotkeys(text) : text);
  if (line < Hints.Count()) item->Hint = Hints[line];
  item->SetDefault(line == CurrentIndex());
  const TCIFlags flags = FlagsOf(line);
  item->SetEnabled(!(flags & CIDisabled));
  item->SetVisible(!(flags & CIHidden));
  if (flags & CIBreak) item->SetBreak(mbBarBreak);
  item->SetChecked(flags & CIChecked);
  item->AutoCheck = flags & CICheckable;
}

void TQuickCombo::ItemClick(TObject* item) {
  ChangeValue(IndexToValue(static_cast<int>(static_cast<TMenuItem*>(item)->Tag)), true);
}

void TQuickCombo::EditItem() {
  const int line = CurrentIndex();
  if (!ShowNameDialog || line >= Items.Count()) return;
  const TPoint at = ClientToScreen({DispMetrics().ScaleFloor(32), Height() / 2});
  String text = Items[line];
  // The dialog and OnAcceptEdit may free the combo box or change its lines, so both are checked
  // again before the text is stored.
  const TControlWatch self(this);
  if (!ShowNameDialog(at.X, at.Y, TranslateText(u"Name"), text) || !self) return;
  OnAcceptEdit(this, text);
  // A line that became a title could no longer be selected, and therefore not be renamed back.
  if (self && line < Items.Count() && CanBeChosen(text)) Items.Put(line, text);
}

// --- The mouse

void TQuickCombo::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  if (button == mbLeft && IsIgnoredExtraMouseEvent(this, shift)) return;
  if (button == mbX1 || button == mbX2) return Step(button == mbX1 ? 1 : -1);
  if (button == mbMiddle || ((shift & ssAlt) && DefaultValue() != NoDefaultValue)) {
    const TControlWatch self(this);
    ResetToDefault();
    if (self) StartArrowFlash();
    return;
  }
  if (button == mbLeft) return DropDown();
  // Renaming takes a right press and its release on this control. MouseUp clears the mark, so a
  // release without a press does nothing special.
  renames_ = button == mbRight && (Options() & tbCanEdit);
  Super::MouseDown(button, shift, x, y);
}

void TQuickCombo::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  if (button == mbRight && std::exchange(renames_, false)) return EditItem();
  Super::MouseUp(button, shift, x, y);
}

/// Handles the wheel in any case, so that a panel around the combo box does not scroll.
bool TQuickCombo::DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) {
  // While a control has captured the mouse, the wheel changes nothing but still counts as handled.
  if (!GetCaptureControl()) Super::DoMouseWheel(shift, wheelDelta, mousePos);
  return true;
}

/// Called for each notch of the wheel.
bool TQuickCombo::StepByWheel(int direction) {
  const TControlWatch self(this);
  Step(direction);
  // The value change can run handlers that free the combo box, so the flash starts only if it
  // still exists.
  if (self) StartArrowFlash();
  return true;
}

}  // namespace meshlo
