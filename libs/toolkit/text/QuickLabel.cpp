#include "toolkit/text/QuickLabel.h"

#include <cmath>
#include <utility>

#include "platform/Numbers.h"
#include "raster/SystemColors.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TQuickLabel)

namespace {

constexpr double FarAway = 0x100000;

}  // namespace

void TQuickLabel::Create(TComponent* owner) {
  Super::Create(owner);
  QuickFont();
  SetBounds(0, 0, 64, 16);
  SetOptions(loAutoSize);
}

void TQuickLabel::Dispatch(TMessage& message) {
  Super::Dispatch(message);
  if (message.Msg != CM_FONTCHANGED && message.Msg != CM_TEXTCHANGED) return;
  Invalidate();
  AdjustBounds();
}

void TQuickLabel::Loaded() {
  Super::Loaded();
  AdjustBounds();
}

void TQuickLabel::Resize() {
  const TControlWatch self(this);
  Super::Resize();
  if (self) UpdateTextRect();
}

void TQuickLabel::ChangeScale(int m, int d) {
  const TControlWatch self(this);
  {
    const DeletionSafeDuring fixed(this, options_, TQuickLabelOptions(options_ & ~(loAutoSize | loAutoWidth)));
    Super::ChangeScale(m, d);
  }
  if (self) AdjustBounds();
}

void TQuickLabel::SetStyle(TQuickLabelStyle value) {
  if (std::exchange(style_, value) == value) return;
  UpdateTransparent();
  Invalidate();
}

/// A label with round corners is transparent, too, because it does not cover its corners.
void TQuickLabel::UpdateTransparent() { SetTransparent((options_ & loTransparent) || style_ != QL_Square); }

void TQuickLabel::SetAlignment(TAlignment value) {
  if (std::exchange(alignment_, value) != value) SetOptions(options_);
}

void TQuickLabel::SetOptions(TQuickLabelOptions value) {
  options_ = value;
  UpdateTransparent();
  SetSolid(!(value & loNoClicks));
  if (value & loHCenter) alignment_ = taCenter;

  textFlags_ = TextNoAccelerator | (alignment_ == taCenter         ? TextHCenter
                                    : alignment_ == taRightJustify ? TextRight
                                                                   : TextLeft);
  if (value & loWordWrap) textFlags_ |= TextWordBreak;
  if (value & loEndEllipsis) textFlags_ |= TextEndEllipsis;
  if (value & loPathEllipsis) textFlags_ |= TextMidEllipsis;
  if (value & loVCenterUpper) {
    textFlags_ |= TextVCenterCapitals;
  } else if (value & loVCenter) {
    textFlags_ |= TextVCenter;
  }
  if ((value & loKeepInside) && alignment_ != taCenter) textFlags_ |= TextKeepInside;
  Invalidate();
  AdjustBounds();
}

void TQuickLabel::AdjustBounds() {
  if (IsLoading() || QuickFont()->Name().empty()) return UpdateTextRect();
  if (SizesItself()) {
    int width = 0, height = 0;
    QuickFont()->TextExtent(Caption(), width, height,
                            TextReturnRect | TextReturnCovered | TextNoAccelerator | (textFlags_ & TextKeepInside));
    if (!(options_ & loAutoSize)) {
      height = Height();
    } else if (options_ & loShowDisabled) {
      ++height;
    }
    const int wider = width - Width();
    const int left = Left() - (alignment_ == taRightJustify ? wider : alignment_ == taCenter ? wider / 2 : 0);
    const TControlWatch self(this);
    SetBoundsAligning(this, left, Top(), width, height);
    if (!self) return;
  }
  UpdateTextRect();
}

TRect TQuickLabel::GetTextRect() {
  const TRect local = GetLocalRect(this);
  if (!SizesItself() || Caption().empty()) return {local.Left - 1, local.Top, local.Right + 1, local.Bottom};
  const std::uint32_t across = textFlags_ & TextHorizontalMask, down = textFlags_ & TextVerticalMask;
  TRectD text{across == TextLeft ? 0 : -FarAway, down == TextTop ? 0 : -FarAway,
              Width() + (across == TextRight ? 0 : FarAway), Height() + (down == TextBottom ? 0 : FarAway)};
  const std::uint32_t covered = options_ & loAutoSize ? TextReturnRect | TextReturnCovered : TextReturnCovered;
  QuickFont()->LayoutTextPositions(Caption(), text, textFlags_ | covered);
  // The text is drawn a pixel higher. Engraved text is drawn a second time, a pixel lower.
  const auto below = [](double v) { return static_cast<int>(std::floor(v)); };
  TRect rect{below(text.Left), below(text.Top) - !(options_ & loNoMoveUp), RoundUpToInt(text.Right),
             RoundUpToInt(text.Bottom) + !!(options_ & loShowDisabled)};
  if (!(options_ & loTransparent)) rect = Union(rect, local);
  return rect;
}

void TQuickLabel::UpdateTextRect() {
  const TRect rect = GetTextRect();
  if (rect == textRect_) return;
  Invalidate();  // the area painted so far
  textRect_ = rect;
  InvalidateParentPaintList(this);
  if (Parent()) InvalidateThroughHost(this);
}

void TQuickLabel::PaintPlate(TDIB& image, TPixel color) {
  const TRect rect = GetLocalRect(this);
  if (style_ == QL_Square) return image.FillRectAlpha(rect, color);
  const int radius = (style_ == QL_RoundedSubtle ? 2 : 4) * DispMetrics().LineWidth;
  const bool top = style_ != QL_RoundedBottom, bottom = style_ != QL_RoundedTop;
  image.FillRoundRect(rect, radius, color, 256, top, top, bottom, bottom);
}

void TQuickLabel::PaintBackground() {
  TDIB& image = *QuickCanvas().DIB;
  const TColor32 color = RGBOf(Color());
  if (!(options_ & loTransparent)) PaintPlate(image, SwapRedBlueOpaque(color));

  TRectD rect{0, 0, double(Width()), double(Height())};
  if (SizesItself()) {
    if (alignment_ == taRightJustify) rect.Left = -FarAway;
    if (alignment_ == taLeftJustify) rect.Right = FarAway;
  }
  if (options_ & loShowDisabled) --rect.Bottom;
  if (!(options_ & loNoMoveUp)) --rect.Top;
  if (!(options_ & loShowDisabled)) {
    return image.DrawTextRectF(*QuickFont(), Caption(), rect, textFlags_, QuickFont()->GetPixelColor(), CaptionAlpha);
  }
  TColor32 dark, light;
  MakeBevelColors(color, dark, light, 86, 60);
  TRectD lit{rect.Left + 2.0 / 3, rect.Top + 1, rect.Right + 2.0 / 3, rect.Bottom + 1};
  image.DrawTextRectF(*QuickFont(), Caption(), lit, textFlags_, SwapRedBlueOpaque(light), 256);
  image.DrawTextRectF(*QuickFont(), Caption(), rect, textFlags_, SwapRedBlueOpaque(dark), CaptionAlpha);
}

}  // namespace meshlo
