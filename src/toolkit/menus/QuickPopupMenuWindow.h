#pragma once

#include "raster/DIBmp.h"
#include "toolkit/forms/WPForm.h"
#include "toolkit/menus/QuickMenuItem.h"
#include "toolkit/menus/QuickMenuProp.h"
#include "toolkit/scrolling/NumBar.h"
#include "window/Menu.h"

namespace meshlo {

class TQuickPopupMenu;

/// An entry as a menu window shows it.
struct TMenuInfo {
  TWatch<TMenuItem> Ref;  // empty once the item is freed
  TRect Bounds;           // as if the window was not scrolled; empty for hidden items
  int Column = 0;
  float ArrowPulse = 0;      // 1 when its sub-menu has just opened, falling to 0
  float HighlightShift = 0;  // pixels by which the text has moved to the right
  TQuickMenuItemFlags Flags = 0;
  TSeparatorKind Kind = TSeparatorKind::None;
  bool IsChoice = false;  // neither a separator nor disabled

  TMenuItem* Item() const { return Ref; }
  bool Selectable() const { return IsChoice && Item(); }
  bool OpensMenu() const { return Selectable() && Item()->Count() > 0; }
  /// What the text drawing makes of "&".
  std::uint32_t CaptionFormat() const { return Flags & qmfNormalCaption ? std::uint32_t{TextNoAccelerator} : 0; }
};

/// One level of an open menu: the entries of one item in columns, which scroll sideways when they are too many.
/// Entries are counted as in that item; -1 stands for none.
class TQuickPopupMenuWindow : public TCustomWPForm {
  MESHLO_CLASS(TQuickPopupMenuWindow, TCustomWPForm)
 public:
  TQuickMenuProp Prop;  // may be changed before the entries are arranged
  int OpenIndex = -1;   // the entry whose sub-menu is open

  void CreateNew(TComponent* owner) override;
  void Destroy() override;
  void Dispatch(TMessage& message) override;

  /// Once, before anything else. The level is 0 where the menu begins.
  void Attach(TQuickPopupMenu* menu, TMenuItem* parentItem, int level);
  /// Takes the window from the screen and frees it later. It belongs to no menu from here on.
  void Dismiss();
  TQuickPopupMenu* Menu() const { return menu_; }
  /// The item whose entries are shown; nullptr when it was freed.
  TMenuItem* ParentItem() const { return parentItem_; }
  int Level() const { return level_; }

  // Layout
  /// Measures the entries, which gives the window its size.
  void ArrangeItems();
  /// Its left or right edge or its middle comes to the point, as far as the screen has room.
  void PlaceAt(TPoint point, TPopupAlignment align);
  /// After a handler that may have changed entries.
  void UpdateItems();
  /// An entry that is shown was freed.
  bool HasLostItems() const;
  const std::vector<TMenuInfo>& Infos() const { return infos_; }
  const TMenuInfo& Entry(int index) const { return infos_[static_cast<std::size_t>(index)]; }
  int ColumnCount() const { return static_cast<int>(columns_.size()); }
  /// The default entry, or the checked one of a list of choices.
  int FindInitialSelection() const;
  int IndexOf(const TMenuItem* item) const;
  /// Without border and scroll bar.
  TRect GetItemsRect() const;
  TRect ItemRectOnScreen(int index);
  int IndexAt(TPoint screenPoint);

  // Selection
  int SelectedIndex() const { return selected_; }
  TMenuItem* SelectedItem() const { return selected_ < 0 ? nullptr : Entry(selected_).Item(); }
  /// `makeHot`: the user is in this window.
  void SelectIndex(int index, bool makeHot = true);
  void UpdateHint();

  // Painting
  void PaintBackground() override;
  Owned<TDIBmp> RenderItemImage(int index);
  /// The arrow of an entry whose sub-menu opens moves.
  void PulseArrow(int index);
  /// Lets the selected entry's text glide in again, as the answer to a click that leaves the menu open.
  void RestartHighlight(int index);
  void SetTargetAlpha(int value);

  // Input
  /// False when the point is not on the scroll bar.
  bool PassToScrollBar(std::uint32_t message, TPoint screenPoint);
  /// False when all columns fit.
  bool ScrollByWheel(int delta);
  void DoGesture(const TGestureEventInfo& info, bool& handled) override;
  void MouseDown(TMouseButton button, TShiftState shift, int x, int y) override;
  void MouseMove(TShiftState shift, int x, int y) override;
  void MouseUp(TMouseButton button, TShiftState shift, int x, int y) override;
  void DblClick() override;
  void MouseWheelHandler(TMessage& message) override;
  void KeyDown(std::uint16_t& key, TShiftState shift) override;

 private:
  struct TColumn {
    int Width = 0;
    int Gap = 0;  // to the next column
  };

  TMenuInfo& EntryToChange(int index) { return infos_[static_cast<std::size_t>(index)]; }

  // Layout
  TRect FindWorkArea() const;
  /// As near as the screen has room.
  void MoveTo(TPoint position);
  void ReadItems();
  void ChooseMargins();
  /// Returns the height of the tallest column.
  int BreakIntoColumns(int mostHeight);
  /// Returns the width of all together.
  int AlignColumns();
  int ScrollBarHeight() const;
  /// For a menu that is wider than its window by this much.
  void PrepareScrollBar(int hidden);
  void ScrollIntoView(int index);
  void ScrollBarChanged(TObject*);
  void SetKnobWidth(TObject*, int& width);
  TPoint MeasureItem(const TMenuInfo& info);
  int MeasureText(TMenuFont font, StringView text, std::uint32_t flags = 0) const;
  int TextLeftGap() const { return showGutter_ ? Prop.GutterWidth : Prop.NarrowGutter; }
  int TextRightGap() const { return showArrows_ ? Prop.ArrowWidth : Prop.NarrowArrow; }

  // Painting
  struct TItemPaint;
  void DrawItem(const TMenuInfo& info, const TRect& rect);
  void DrawCustomItem(const TItemPaint& paint);
  void DrawItemText(const TItemPaint& paint);
  void DrawTitle(const TItemPaint& paint);
  void DrawGutter(const TItemPaint& paint);
  void DrawMenuGlyph(const TItemPaint& paint, TMenuFont font, char16_t glyph, const TRectF& rect, int alpha = 256);
  void InvalidateIndex(int index);

  // Animation
  float FullShift() const { return 1.75f * Prop.Scale; }
  bool WakeItem(int index);
  void AnimationStep();
  bool StepItem(TMenuInfo& info, bool selected);
  static void Animate(void* self) { static_cast<TQuickPopupMenuWindow*>(self)->AnimationStep(); }

  TQuickPopupMenu* menu_ = nullptr;
  TWatch<TMenuItem> parentItem_;
  int level_ = 0;
  std::vector<TMenuInfo> infos_;
  std::vector<TColumn> columns_;
  int selected_ = -1;
  bool showGutter_ = false, showArrows_ = false;

  TNumBar* scrollBar_ = nullptr;  // owned as a component
  int scrollOffset_ = 0;
  int panStart_ = 0;
  bool overScrollBar_ = false;

  std::vector<int> moving_;  // entries that are animated
  float openFade_ = 0;       // 1 when the window opens, falling to 0
  float alpha_ = 255;        // of the window, on its way to the target
  int targetAlpha_ = 255;
};

/// The window that is being arranged or drawn, for what paints its entries itself.
extern TQuickPopupMenuWindow* LayoutWindow;

}  // namespace meshlo
