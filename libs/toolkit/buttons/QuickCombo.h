#pragma once

#include "platform/StringList.h"
#include "toolkit/buttons/QuickBtn.h"
#include "toolkit/menus/QuickPopupMenu.h"

namespace meshlo {

/// Opens a dialog at a point of the screen, in which the user can edit a line of text. Returns false if the user
/// cancels. The layer that contains the dialog sets this at start-up. Without it, lines cannot be renamed.
extern bool (*ShowNameDialog)(int x, int y, const String& caption, String& name);

/// A set of the flags below.
using TCIFlags = std::uint8_t;
constexpr TCIFlags CIDisabled = 1;
constexpr TCIFlags CIHidden = 2;
constexpr TCIFlags CIBreak = 4;  // begins a new column
constexpr TCIFlags CIChecked = 8;
constexpr TCIFlags CICheckable = 16;

/// A drop-down list. Its value is an index that skips separators and titles, which are lines that begin with "-". The
/// wheel and the side buttons of the mouse step through the lines without opening the list.
class TQuickCombo : public TCustomQuickBtn {
  MESHLO_CLASS(TQuickCombo, TCustomQuickBtn)
 public:
  TStringList Items;
  TStringList Hints;  // one for each line; may be shorter
  /// Called after the user has renamed a line. The handler may correct the text.
  Event<void(TObject* sender, String& text)> OnAcceptEdit;
  /// Called for each line when the list opens, and when the user steps through the lines.
  Event<void(TObject* sender, int itemIndex, TCIFlags& flags)> OnGetItemFlags;
  /// May change how the open list shows a line.
  Event<void(TObject* sender, String& text)> OnAddMenuItem;
  /// Separates the folders in a line, which are sub-menus in the open list. If it is empty, lines have no folders.
  String MenuPathSeparator;
  TQuickMenuWindowEvent OnOpenWindow, OnCloseWindow;

  static std::span<const Property> Published();

  using Super::Create;
  void Create(TComponent* owner) override;
  void Loaded() override;
  void Dispatch(TMessage& message) override;

  void ChangeValue(int value, bool notify) override;
  /// Returns the number of lines that can be chosen.
  int ItemCount() const { return IndexToValue(Items.Count()); }
  /// Convert between values and indices of lines. If there is no line for a value, ValueToIndex returns Items.Count().
  int ValueToIndex(int value) const;
  int IndexToValue(int index) const;
  int CurrentIndex() const { return ValueToIndex(Value()); }
  /// Lets the user rename the current line.
  void EditItem();

  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  bool DoMouseWheel(TShiftState shift, int wheelDelta, TPoint mousePos) override;
  bool DoMouseWheelDown(TShiftState, TPoint) override { return StepByWheel(1); }
  bool DoMouseWheelUp(TShiftState, TPoint) override { return StepByWheel(-1); }

 protected:
  /// Adds an item for each line. Its Tag is the index of the line.
  void FillMenu(TMenuItem* root, const TNotifyEvent& onClick);

 private:
  void ItemsChanged(TStringList&);
  void RemoveEmptyLines();
  std::vector<int> ListedLines() const;
  TCIFlags FlagsOf(int line);
  void Step(int direction);
  bool StepByWheel(int direction);
  void DropDown();
  void MenuItemAdded(TQuickMenuItem* item, const String& line);
  void ItemClick(TObject* item);

  TQuickPopupMenu* menu_ = nullptr;  // owned; created when the list first opens
  bool renames_ = false;             // the right button was pressed to rename the line
};

}  // namespace meshlo
