#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "bindings/abi/PaintContext.h"
#include "raster/Types.h"

namespace meshlo {

/// An image to draw. Its colors are premultiplied by alpha.
struct TImageSource {
  const std::uint8_t* Pixels = nullptr;
  std::int32_t Width = 0;
  std::int32_t Height = 0;
  std::int32_t Stride = 0;
  int BytesPerPixel = 4;     // 4: red, green, blue, alpha; 3: no alpha; 1: gray
  bool Opaque = false;       // the fourth byte is ignored
  TColor KeyColor = clNone;  // pixels of exactly this color are not drawn
};

/// Draws on the pixels of a paint context, with y pointing down and a state that can be saved and restored. If the
/// context has an update region, only pixels in it are changed: the others belong to views in front, or are outside the
/// window.
class TDrawContext {
 public:
  explicit TDrawContext(const TPaintContext& target);

  void SaveState() { saved_.push_back(state_); }
  void RestoreState();

  void SetStrokeColor(TColor rgb, float alpha);
  /// Sets the alpha of everything that is drawn.
  void SetAlpha(float alpha) { state_.Alpha = alpha; }
  void ClipTo(const TRect& rect) { state_.Clip = Intersection(state_.Clip, rect); }
  void SetInterpolation(bool smooth) { state_.Smooth = smooth; }
  void SetAntialias(bool on) { state_.Antialias = on; }

  /// Draws a line that is one unit wide and does not extend beyond its end points.
  void StrokeLine(double x1, double y1, double x2, double y2);
  /// Draws the outermost pixels of the rectangle.
  void StrokeRectOutline(const TRect& rect);
  void ClearRect(const TRect& rect);
  /// Draws the whole image, stretched into the rectangle.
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
  /// Calls `draw` for each part of the target, with the clip rectangle reduced to this part.
  template <class Draw>
  void ForEachPart(Draw draw);
  void DrawLine(double x1, double y1, double x2, double y2);
  void DrawImagePart(const TImageSource& image, const TRect& dest);

  TPaintContext target_;
  std::vector<TRect> parts_;  // rectangles that may be drawn on, without overlaps
  State state_;
  std::vector<State> saved_;
};

}  // namespace meshlo
