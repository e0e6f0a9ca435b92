#pragma once

#include <optional>

#include "toolkit/look/BtnFrames.h"

namespace meshlo {

constexpr TQuickBorderStyleEx AnyDoubleBorder = bsxDouble | bsxDoubleAlt | bsxDoubleOutline;
constexpr double FrameOverlap = 0.70710678118;  // of neighbouring bands, hides the seam between them

/// The colours and widths of a vector frame in one state: from the outside in, the border's lines, a band of light
/// along the edge of the face, the face.
class BtnFrameLook {
 public:
  /// `info` must stay as long as the look.
  explicit BtnFrameLook(const TBtnFrameInfo& info);

  enum { Nothing, OnlyContent, All } Extent = All;  // what there is to paint, or to make room for

  TColor32 Face = 0, Back = 0;
  float Light = 0;                      // see LightOf, of the face
  float TopShade = 0, BottomShade = 0;  // of the band
  float Highlight = 0;                  // of the face
  float Inset = 0;                      // width of the band; without one the face is plain
  int Room = 0;                         // for the border
  bool BlackFill = false;               // under everything, in place of a border
  std::optional<TColor32> Border, BorderTop;
  float BorderWidth = 0;
  float BorderDrop = 0;  // the outer ring of a double border lies lower, like a shadow

  /// How much a shade changes a colour: 0 for black, 3.835 for white.
  static float LightOf(TColor32 color);
  TColor32 Shaded(double amount) const;

 private:
  void ChooseColors();
  void ChooseStyle();
  void ChooseShades();
  void ChoosePad();
  void ChooseOutline();
  void ChooseBorder();
  bool Has(TQuickBorderStyleEx flags) const { return (info_.BorderEx & flags) != 0; }
  bool Pressed() const { return down_ > 0; }
  TBtnFrameStyle Style() const { return info_.Style; }

  const TBtnFrameInfo& info_;
  const float down_, line_;
  int faceContrast_ = 60, backContrast_ = 60;  // of the border, at least, in 1/256
};

inline TColor32 WithAlpha(TColor32 color, int alpha) { return (color & 0xFFFFFF) | static_cast<TColor32>(alpha) << 24; }
inline TColor32 Opaque(TColor32 color) { return color | 0xFF000000; }

}  // namespace meshlo
