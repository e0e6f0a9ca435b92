#include <algorithm>
#include <numeric>

#include "platform/Numbers.h"
#include "toolkit/menus/QuickPopupMenu.h"
#include "window/Screen.h"

// Layout of a menu window: measures the items, breaks them into columns and places the window on the screen.

namespace meshlo {

TQuickPopupMenuWindow* LayoutWindow = nullptr;

void TQuickPopupMenuWindow::ArrangeItems() {
  LayoutWindow = this;
  const TMenuItem* selected = SelectedItem();
  moving_.clear();
  ReadItems();
  ChooseMargins();
  const TRect area = FindWorkArea();
  const int border = 2 * Prop.BorderWidth, barHeight = ScrollBarHeight();
  const int height = BreakIntoColumns(area.Height() - border - barHeight) + border;
  const int width = AlignColumns();
  const int widestColumn = std::ranges::max(columns_, {}, &TColumn::Width).Width;
  const int oneColumn = border + Prop.Padding.Left + widestColumn + Prop.Padding.Right;
  const int wanted = menu_->Options() & poSingleColumn ? oneColumn : width;
  const int shown = std::min({wanted, area.Width(), std::max(widthLimit_, oneColumn)});
  SetBounds(Left(), Top(), shown, shown < width ? height + barHeight : height);
  PrepareScrollBar(width - shown);
  selected_ = IndexOf(selected);
}

void TQuickPopupMenuWindow::ReadItems() {
  const TMenuItem* parent = ParentItem();
  infos_ = std::vector<TMenuInfo>(parent ? static_cast<std::size_t>(parent->Count()) : 0);
  for (std::size_t i = 0; i < infos_.size(); ++i) {
    TMenuInfo& info = infos_[i];
    TMenuItem* item = info.Ref = parent->Items(static_cast<int>(i));
    info.Flags = GetQuickMenuItemFlags(item);
    info.Kind = GetSeparatorKind(item);
    info.IsChoice = IsSelectableItem(item);
  }
}

void TQuickPopupMenuWindow::UpdateItems() {
  const TMenuItem* parent = ParentItem();
  if (!parent) return;  // the menu is about to close this window
  bool same = parent->Count() == static_cast<int>(infos_.size());
  for (int i = 0; same && i < parent->Count(); ++i) {
    TMenuInfo& info = MutableEntry(i);
    same = info.Item() == parent->Items(i) && info.Item()->Visible() == !info.Bounds.Empty();
    info.IsChoice = same && IsSelectableItem(info.Item());
  }
  if (!same) {
    menu_->CloseWindowsAbove(this);
    if (!menu_) return;
    const TRect before = BoundsRect();
    ArrangeItems();
    // The edges from which the menu opened must not move.
    const bool opensLeft = level_ > 0 ? Prop.OpenLeft : menu_->PopupAlign == Popup_Left;
    const bool opensUp = level_ == 0 && menu_->PopupAlign == Popup_Top;
    MoveTo({opensLeft ? before.Right - Width() : before.Left, opensUp ? before.Bottom - Height() : before.Top});
  }
  Invalidate();
}

bool TQuickPopupMenuWindow::HasFreedItems() const {
  return std::ranges::any_of(infos_, [](const TMenuInfo& info) { return !info.Item(); });
}

int TQuickPopupMenuWindow::IndexOf(const TMenuItem* item) const {
  const auto found = std::ranges::find(infos_, item, &TMenuInfo::Item);
  return item && found != infos_.end() ? static_cast<int>(found - infos_.begin()) : -1;
}

void TQuickPopupMenuWindow::ChooseMargins() {
  showGutter_ = !(menu_->Options() & poHideGutter);
  showArrows_ = !(menu_->Options() & poHideSubArrows);
  for (const TMenuInfo& info : infos_) {
    if (showGutter_ && showArrows_) break;
    const TMenuItem* item = info.Item();
    if (!item->Visible()) continue;
    showGutter_ |= item->Checked() || item->RadioItem() || item->AutoCheck || (info.Flags & qmfDraggable) ||
                   GutterGlyph(item) != NoMenuGlyph;
    showArrows_ |= item->Count() > 0;
  }
}

TRect TQuickPopupMenuWindow::FindWorkArea() const {
  const TPoint point = menu_->PopupPoint();
  const TMonitor* monitor = Screen->MonitorFromPoint({point.X + Prop.BorderWidth, point.Y + Prop.BorderWidth});
  TRect area = monitor ? monitor->WorkAreaRect() : Screen->WorkAreaRect();
  area = {area.Left + DesktopMargins.Left, area.Top + DesktopMargins.Top, area.Right - DesktopMargins.Right,
          area.Bottom - DesktopMargins.Bottom};
  // Do not cover the menu bar.
  if (const TControl* bar = GetQuickMenuOwner()) {
    (menu_->PopupAlign == Popup_Top ? area.Bottom : area.Top) +=
        menu_->PopupAlign == Popup_Top ? -bar->Height() : bar->Height();
  }
  return area;
}

int TQuickPopupMenuWindow::BreakIntoColumns(int maxHeight) {
  const int padding = Prop.Padding.Top + Prop.Padding.Bottom;
  Prop.ImageWidth = 0;
  columns_.assign(1, {});
  int height = padding, tallest = 0;
  for (TMenuInfo& info : infos_) {
    const TMenuItem* item = info.Item();
    info.Column = ColumnCount() - 1;
    if (!item->Visible()) continue;
    const TPoint size = MeasureItem(info);
    const bool full = height + size.Y > maxHeight;
    if ((full || item->Break() != mbNone) && height > padding) {
      const int band = item->Break() == mbBreak ? Prop.BorderWidth : Prop.ColumnGap;
      columns_.back().Gap = Prop.Padding.Right + band + Prop.Padding.Left;
      columns_.emplace_back();
      height = padding;
      ++info.Column;
    }
    columns_.back().Width = std::max(columns_.back().Width, size.X);
    info.Bounds.Top = Prop.BorderWidth + Prop.Padding.Top + height - padding;
    info.Bounds.Bottom = info.Bounds.Top + size.Y;
    height += size.Y;
    tallest = std::max(tallest, height);
  }
  return std::max(tallest, padding);
}

int TQuickPopupMenuWindow::AlignColumns() {
  int widest = 0;
  for (TColumn& column : columns_) {
    column.Width += TextLeftGap() + TextRightGap() + Prop.ImageWidth;
    widest = std::max(widest, column.Width);
  }
  if (menu_->ColumnWidth > 0 && (menu_->Options() & poSingleColumn) && ParentItem() == menu_->RootItem()) {
    for (TColumn& column : columns_) column.Width = std::max(menu_->ColumnWidth, widest);
  }
  const int edges = 2 * Prop.BorderWidth + Prop.Padding.Left + Prop.Padding.Right;
  const int width = std::accumulate(columns_.begin(), columns_.end(), edges,
                                    [](int sum, const TColumn& column) { return sum + column.Width + column.Gap; });
  const int missing = std::max(0, Prop.MinWidth - width);
  columns_.back().Width += missing;

  int x = Prop.BorderWidth + Prop.Padding.Left;
  auto info = infos_.begin();
  for (int c = 0; c < ColumnCount(); ++c) {
    const TColumn& column = columns_[static_cast<std::size_t>(c)];
    for (; info != infos_.end() && info->Column == c; ++info) {
      if (!info->Item()->Visible()) continue;
      info->Bounds.Left = x;
      info->Bounds.Right = x + column.Width;
    }
    x += column.Width + column.Gap;
  }
  return width + missing;
}

int TQuickPopupMenuWindow::MeasureText(TMenuFont font, StringView text, std::uint32_t flags) const {
  double width = 0, height = 0;
  Prop.Font(font).TextExtentF(text, width, height, flags);
  return RoundUpToInt(width);
}

TPoint TQuickPopupMenuWindow::MeasureItem(const TMenuInfo& info) {
  TMenuItem* item = info.Item();
  const std::uint32_t flags = info.CaptionFormat();
  TPoint size;
  switch (info.Kind) {
    case TSeparatorKind::Line:
      size = {0, 2 * Prop.SeparatorTop + Prop.SeparatorThickness};
      break;
    case TSeparatorKind::Title:
      size.Y = Prop.SeparatorRowHeight;
      if (info.Flags & (qmfStartEllipsis | qmfEndEllipsis)) break;
      // A title may extend into the margins on both sides.
      size.X = MeasureText(mfTitle, StringView(item->Caption()).substr(1), flags) + 1 - TextRightGap();
      size.X += Prop.TitleIndent < 0 ? 2 * Prop.TextMargin : 2 * Prop.TitleIndent - TextLeftGap();
      break;
    case TSeparatorKind::None:
      size = {2 * Prop.TextMargin + 1 + MeasureText(item->Default() ? mfDefault : mfItem, item->Caption(), flags),
              Prop.RowHeight};
      if (const char16_t glyph = CaptionGlyph(item); glyph != NoMenuGlyph) {
        const int width = MeasureText(mfGlyph, {&glyph, 1}, TextNoAccelerator);
        Prop.ImageWidth = std::max(Prop.ImageWidth, width + Prop.ImageGap);
      }
      if (item->ShortCut()) size.X += Prop.ShortcutGap + MeasureText(mfShortCut, ShortCutToText(item->ShortCut()));
      break;
  }
  item->MeasureItem(Canvas, size.X, size.Y);
  return {std::max(size.X, 0), std::max(size.Y, 1)};
}

void TQuickPopupMenuWindow::FitBeside(const TRect& item) {
  const TRect area = FindWorkArea();
  const int left = item.Left - Prop.Padding.Left - area.Left, right = area.Right - item.Right - Prop.Padding.Right;
  Prop.OpenLeft = left > right;
  widthLimit_ = std::max(left, right);
  ArrangeItems();
}

void TQuickPopupMenuWindow::PlaceAt(TPoint point, TPopupAlignment align) {
  if (level_ == 0 && menu_->PopupAlign == Popup_Left) point.X -= Width();
  if (level_ == 0 && menu_->PopupAlign == Popup_Top) point.Y -= Height();
  if (align == paRight) point.X -= Width() - 1;
  if (align == paCenter) point.X -= Width() / 2;
  MoveTo(point);
}

void TQuickPopupMenuWindow::MoveTo(TPoint position) {
  const TRect area = FindWorkArea();
  SetBounds(std::max(area.Left, std::min(position.X, area.Right - Width())),
            std::max(area.Top, std::min(position.Y, area.Bottom - Height())), Width(), Height());
}

int TQuickPopupMenuWindow::FindInitialSelection() const {
  int checked = -1;
  bool choices = true;
  for (std::size_t i = 0; i < infos_.size(); ++i) {
    const TMenuItem* item = infos_[i].Item();
    if (infos_[i].Bounds.Empty()) continue;
    if (item->Default() && infos_[i].Selectable()) return static_cast<int>(i);
    choices &= item->RadioItem();
    if (item->RadioItem() && item->Checked() && infos_[i].Selectable()) checked = static_cast<int>(i);
  }
  return choices ? checked : -1;
}

TRect TQuickPopupMenuWindow::GetItemsRect() const {
  const int border = Prop.BorderWidth;
  return {border, border, Width() - border, Height() - border - (scrollBar_->Visible() ? ScrollBarHeight() : 0)};
}

TRect TQuickPopupMenuWindow::ItemRectOnScreen(int index) {
  const TPoint origin = ClientToScreen({-scrollOffset_, 0});
  return Entry(index).Bounds.Moved(origin.X, origin.Y);
}

int TQuickPopupMenuWindow::IndexAt(TPoint screenPoint) {
  const TPoint at = ScreenToClient(screenPoint);
  if (!GetItemsRect().Contains(at)) return -1;
  const int x = at.X + scrollOffset_, y = at.Y;
  // The padding on both sides of an item belongs to the item.
  const auto hit = [&](const TMenuInfo& info) {
    const TRect& r = info.Bounds;
    return y >= r.Top && y < r.Bottom && x >= r.Left - Prop.Padding.Left && x < r.Right + Prop.Padding.Right;
  };
  const auto found = std::ranges::find_if(infos_, hit);
  return found == infos_.end() ? -1 : static_cast<int>(found - infos_.begin());
}

}  // namespace meshlo
