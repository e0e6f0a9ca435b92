#include <algorithm>

#include "platform/Numbers.h"
#include "raster/SystemColors.h"
#include "toolkit/buttons/CellSelector.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TSwitchSelector)

std::span<const Property> TSwitchSelector::Published() {
  static constexpr Property list[] = {PublishedField<&TSwitchSelector::Captions>("Captions")};
  return list;
}

void TSwitchSelector::Create(TComponent* owner) {
  Super::Create(owner);
  SetTransparent(true);  // because the ends of the rail are round
}

void TSwitchSelector::SetGrid(int cols, int rows) {
  cols = std::min(cols, 2);
  Super::SetGrid(cols, cols > 1 ? 1 : rows);
}

void TSwitchSelector::SetBorderColor(TColor value) {
  if (std::exchange(borderColor_, value) != value) Invalidate();
}

TSwitchSelector::TRail TSwitchSelector::GetRail() const {
  const double size = CellHeight();
  const double left = Horizontal() || CaptionAlign == tlaRight ? 0 : Width() - size;
  const double length = Horizontal() ? Width() : size * NumRows();
  return {size, left, size / 2, std::max(size / 2, length - size / 2)};
}

void TSwitchSelector::PaintBackground() {
  const TRail rail = GetRail();
  if (OnPaint) {
    OnPaint(this);
  } else {
    PaintRail(rail);
  }
  PaintCells();
}

void TSwitchSelector::PaintRail(const TRail& rail) {
  TDIB& image = *QuickCanvas().DIB;
  const auto layer = [&](TColor color, double inset) {
    const int radius = RoundToInt(rail.Size / 2 - inset), edge = RoundToInt(inset);
    const int left = RoundToInt(rail.Left), size = RoundToInt(rail.Size),
              length = RoundToInt(rail.Last + rail.Size / 2);
    const TRect area{left, 0, left + (Horizontal() ? length : size), Horizontal() ? size : length};
    image.FillRoundRect(Grown(area, -edge), radius, PixelOf(color), 256);
  };
  layer(borderColor_, 0);
  layer(Color(), std::max<double>(DispMetrics().LineWidth, std::nearbyint(rail.Size * 0.05)));
}

void TSwitchSelector::PaintCell(int index, const TCellInfo& cell) {
  if (OnPaintCell) return Super::PaintCell(index, cell);
  TDIB& image = *QuickCanvas().DIB;
  const TRail rail = GetRail();
  const TPixel color = QuickFont()->GetPixelColor();
  const double size = rail.Size;
  const TRect& r = cell.Rect;

  if (index >= 0 && index < Captions.Count() && (!Horizontal() || cell.Level > 0)) {
    // The captions are beside a vertical switch. In a horizontal one, the caption is in the part of the rail that the
    // lever leaves free.
    TRectD place{size * 1.25, double(r.Top), double(Width()), double(r.Bottom)};
    if (Horizontal()) {
      place.Left = index == 0 ? size : 0;
      place.Right = index == 0 ? Width() - size / 4 : Width() - size;
      if (index > 0) place.Left = size / 4;
    } else if (CaptionAlign == tlaLeft) {
      place.Left = 0;
      place.Right = rail.Left;
    }
    const int alpha = Horizontal() ? RoundToInt(cell.Level * 256) : 256;
    image.DrawTextRectF(*QuickFont(), Captions[index], place,
                        (Horizontal() ? TextHCenter : TextLeft) | TextVCenterCapitals | TextNoAccelerator, color,
                        alpha);
  }
  if (cell.Level <= 0) return;
  const double along = !Horizontal() ? (r.Top + r.Bottom) / 2.0 : index == 0 ? rail.First : rail.Last;
  // FillCircleAA counts from the centers of pixels.
  const float x = float((Horizontal() ? along : rail.Left + size / 2) - 0.5);
  const float y = float((Horizontal() ? size / 2 : along) - 0.5);
  const TPixel lever = Options() & seShowDisabled ? ColorAddBrightness(color, -48) : color;
  image.FillCircleAA(lever, x, y, 0, float(size * 0.375), 0.8f * cell.Level);
  image.FillCircleAA(lever, x, y, float(size / 3), float(size * 0.375), cell.Level);
}

}  // namespace meshlo
