/*
 * Covers the setup, message handling, scaling and look of a panel with scroll bars and a caption.
 * Setters store their value and then run the update that depends on it, such as the border width
 * or the transparency, before repainting. Several steps can run handlers that free the panel, so a
 * TControlWatch is tested before members are used again. The focus glow runs on its own: a focus
 * change registers an animation, whose steps move focus_ until it reaches its target.
 */
#include "toolkit/scrolling/VectorPanel.h"

#include <algorithm>

#include "raster/SystemColors.h"
#include "toolkit/look/AnimationTimer.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TCustomVectorPanel)

void TCustomVectorPanel::Create(TComponent* owner) {
  Super::Create(owner);
  ControlStyle |= csAcceptsControls;
  QuickFont();
  scrollerColor_ = Color();
}

void TCustomVectorPanel::Destroy() {
  Super::Destroy();
  badgeFont_.reset();
}

void TCustomVectorPanel::Loaded() {
  Super::Loaded();
  UpdateBorderWidth();
  UpdateTextMetrics();
  const TControlWatch self(this);
  for (const TScrollAxis axis : {HorizontalAxis, VerticalAxis}) {
    if (self) UpdateBar(axis);
  }
  // The flag may have been set during loading, before the bars and the caption were ready. It is
  // cleared first so that SetCollapsed(true) sees a change from open to collapsed.
  if (!self || !std::exchange(collapsed_, false)) return;
  SetCollapsed(true);
}

void TCustomVectorPanel::Dispatch(TMessage& message) {
  switch (message.Msg) {
    case WM_SETFOCUS:
    case WM_KILLFOCUS: {
      const TControlWatch self(this);
      Super::Dispatch(message);
      if (self) FocusChanged();
      return;
    }
    case CN_KEYDOWN:
    case CN_KEYUP:
      if (Has(sbForwardKeys) && Parent()) {
        message.Result = Parent()->Perform(message.Msg, message.WParam, message.LParam);
        // A nonzero result means that the parent has used the key, so the panel must not handle it
        // again.
        if (message.Result != 0) return;
      }
      return Super::Dispatch(message);
    case CM_COLORCHANGED:
      Super::Dispatch(message);
      return Invalidate();
    case CM_FONTCHANGED:
    case CM_TEXTCHANGED:
      Super::Dispatch(message);
      return UpdateTextMetrics();
    case CM_CURSORCHANGED:
      // Remembers only cursors set from outside. While the panel shows its own cursor, the message
      // comes from that change and must not overwrite the one to return to.
      if (!showsOwnCursor_) cursor_ = Cursor();
      return Super::Dispatch(message);
    case CM_CONTROLCHANGE: {
      auto* child = reinterpret_cast<TControl*>(message.WParam);
      // The child is being removed, so the pointers to it must go before they dangle.
      if (!message.LParam) {
        std::erase(disabledChildren_, child);
        for (TAxis& axis : axes_) {
          if (axis.Bar == child) axis.Bar = nullptr;
        }
      }
      Super::Dispatch(message);
      // A new child would otherwise lie over the scroll bars. Children with qoNoScroll don't
      // trigger this.
      if (!(GetQuickOptionsOf(child) & qoNoScroll)) {
        for (const TAxis& axis : axes_) {
          if (axis.Bar) axis.Bar->BringToFront();
        }
      }
      return;
    }
    default:
      return Super::Dispatch(message);
  }
}

void TCustomVectorPanel::ChangeScale(int m, int d) {
  if (m == d) return Super::ChangeScale(m, d);
  const TControlWatch self(this);
  const auto scale = [m, d](int& length) { length = MulDiv(length, m, d); };
  // The children must be scaled at scroll position 0.
  std::array<int, 2> positions{};
  for (const TScrollAxis axis : {HorizontalAxis, VerticalAxis}) {
    TAxis& a = axes_[axis];
    // Takes the target from the bar, not the position shown, so a scroll in progress isn't cut
    // short. It is saved in the new scale: 100 becomes 150 when scaling by 144/96.
    positions[axis] = MulDiv(a.Bar ? a.Bar->Position() : 0, m, d);
    if (Has(sbScrollChildren)) ScrollTo(axis, 0, 0);
    if (!self) return;
    scale(a.Size);
    // A Max of -1 stands for no scroll bar and must not be scaled.
    if (a.Max >= 0) scale(a.Max);
  }
  // Brings the children back from under the caption, so that they too are scaled from their real
  // places. ApplyCollapse restores the collapsed state below.
  SlideChildren(0);
  scale(textLeft_);
  scale(captionHeight_);
  scale(expandedHeight_);
  Super::ChangeScale(m, d);
  if (!self) return;
  badgeFont_.reset();
  UpdateBorderWidth();
  UpdateTextMetrics();
  if (self && collapse_ > 0) ApplyCollapse();
  for (const TScrollAxis axis : {HorizontalAxis, VerticalAxis}) {
    if (self) UpdateBar(axis);
    // Has to follow UpdateBar, since the position is kept inside the range, which must already be
    // the scaled one.
    if (self) ScrollTo(axis, positions[axis], smKeepInside);
  }
}

void TCustomVectorPanel::Resize() {
  const TControlWatch self(this);
  UpdateScrollers();
  if (self) UpdateTextMetrics();
  if (self) Super::Resize();
}

void TCustomVectorPanel::SetScrollOptions(TQuickScrollBoxOptions value) {
  if (std::exchange(options_, value) == value) return;
  const TControlWatch self(this);
  UpdateTransparency();
  UpdateTextMetrics();
  if (self) UpdateScrollers();
  if (self) Realign();
  if (self) Invalidate();
}

// --- Looks

void TCustomVectorPanel::UpdateBorderWidth() {
  const TDispMetrics& metrics = DispMetrics();
  int width = metrics.ThinLineWidth * BorderLineCount(borderStyle_);
  // The glow needs more room than the border lines: at scale 1 at least 3 pixels, even with a
  // single line.
  if (style_ == psSoberFocus) width = std::max(width, metrics.ScaleFloor(2) + metrics.ThinLineWidth);
  if (width == borderWidth_) return;
  // The border lies outside the bounds, and GetRepaintRect depends on borderWidth_. The first call
  // therefore repaints the old border area, the second one the new.
  Invalidate();
  borderWidth_ = width;
  InvalidateParentPaintList(this);
  Invalidate();
}

void TCustomVectorPanel::SetStyle(TVectorPanelStyle value) {
  style_ = value;
  SetQuickOption(qoNoOwnPaint, value == psNoPaint);
  InvalidateParentPaintList(this);
  UpdateBorderWidth();
  Invalidate();
}

void TCustomVectorPanel::SetBorderStyle(TQuickBorderStyle value) {
  borderStyle_ = value;
  UpdateBorderWidth();
  UpdateScrollers();
  Invalidate();
}

void TCustomVectorPanel::UpdateTransparency() {
  const bool transparent = alpha_ < 256 && !Has(sbParentAlphaAlt);
  if (transparent == Transparent()) return;
  SetTransparent(transparent);
  InvalidateParentPaintList(this);
}

void TCustomVectorPanel::SetAlpha(int value) {
  if (std::exchange(alpha_, value) == value) return;
  UpdateTransparency();
  Invalidate();
}

void TCustomVectorPanel::SetGradColor(TColor value) {
  gradColor_ = value;
  Invalidate();
}

void TCustomVectorPanel::SetCaptionDarken(int value) {
  captionDarken_ = value;
  Invalidate();
}

void TCustomVectorPanel::SetBorderDarken(int value) {
  borderDarken_ = value;
  Invalidate();
}

void TCustomVectorPanel::SetFocusColor(TColor value) {
  focusColor_ = value;
  Invalidate();
}

TColor TCustomVectorPanel::GetBackgroundColor() {
  const TColor32 color = RGBOf(Color());
  if (!Transparent()) return static_cast<TColor>(color);
  const TColor32 behind = RGBOf(GetParentBackgroundColor(this));
  // SetAlpha stores any value, so the range is enforced here. An alpha of 128 mixes the panel's
  // color and the parent's half and half.
  return static_cast<TColor>(BlendColors(color, behind, std::clamp(alpha_, 0, 256)));
}

TRect TCustomVectorPanel::GetRepaintRect() {
  // A panel of 100 by 50 with a border of 3 repaints from -3 to 103 and from -3 to 53.
  return {-borderWidth_, -borderWidth_, Width() + borderWidth_, Height() + borderWidth_};
}

TRect TCustomVectorPanel::GetOpaqueRect() {
  const TRect rect = Super::GetOpaqueRect();
  const bool framed = (style_ == psSober || style_ == psSoberFocus) && borderStyle_ != TQuickBorderStyle::bsNone;
  const int line = DispMetrics().ThinLineWidth;
  // Only one thin line around the bounds counts as opaque, even where borderWidth_ is larger to
  // make room for the glow. An empty rectangle from the base class stays empty.
  return rect.Empty() || !framed ? rect : TRect{-line, -line, Width() + line, Height() + line};
}

// --- Focus

void TCustomVectorPanel::FocusChanged() {
  // A panel that is being destroyed must not register, as the animation would keep a pointer to
  // it.
  if (style_ == psSoberFocus && !IsDestroying()) RegisterAnimation(AnimateFocus, this);
}

void TCustomVectorPanel::SetKeepFocusLook(bool value) {
  keepFocusLook_ = value;
  FocusChanged();
}

void TCustomVectorPanel::FocusStep() {
  const bool lit = keepFocusLook_ || Focused();
  // Moves focus_ one step towards 1 or 0 and ends the animation on arrival. The target is read
  // anew at each step, so a focus change halfway simply reverses the glow.
  if (AnimateTowards(lit, focus_, 300, 300)) UnregisterAnimation(AnimateFocus, this);
  Invalidate();
}

}  // namespace meshlo
