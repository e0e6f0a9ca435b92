#include <algorithm>

#include "platform/Numbers.h"
#include "toolkit/menus/QuickPopupMenu.h"

// Horizontal scrolling, for menus with more columns than the screen has room for.

namespace meshlo {

int TQuickPopupMenuWindow::ScrollBarHeight() const { return RoundToInt(Prop.Scale * 17) | 1; }

void TQuickPopupMenuWindow::PrepareScrollBar(int hidden) {
  scrollOffset_ = 0;
  scrollBar_->SetVisible(hidden > 0);
  Touch.InteractiveGestureOptions = igoPanSingleFingerHorizontal;
  if (hidden <= 0) return;
  const int border = Prop.BorderWidth, height = ScrollBarHeight();
  scrollBar_->SetBounds(border, Height() - border - height, Width() - 2 * border, height);
  scrollBar_->SetColor(static_cast<TColor>(BlendColors(Prop.SeparatorColor, Prop.BackgroundColor, 128)));
  scrollBar_->QuickFont()->SetColor(static_cast<TColor>(Prop.HighlightColor));
  scrollBar_->SetArrowsWidth(RoundToInt(Prop.Scale * 23) | 1);
  scrollBar_->SetMinMax(0, hidden);
  scrollBar_->SetPosition(0);
  const int column = columns_.front().Width + columns_.front().Gap;
  scrollBar_->LineSize = menu_->ColumnWidth > 0 ? column : 50;
  scrollBar_->PageSize = scrollBar_->LineSize * 4;
}

void TQuickPopupMenuWindow::SetKnobWidth(TObject*, int& width) {
  constexpr int longest = 128;
  width = std::min((scrollBar_->Width() - 2 * scrollBar_->ArrowsWidth()) / 4 + 2, longest);
}

void TQuickPopupMenuWindow::ScrollBarChanged(TObject*) {
  const int offset = scrollBar_->GetElasticPosition();
  if (!menu_ || std::exchange(scrollOffset_, offset) == offset) return;
  menu_->CloseWindowsAbove(this);
  InvalidateRect(GetItemsRect());
}

void TQuickPopupMenuWindow::ScrollIntoView(int index) {
  if (index < 0 || !scrollBar_->Visible()) return;
  const TRect& rect = Entry(index).Bounds;
  const int first = rect.Left - Prop.Padding.Left - Prop.BorderWidth;
  const int last = rect.Right + Prop.Padding.Right + Prop.BorderWidth - Width();
  if (first >= scrollOffset_ && last <= scrollOffset_) return;
  scrollBar_->StopInertia();
  scrollBar_->SetPosition(first < scrollOffset_ ? first : last);
  ScrollBarChanged(scrollBar_);
}

bool TQuickPopupMenuWindow::ScrollByWheel(TShiftState shift, int delta) {
  return scrollBar_->Visible() && scrollBar_->DoMouseWheel(shift, delta, {});
}

bool TQuickPopupMenuWindow::PassToScrollBar(std::uint32_t message, TPoint screenPoint) {
  const TPoint point = ScreenToClient(screenPoint);
  const bool over = scrollBar_->Visible() && scrollBar_->BoundsRect().Contains(point);
  if (std::exchange(overScrollBar_, over) != over) scrollBar_->Perform(over ? CM_MOUSEENTER : CM_MOUSELEAVE);
  if (over) {
    const TPoint at{point.X - scrollBar_->Left(), point.Y - scrollBar_->Top()};
    scrollBar_->Perform(message, message == WM_MOUSEMOVE ? 0 : MouseFlag::Left, PointToLParam(at));
  }
  return over;
}

void TQuickPopupMenuWindow::DoGesture(const TGestureEventInfo& info, bool& handled) {
  const bool isOutside = (info.Flags & gfBegin) && !GetClientRect().Contains(info.Location);
  if (isOutside && CloseActiveQuickMenuOnOutsideClick()) return;
  handled = true;
  if (info.GestureID != GesturePan || !scrollBar_->Visible()) return;
  if (info.Flags & gfBegin) panStart_ = scrollBar_->Position() + info.Location.X;
  const int moves = smAnimate | smDrag | (info.Flags & gfEnd ? smRelease : 0);
  scrollBar_->MoveToPos(true, moves, panStart_ - info.Location.X);
}

}  // namespace meshlo
