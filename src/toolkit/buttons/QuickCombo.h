#pragma once

#include "platform/StringList.h"
#include "toolkit/buttons/QuickBtn.h"
#include "toolkit/menus/QuickPopupMenu.h"

namespace meshlo {

/// Lets the user edit a line of text in a small dialog, at a point of the screen. False when the user gave it up. The
/// layer that has the dialog supplies it at start-up; until then nothing can be renamed.
extern bool (*ShowNameDialog)(int x, int y, const String& caption, String& name);

/// A set.
using TCIFlags = std::uint8_t;
constexpr TCIFlags CIDisabled = 1;
constexpr TCIFlags CIHidden = 2;
constexpr TCIFlags CIBreak = 4;  // begins a column
constexpr TCIFlags CIChecked = 8;
constexpr TCIFlags CICheckable = 16;

/// A drop-down list. Its value counts the lines that can be chosen: one that begins with "-" is a separator or a title.
/// The wheel and the outer buttons of the mouse step through the lines without opening the list.
class TQuickCombo : public TCustomQuickBtn {
  MESHLO_CLASS(TQuickCombo, TCustomQuickBtn)
 public:
  TStringList Items;
  TStringList Hints;  // by the index of the line; may be shorter
  /// May correct what the user made of a line.
  Event<void(TObject* sender, String& text)> OnAcceptEdit;
  /// Asked for each line when the list opens, and when the user steps through the lines.
  Event<void(TObject* sender, int itemIndex, TCIFlags& flags)> OnGetItemFlags;
  /// May change how the open list shows a line.
  Event<void(TObject* sender, String& text)> OnAddMenuItem;
  /// Between the folders of a line, which become sub-menus of the open list. Empty when lines have none.
  String MenuPathSeparator;
  TQuickMenuWindowEvent OnOpenWindow, OnCloseWindow;

  static std::span<const Property> Published();

  using Super::Create;
  void Create(TComponent* owner) override;
  void Loaded() override;
  void Dispatch(TMessage& message) override;

  void ChangeValue(int value, bool notify) override;
  /// The number of lines that can be chosen.
  int ItemCount() const { return IndexToValue(Items.Count()); }
  /// The line that shows a value, Items.Count() when there is none; and back.
  int ValueToIndex(int value) const;
  int IndexToValue(int index) const;
  int CurrentIndex() const { return ValueToIndex(Value()); }
  /// Lets the user rename the current line.
  void EditItem();

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) override;
  bool DoMouseWheelDown(TShiftState, TPoint) override { return Turn(1); }
  bool DoMouseWheelUp(TShiftState, TPoint) override { return Turn(-1); }

 protected:
  /// Adds a row for each line, with its index in Tag.
  void FillMenu(TMenuItem* root, const TNotifyEvent& onClick);

 private:
  void ItemsChanged(TStringList&);
  void RemoveEmptyLines();
  std::vector<int> ListedLines() const;
  TCIFlags FlagsOf(int line);
  void Step(int direction);
  bool Turn(int direction);
  void DropDown();
  void MenuItemAdded(TQuickMenuItem* item, const String& line);
  void ItemClick(TObject* item);

  TQuickPopupMenu* menu_ = nullptr;  // owned; made when the list opens first
  bool renames_ = false;             // the right button was pressed for it
};

}  // namespace meshlo
