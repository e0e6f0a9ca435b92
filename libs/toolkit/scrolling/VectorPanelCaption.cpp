/*
 * Shapes the caption tab of a panel, folds the panel up under it and turns mouse input into
 * collapsing, panning or dragging the form's corner. The setters store a value and call
 * UpdateTextMetrics, which recomputes captionRect_ for painting, hit tests and scroll bars.
 * SetCollapsed sets the target, and collapse_ follows it from 0 (open) to 1 (closed), in animated
 * steps or at once; both ways end in ApplyCollapse, which updates the caption, then the height,
 * then the position of the children. Handlers may free the panel on the way, hence the checks of
 * self.
 */
#include <algorithm>

#include "bindings/abi/GlyphFont.h"
#include "platform/Numbers.h"
#include "runtime/Scope.h"
#include "toolkit/forms/VectorForm.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/UISettings.h"
#include "toolkit/scrolling/VectorPanel.h"

namespace meshlo {

constexpr std::uint32_t CaptionFlags = TextVCenter | TextNoAccelerator;

// --- The caption

void TCustomVectorPanel::SetTextLeft(int value) {
  textLeft_ = value;
  UpdateTextMetrics();
}

void TCustomVectorPanel::SetCaptionHeight(int value) {
  captionHeight_ = value;
  UpdateTextMetrics();
}

void TCustomVectorPanel::SetBadge(const String& value) {
  badge_ = value;
  UpdateTextMetrics();
}

TQuickFont* TCustomVectorPanel::BadgeFont() {
  // The copy is made only while badgeFont_ is empty, so resetting it makes the next call derive
  // the badge font afresh from QuickFont().
  if (!badgeFont_) {
    badgeFont_.reset(New<TQuickFont>());
    badgeFont_->AssignFont(*QuickFont());
    badgeFont_->SetHeight(QuickFont()->Height() - static_cast<float>(2 * DispMetrics().ScaleInt));
  }
  return badgeFont_.get();
}

void TCustomVectorPanel::UpdateTextMetrics() {
  const TDispMetrics& metrics = DispMetrics();
  const int line = metrics.ThinLineWidth;
  TRect rect;
  if (captionHeight_ > 0 || !Caption().empty() || Has(sbCollapsible)) {
    const int height = 2 * line + (captionHeight_ > 0 ? captionHeight_ : QuickFont()->RowHeight(1.3f));
    int width = 2 * line + Width();
    if (!Has(sbFullCaption)) {
      std::int32_t text = 0, badge = 0, unused = 0;
      QuickFont()->TextExtent(Caption(), text, unused, CaptionFlags);
      if (!badge_.empty()) {
        BadgeFont()->TextExtent(badge_, badge, unused, CaptionFlags);
        badge += metrics.ScaleFloor(24);
      }
      // The tab grows to the full width as the panel collapses.
      const int tab = RoundToInt(height * 0.65) + textLeft_ + text + badge;
      // With tab = 67 and a full width of 267, collapse_ = 0.5 gives 67 + 0.7 * 200 = 207. The
      // factor 1.4 makes the tab reach the full width at about 0.71, before the panel is closed.
      width = tab + RoundToInt(std::min(1.f, collapse_ * 1.4f) * static_cast<float>(width - tab));
    }
    // The rectangle starts one line outside the panel, so that its outer sides fall on the panel's
    // border. With a caption height of 20 and a line of 1, Bottom is 21, and ApplyCollapse
    // subtracts the line again to get 20.
    rect = {-line, -line, width - line, height - line};
  }
  const TRect before = std::exchange(captionRect_, rect);
  if (rect == before && collapse_ == 0) return InvalidateRect(rect);  // the text may have changed
  const TControlWatch self(this);
  // Padding and scroll bars start at the bottom of the caption, so they depend on this edge but
  // not on the width of the tab.
  if (rect.Bottom != before.Bottom) UpdateScrollers();
  if (self) Invalidate();
}

bool TCustomVectorPanel::IsOnCollapseZone(TPoint point) const {
  if (!Has(sbCollapsible) || point.Y >= captionRect_.Bottom - DispMetrics().LineWidth) return false;
  // The arrow zone at the right end is as wide as the caption is high. A collapsed panel reacts on
  // its whole caption, unless sbCollapseArrowOnly is set.
  return (collapsed_ && !Has(sbCollapseArrowOnly)) || point.X >= Width() - captionRect_.Bottom;
}

bool TCustomVectorPanel::IsOnFormSizer(TPoint point) const {
  const int side = DispMetrics().ScaleTextFloor(16);
  return Has(sbFormSizer) && point.X >= Width() - side && point.Y >= Height() - side;
}

// --- Collapse

void TCustomVectorPanel::SetCollapsed(bool value) {
  // While loading, only the flag is stored; the height and collapse_ stay as they are.
  if (std::exchange(collapsed_, value) == value || IsLoading()) return;
  if (!value) {
    SelectFirst();
  } else if (TCustomForm* form = GetParentForm(this)) {
    form->DefocusControl(this, false);
  }
  // Only a fully open panel has its true height. Storing it when the direction is reversed halfway
  // would make a partial height the new open one.
  if (collapse_ == 0) expandedHeight_ = Height();
  if (Showing() && FancyAnimationsLevel >= 2) {
    RegisterAnimation(AnimateCollapse, this);
  } else {
    collapse_ = value;
    ApplyCollapse();
  }
}

void TCustomVectorPanel::CollapseStep() {
  if (AnimateTowards(collapsed_, collapse_, 300, 200)) UnregisterAnimation(AnimateCollapse, this);
  // This comes last because handlers called from it may free the panel.
  ApplyCollapse();
}

void TCustomVectorPanel::ApplyCollapse() {
  const TControlWatch self(this);
  UpdateTextMetrics();
  if (!self) return;
  const int caption = captionRect_.Bottom - DispMetrics().ThinLineWidth;
  // With an open height of 220 and a caption of 20, collapse_ = 0.25 gives 220 - 50 = 170, and 1
  // gives exactly 20.
  const int height = expandedHeight_ - RoundToInt((expandedHeight_ - caption) * collapse_);
  {
    // Padding, height and slide change together. Aligning between these steps would size the
    // children for a mixed state.
    const auto lock = LockAlign();
    // Aligned and anchored children keep the size that they have in the open panel.
    if (!Has(sbAutoPadding)) Padding.SetMargin(3, Padding.Bottom() + height - Height());
    SetHeight(height);
    if (self) SlideChildren(Has(sbCollapseNoMoveChildren) ? 0 : RoundToInt(caption * collapse_));
  }
  // While the panel opens, this runs at each step, not just at the end.
  if (self && !collapsed_) OnExpanded(this);
}

/// Moves the children until they are `distance` pixels under the caption.
void TCustomVectorPanel::SlideChildren(int distance) {
  // slid_ holds the distance already applied, so only the difference is moved: from 5 to 12, the
  // children go up by 7. UpdatePadding reads slid_ too and needs the new value.
  const int up = distance - std::exchange(slid_, distance);
  if (up == 0) return;
  if (Has(sbAutoPadding)) {
    UpdatePadding();
  } else {
    Padding.SetBounds(Padding.Left(), Padding.Top() - up, Padding.Right(), Padding.Bottom() + up);
  }
  HideContentUnderCaption();
  ScrollChildren(this, 0, -up);
}

void TCustomVectorPanel::GetTabOrderList(std::vector<TWinControl*>& list) {
  if (!collapsed_) Super::GetTabOrderList(list);
}

void TCustomVectorPanel::CollapseSiblings() {
  if (!Has(sbCollapseOtherPanels) || !Parent()) return;
  for (TWinControl* sibling : DeletionSafeList(Parent()->WinControlList())) {
    auto* panel = dynamic_cast<TCustomVectorPanel*>(sibling);
    if (panel && panel != this && panel->Has(sbCollapsible)) panel->SetCollapsed(true);
  }
}

// --- The mouse

void TCustomVectorPanel::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  StopInertia();
  if (!self) return;
  const TPoint point{x, y};
  if (IsOnCollapseZone(point) && (button == mbLeft || (button == mbRight && Has(sbCollapseOtherPanels)))) {
    // The left button toggles. The right button only opens, and then closes the siblings even if
    // this panel was open already.
    SetCollapsed(button == mbLeft && !collapsed_);
    if (self && !collapsed_) CollapseSiblings();
    return;
  }
  auto* form = dynamic_cast<TVectorForm*>(GetParentForm(this));
  if (button == mbLeft && IsOnFormSizer(point) && form) {
    return form->BeginDrag(this, shift, x, y, TFormEdge::BottomRight);
  }
  Super::MouseDown(button, shift, x, y);
  if (!self || !Has(sbPan) || GetCaptureControl()) return;
  if (button == mbMiddle) return BeginPan(x, y);
  if (button != mbX1 && button != mbX2) return;
  const TScrollAxis axis = Scrolls(VerticalAxis) && !(shift & ssAlt) ? VerticalAxis : HorizontalAxis;
  // The side buttons press an arrow of the scroll bar, wherever the mouse is.
  if (Scrolls(axis)) ScrollBar(axis)->MouseDown(button, shift, 0, 0);
}

void TCustomVectorPanel::MouseMove(TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseMove(shift, x, y);
  if (!self) return;
  if (panning_) {
    // The origin is a point of the content. Pressed at x = 40 with the content scrolled by 100 it
    // is 140, so moving the mouse to 30 scrolls to 110.
    ScrollTo(HorizontalAxis, panOrigin_.X - x, smAnimate | smDrag);
    if (self) ScrollTo(VerticalAxis, panOrigin_.Y - y, smAnimate | smDrag);
    return;
  }
  constexpr TCursor collapseCursor = 207;
  const TPoint point{x, y};
  ShowOwnCursor(IsOnCollapseZone(point) ? collapseCursor : IsOnFormSizer(point) ? crSizeNWSE : cursor_);
}

void TCustomVectorPanel::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
  const TControlWatch self(this);
  Super::MouseUp(button, shift, x, y);
  if (self) EndPan();
}

void TCustomVectorPanel::ShowOwnCursor(TCursor value) {
  // The flag is set just while SetCursor runs and marks the change as coming from MouseMove, which
  // goes back to cursor_ outside the zones.
  const During own(showsOwnCursor_, true);
  SetCursor(value);
}

}  // namespace meshlo
