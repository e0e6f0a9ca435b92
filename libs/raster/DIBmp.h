#pragma once

#include "raster/DIB.h"

namespace meshlo {

enum class TDIBmpDrawMode : std::uint8_t { dmNormal, dmTransparent, dmBlend, dmAlphaBlend };

/// An image that holds a row of equal cells, for the states of a button or a set of glyphs.
class TDIBmp : public TDIB {
  MESHLO_CLASS(TDIBmp, TDIB)
 public:
  static std::span<const Property> Published();

  TDIBmpDrawMode DrawMode = TDIBmpDrawMode::dmNormal;

  void Assign(TPersistent* source) override;

  /// The number of cells or, if negative, minus the width of a cell. 0 means that there are no cells.
  std::int32_t CellCountOrWidth() const { return count_; }
  void SetCellCountOrWidth(std::int32_t value);
  std::int32_t GetCellCount() const;
  std::int32_t GetCellWidth() const;
  /// An index below 1 is minus the cell's left edge in pixels.
  TRect GetCellRect(std::int32_t index) const;
  /// Returns the position of the cell, with its width and height in Right and Bottom.
  TRect GetCellPosAndSize(std::int32_t index) const;

 protected:
  std::vector<TRect> Cells() const override;
  void CellsScaled(std::int32_t cellWidth) override;

 private:
  std::int32_t count_ = 1;
};

}  // namespace meshlo
