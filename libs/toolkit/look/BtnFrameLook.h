#pragma once

#include <optional>

#include "toolkit/look/BtnFrames.h"

namespace meshlo {

constexpr TQuickBorderStyleEx AnyDoubleBorder = bsxDouble | bsxDoubleAlt | bsxDoubleOutline;

/// The colors and widths of a vector frame in one state. From the outside in, a frame consists of the lines of its
/// border, a shaded band along the edge of the face, and the face.
class BtnFrameLook {
 public:
  /// `info` must outlive this object.
  explicit BtnFrameLook(const TBtnFrameInfo& info);

  // OnlyContent paints nothing, but sets the content rectangle as usual.
  enum { Nothing, OnlyContent, All } Extent = All;

  TColor32 Face = 0, Back = 0;
  float Light = 0;                      // how strongly shades affect the face, see LightOf
  float TopShade = 0, BottomShade = 0;  // brightness of the band, relative to the face
  float Highlight = 0;                  // brightness added to the face
  float Inset = 0;                      // width of the band; 0 for a plain face
  int Room = 0;                         // width reserved for the border
  bool BlackFill = false;               // fills the whole frame with black first, instead of a border
  std::optional<TColor32> Border, BorderTop;
  float BorderWidth = 0;
  float BorderDrop = 0;  // how far the outer ring of a double border is moved down, like a shadow

  /// Returns how strongly shades affect a color: 0 for black, 3.835 for white.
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
  int faceContrast_ = 60, backContrast_ = 60;  // minimum contrast of the border to the face and background, in 1/256
};

inline TColor32 WithAlpha(TColor32 color, int alpha) { return (color & 0xFFFFFF) | static_cast<TColor32>(alpha) << 24; }
inline TColor32 Opaque(TColor32 color) { return color | 0xFF000000; }

}  // namespace meshlo
