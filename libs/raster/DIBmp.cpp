/*
 * Divides an image into a row of cells according to one signed number, count_: a number of cells,
 * minus a cell width, or 0 for none.
 */
#include "raster/DIBmp.h"

#include <cmath>

namespace meshlo {

MESHLO_DEFINE_CLASS(TDIBmp)

namespace {

/// Rounds up to an integer. With double precision, integers stay as they are.
std::int32_t Ceiling(double value) { return static_cast<std::int32_t>(std::lrint(value + 0.49999996)); }

}  // namespace

std::span<const Property> TDIBmp::Published() {
  static constexpr Property list[] = {
      PublishedProperty<&TDIBmp::CellCountOrWidth, &TDIBmp::SetCellCountOrWidth>("ILCount"),
      PublishedField<&TDIBmp::DrawMode>("DrawMode")};
  return list;
}

// Other sources leave the cell setting and DrawMode as they are.
void TDIBmp::Assign(TPersistent* source) {
  if (auto* image = dynamic_cast<TDIBmp*>(source)) {
    count_ = image->count_;
    DrawMode = image->DrawMode;
  }
  Super::Assign(source);
}

void TDIBmp::SetCellCountOrWidth(std::int32_t value) {
  count_ = value;
  Changed(this);
}

// The division drops an incomplete last cell: a width of 50 with cells of 16 gives 3.
std::int32_t TDIBmp::GetCellCount() const { return count_ >= 0 ? count_ : GetWidth() / -count_; }

std::int32_t TDIBmp::GetCellWidth() const {
  if (count_ == 0) return 0;
  return count_ > 0 ? Ceiling(double(GetWidth()) / count_) : -count_;
}

TRect TDIBmp::GetCellRect(std::int32_t index) const {
  std::int32_t left = -index;
  // A width of 10 with 3 cells gives left edges 0, 4 and 7 and a cell width of 4. The last cell
  // would end at 11, so Cells cuts it to the image.
  if (index > 0) left = count_ > 0 ? Ceiling(double(GetWidth()) / count_ * index) : index * -count_;
  return {left, 0, left + GetCellWidth(), GetHeight()};
}

TRect TDIBmp::GetCellPosAndSize(std::int32_t index) const {
  return {GetCellRect(index).Left, 0, GetCellWidth(), GetHeight()};
}

std::vector<TRect> TDIBmp::Cells() const {
  std::vector<TRect> cells;
  for (std::int32_t i = 0; i < GetCellCount(); ++i) cells.push_back(Intersection(GetCellRect(i), BoundsRect()));
  return cells;
}

void TDIBmp::CellsScaled(std::int32_t cellWidth) {
  // A number of cells stays valid when the image is scaled; only a width must follow.
  if (count_ < 0) count_ = -cellWidth;
}

}  // namespace meshlo
