#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "bindings/abi/GlyphFont.h"
#include "raster/DIB.h"
#include "raster/QuickFont.h"
#include "support/Paths.h"
#include "toolkit/look/DispMetrics.h"

namespace meshlo::testing {

constexpr TPixel Paper = 0xFF2B3036;

/// Returns whether a part of the image contains a pixel of another color.
inline bool ShowsAnything(const TDIB& image, const TRect& area, TPixel background) {
  for (int y = area.Top; y < area.Bottom; ++y) {
    for (int x = area.Left; x < area.Right; ++x) {
      if (image.GetPixel(x, y) != background) return true;
    }
  }
  return false;
}

/// A picture for visual inspection. It consists of cells with captions, filled from left to right. A check fails if a
/// cell stays empty.
class Sheet {
 public:
  Sheet(const char* name, float scale, int columns, int cellWidth, int cellHeight, int cells)
      : name_(name), columns_(columns), width_(cellWidth), height_(cellHeight) {
    metrics_.SetSinglePPI(static_cast<int>(96 * scale));
    const int rows = (cells + columns - 1) / columns;
    image_ = TDIB::CreateDIB(S(columns * cellWidth), S(rows * cellHeight));
    image_->FillRectAlpha(image_->BoundsRect(), Paper);
    caption_->SetName("P_Small");
    caption_->SetHeight(metrics_.ScaleFloat(9));
  }
  ~Sheet() {
    const std::string folder = BinDir() + "/pictures";
    std::filesystem::create_directories(folder);
    image_->SaveToFile(ToUtf16(folder + "/" + name_ + "-" + std::to_string(metrics_.GraphicsPPI) + ".png"));
  }

  int S(float length) const { return metrics_.ScaleFloor(length); }
  TDispMetrics& Metrics() { return metrics_; }

  /// Fills the next cell. `draw(image, area)` gets the cell's area without the caption.
  template <class Draw>
  void Cell(StringView caption, Draw draw) {
    const int left = S(count_ % columns_ * width_), top = S(count_ / columns_ * height_);
    ++count_;
    TRect area = {left, top, left + S(width_), top + S(height_ - 14)};
    TRect below = {area.Left + 2, area.Bottom, area.Right - 2, area.Bottom + S(14)};
    image_->DrawTextRect(*caption_, caption, below, TextHCenter | TextVCenter | TextNoAccelerator | TextEndEllipsis,
                         0xFF8A949E);
    area = Grown(area, -S(6));
    draw(*image_, area);
    EXPECT_TRUE(ShowsAnything(*image_, area, Paper)) << ToUtf8(caption);
  }

 private:
  std::string name_;
  int columns_, width_, height_, count_ = 0;
  TDispMetrics metrics_;
  Owned<TDIB> image_;
  Owned<TQuickFont> caption_{New<TQuickFont>()};
};

}  // namespace meshlo::testing
