#pragma once

#include "toolkit/painting/QuickGraphicControl.h"

namespace meshlo {

enum TVectorBevelStyle : std::uint8_t {
  VB_Single,  // draws nothing
  VB_OpaqueSingle,
  VB_Plain,
  VB_ShadowSplit_Up,  // a line at the bottom with a shadow above it
  VB_ShadowSplit_Down,
  VB_PlainRounded,
  VB_OpaqueDouble,
  VB_OpaqueDoubleRounded,
  VB_OpaqueSingleRounded,
  VB_PlainRoundedTop,
  VB_PlainRoundedBottom,
  VB_PlainRoundedGradient,
};

/// A decoration in the control's color: a frame, a plate or a soft line. Ignores the mouse.
class TVectorBevel : public TQuickGraphicControl {
  MESHLO_CLASS(TVectorBevel, TQuickGraphicControl)
 public:
  using Super::Create;
  void Create(TComponent* owner) override;

  TVectorBevelStyle Style() const { return style_; }
  void SetStyle(TVectorBevelStyle value);
  void PaintBackground() override;

 private:
  void PaintShadowSplit(TDIB& image, TPixel color);

  TVectorBevelStyle style_ = VB_OpaqueSingle;
};

}  // namespace meshlo
