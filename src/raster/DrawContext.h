#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "bindings/abi/PaintContext.h"
#include "raster/Types.h"

namespace meshlo {

/// Pixels to draw from, with colours premultiplied by alpha.
struct TImageSource {
  const std::uint8_t* Pixels = nullptr;
  std::int32_t Width = 0;
  std::int32_t Height = 0;
  std::int32_t Stride = 0;
  int BytesPerPixel = 4;     // 4 red, green, blue, alpha; 3 without alpha; 1 grey
  bool Opaque = false;       // the fourth byte is not looked at
  TColor KeyColor = clNone;  // pixels of exactly this colour are left out
};

/// Draws on the pixels of a paint context, y down, with a state that can be saved and restored. Of a view only what is
/// to be painted is written to: the rest belongs to views in front of it, or lies outside of its window.
class TDrawContext {
 public:
  explicit TDrawContext(const TPaintContext& target);

  void SaveState() { saved_.push_back(state_); }
  void RestoreState();

  void SetStrokeColor(TColor rgb, float alpha);
  /// Applies to everything that is drawn.
  void SetAlpha(float alpha) { state_.Alpha = alpha; }
  void ClipTo(const TRect& rect) { state_.Clip = Intersection(state_.Clip, rect); }
  void SetInterpolation(bool smooth) { state_.Smooth = smooth; }
  void SetAntialias(bool on) { state_.Antialias = on; }

  /// One unit wide with square ends.
  void StrokeLine(double x1, double y1, double x2, double y2);
  /// The outermost pixels of the rectangle.
  void StrokeRectOutline(const TRect& rect);
  void ClearRect(const TRect& rect);
  /// The whole image stretched into the rectangle.
  void DrawImage(const TImageSource& image, const TRect& dest);

 private:
  struct State {
    TRect Clip;
    float Alpha = 1;
    std::array<float, 4> Stroke = {0, 0, 0, 1};  // red, green, blue, alpha
    bool Smooth = true;
    bool Antialias = true;
  };

  void CoverPixel(int x, int y, float coverage);
  /// Runs the code with the clip cut to each part of the target in turn.
  template <class Draw>
  void InEachPart(Draw draw);
  void DrawLine(double x1, double y1, double x2, double y2);
  void DrawImagePart(const TImageSource& image, const TRect& dest);

  TPaintContext target_;
  std::vector<TRect> parts_;  // do not overlap
  State state_;
  std::vector<State> saved_;
};

}  // namespace meshlo
