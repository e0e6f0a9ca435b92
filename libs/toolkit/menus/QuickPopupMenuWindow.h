#pragma once

#include <climits>

#include "raster/DIBmp.h"
#include "toolkit/forms/WPForm.h"
#include "toolkit/menus/QuickMenuItem.h"
#include "toolkit/menus/QuickMenuProp.h"
#include "toolkit/scrolling/NumBar.h"
#include "window/Menu.h"

namespace meshlo {

class TQuickPopupMenu;

/// A menu item as a menu window shows it.
struct TMenuInfo {
  TWatch<TMenuItem> Ref;  // empty once the item is freed
  TRect Bounds;           // position before scrolling; empty for hidden items
  int Column = 0;
  float ArrowPulse = 0;      // 1 when the sub-menu has just opened, falling to 0
  float HighlightShift = 0;  // pixels by which the text has moved to the right
  TQuickMenuItemFlags Flags = 0;
  TSeparatorKind Kind = TSeparatorKind::None;
  bool IsChoice = false;  // visible, enabled and not a separator

  TMenuItem* Item() const { return Ref; }
  bool Selectable() const { return IsChoice && Item(); }
  bool OpensMenu() const { return Selectable() && Item()->Count() > 0; }
  /// Returns the flags for drawing the caption, which tell whether "&" marks a hotkey.
  std::uint32_t CaptionFormat() const { return Flags & qmfNormalCaption ? std::uint32_t{TextNoAccelerator} : 0; }
};

/// One level of an open menu. Shows the sub-items of an item in columns, which scroll sideways if they do not fit. An
/// index is the position of a sub-item in that item; -1 stands for none.
class TQuickPopupMenuWindow : public TCustomWPForm {
  MESHLO_CLASS(TQuickPopupMenuWindow, TCustomWPForm)
 public:
  TQuickMenuProp Prop;  // may be changed until ArrangeItems is called
  int OpenIndex = -1;   // the item whose sub-menu is open

  void CreateNew(TComponent* owner) override;
  void Destroy() override;
  void Dispatch(TMessage& message) override;

  /// Must be called once, before anything else. `level` is 0 for the first window of a menu.
  void Attach(TQuickPopupMenu* menu, TMenuItem* parentItem, int level);
  /// Detaches the window from its menu, hides it, and frees it later. A pressed window only becomes tiny, because on
  /// Wayland and on touch screens, a drag would end if the window disappeared. The menu must release it later.
  void Dismiss(bool isPressed);
  TQuickPopupMenu* Menu() const { return menu_; }
  /// Returns the item whose sub-items are shown, or nullptr if it has been freed.
  TMenuItem* ParentItem() const { return parentItem_; }
  int Level() const { return level_; }

  // Layout
  /// Measures the items and sets the size of the window.
  void ArrangeItems();
  /// Aligns the left edge, right edge or center of the window with the point, as far as it stays on the screen.
  void PlaceAt(TPoint point, TPopupAlignment align);
  /// Makes a wide window narrow enough for the wider space beside an item on the screen, so that it does not open under
  /// the mouse. The other columns can be scrolled into view.
  void FitBeside(const TRect& item);
  /// Must be called after a handler that may have changed the items.
  void UpdateItems();
  /// Returns whether an item that is still shown has been freed.
  bool HasFreedItems() const;
  const std::vector<TMenuInfo>& Infos() const { return infos_; }
  const TMenuInfo& Entry(int index) const { return infos_[static_cast<std::size_t>(index)]; }
  int ColumnCount() const { return static_cast<int>(columns_.size()); }
  /// Returns the default item. If all items are radio items and none is the default, returns the checked one.
  int FindInitialSelection() const;
  int IndexOf(const TMenuItem* item) const;
  /// Returns the area of the items, without border and scroll bar.
  TRect GetItemsRect() const;
  TRect ItemRectOnScreen(int index);
  int IndexAt(TPoint screenPoint);

  // Selection
  int SelectedIndex() const { return selected_; }
  TMenuItem* SelectedItem() const { return selected_ < 0 ? nullptr : Entry(selected_).Item(); }
  /// `makeHot` marks this window as the one in use, and scrolls to the item.
  void SelectIndex(int index, bool makeHot = true);
  void UpdateHint();

  // Painting
  void PaintBackground() override;
  Owned<TDIBmp> RenderItemImage(int index);
  /// Animates the arrow of an item whose sub-menu opens.
  void PulseArrow(int index);
  /// Repeats the animation of the selected item's text. This acknowledges a click that leaves the menu open.
  void RestartHighlight(int index);
  void SetTargetAlpha(int value);

  // Input
  /// Passes a mouse message on if the point is on the scroll bar. Returns whether it is.
  bool PassToScrollBar(std::uint32_t message, TPoint screenPoint);
  /// Returns false if all columns fit.
  bool ScrollByWheel(TShiftState shift, int delta);
  /// Stops the columns where they are, so that a press and its release are on the same item.
  void HoldStill() { scrollBar_->HoldStill(); }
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

  TMenuInfo& MutableEntry(int index) { return infos_[static_cast<std::size_t>(index)]; }

  // Layout
  TRect FindWorkArea() const;
  /// Moves the window to the position, or as close as the screen allows.
  void MoveTo(TPoint position);
  void ReadItems();
  void ChooseMargins();
  /// Returns the height of the tallest column.
  int BreakIntoColumns(int maxHeight);
  /// Returns the total width of the columns and edges.
  int AlignColumns();
  int ScrollBarHeight() const;
  /// `hidden` is the part of the menu's width that does not fit into the window.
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
  bool StartItemAnimation(int index);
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
  int widthLimit_ = INT_MAX;  // pixels

  TNumBar* scrollBar_ = nullptr;  // owned as a component
  int scrollOffset_ = 0;
  int panStart_ = 0;
  bool overScrollBar_ = false;

  std::vector<int> moving_;  // indices of animated items
  float openFade_ = 0;       // 1 when the window opens, falling to 0
  float alpha_ = 255;        // current opacity of the window, approaches targetAlpha_
  int targetAlpha_ = 255;
};

/// The menu window that was last arranged or drawn, for handlers that measure or paint items.
extern TQuickPopupMenuWindow* LayoutWindow;

}  // namespace meshlo
