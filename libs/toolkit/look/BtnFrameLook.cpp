/*
 * Works out the colors and widths of a button frame from its style, its border flags and how far
 * it is pressed; it paints nothing. The constructor settles the face color first, because the
 * light value and then the shades and border colors are derived from it. ChooseStyle then sends
 * each style down one path: pads and outlines set their own measurements, while most others get
 * shades first and a border after that. The results stay in public fields for a painter to read.
 */
#include "toolkit/look/BtnFrameLook.h"

#include <algorithm>
#include <cmath>

#include "platform/Numbers.h"

namespace meshlo {

namespace {

float Single(double value) { return static_cast<float>(value); }

}  // namespace

BtnFrameLook::BtnFrameLook(const TBtnFrameInfo& info)
    : info_(info), down_(info.DownAmount), line_(info.Metrics->LineWidthF) {
  ChooseColors();
  ChooseStyle();
}

float BtnFrameLook::LightOf(TColor32 color) {
  // The factors are the usual luma weights 0.299, 0.587 and 0.114 divided by 256, with red in the
  // lowest byte. A gray of 128 gives 0.5 * 3.85 = 1.925.
  const auto byte = [color](int i) { return static_cast<double>(color >> 8 * i & 0xFF); };
  return Single((0.00116796875 * byte(0) + 0.00229296875 * byte(1) + 0.0004453125 * byte(2)) * 3.85);
}

// Starts from the current `Face`, so a style that changes the face must do so before it derives
// border colors from it.
TColor32 BtnFrameLook::Shaded(double amount) const { return ColorAddBrightness(Face, RoundToInt(amount)); }

void BtnFrameLook::ChooseColors() {
  Back = Opaque(info_.BackColor);
  Face = Opaque(info_.Color);
  if (Style() == FS_Pad && info_.Color2 != 0) {
    Face = 0;
    for (int shift = 0; shift < 24; shift += 8) {
      const auto byte = [shift](TColor32 color) { return static_cast<float>(color >> shift & 0xFF); };
      // Fades from Color2 to Color as the pad goes down. With channels of 40 and 200 and a
      // DownAmount of 0.25, this gives 30 + 50 = 80. The sum isn't clamped, so DownAmount has to
      // stay between 0 and 1.
      const float mixed = (1 - down_) * byte(info_.Color2) + down_ * byte(info_.Color);
      Face |= static_cast<TColor32>(RoundToInt(mixed)) << shift;
    }
    // Brightness replaces the mixed color, so a lit pad shows a brighter Color2 however far it is
    // pressed.
    if (info_.Brightness > 0) Face = ColorAddBrightness(info_.Color2, RoundToInt(info_.Brightness * 96));
    Face = Opaque(Face);
  } else if (Style() == FS_Pad2Color) {
    Face = 0xFF47423A;
  }
  Light = LightOf(Face);
}

void BtnFrameLook::ChooseStyle() {
  Inset = line_;
  Room = info_.Metrics->LineWidth;
  switch (Style()) {
    case FS_TitleBar:
      Inset = 0;
      Room = 0;
      return;
    case FS_Pad:
    case FS_PadSplit:
      // Returning here skips ChooseBorder, so a pad has a border even if BorderEx is 0.
      return ChoosePad();
    case FS_SoberOutline:
    case FS_SoberOutlineColor:
    case FS_SoberOutlineTransparent:
    case FS_SoberOutlineSwitch:
    case FS_SoberOutlineFill:
      return ChooseOutline();
    case FS_SoberPlainFadeIn:
      if (!Pressed()) Extent = OnlyContent;
      // The face fades in with the press: a DownAmount of 0.4 gives an alpha of 102.
      Face = WithAlpha(Face, RoundToInt(down_ * 255));
      Inset = 0;
      break;
    default:
      ChooseShades();
  }
  ChooseBorder();
}

void BtnFrameLook::ChooseShades() {
  // The band shades are multiplied by `Light` at the time of the call, while the highlight isn't.
  // A style that never calls this keeps shades of 0.
  const auto shades = [this](double highlight, double top, double bottom) {
    Highlight = Single(highlight);
    TopShade = Single(top * Light);
    BottomShade = Single(bottom * Light);
  };
  const int softContrast = Has(bsxGradient) ? 85 : 35;
  switch (Style()) {
    case FS_SoberCombo:
    case FS_DistinctArrow:
      shades(down_ * 16, down_ * 16 + 43.44, down_ * 16 + 19.7);
      faceContrast_ = backContrast_ = 50;
      break;
    case FS_SoberDarkBottom:
      faceContrast_ = softContrast;
      if (Pressed()) {
        shades(0, -18, -26);
        Inset = Single(Inset + line_ * 0.2);
      } else {
        shades(-5, 18.4, -22);
        Inset = std::max(Inset, 1.1f);
      }
      break;
    case FS_SoberFlat:
      if (Pressed()) {
        Face = Shaded(-5 * Light);
        faceContrast_ = 35;
      }
      shades(0, 0, Pressed() ? -14 : 14.4);
      break;
    case FS_SoberLight:
      Face = Shaded(10 * Light * down_);
      // Must come after the face is shaded and before the call below: the face uses the original
      // light, the band up to 1.5 times as much.
      Light *= down_ * 0.5f + 1;
      shades(0, 0, 14.4);
      break;
    case FS_SoberLightFill:
      Face = ColorScaleARGB(Face, RoundToInt(down_ * 128) + 256);
      Inset = 0;
      break;
    case FS_SoberGlass:
      Inset = Single(line_ - 0.60710678118);
      Face = Shaded(down_ * 20);
      shades(0, 0, 14.4);
      break;
    case FS_SoberPlain:
      Face = Shaded(-8 * down_ * Light);
      Inset = 0;
      break;
    case FS_DigiWheel:
    case FS_SoberSunken:
      shades(0, 0, -20);
      break;
    case FS_Channel:
    case FS_ChannelPulse:
      backContrast_ = 70;
      if (Pressed()) {
        shades(0, -20.4, -23.6);
        Inset = Single(Inset + line_ * 0.2);
      } else {
        shades(-5, 11.2, -19.4);
      }
      break;
    case FS_PanelTab:
      Inset = 0;
      if (!Pressed()) faceContrast_ = 43;
      break;
    case FS_ColorBtn:
      shades(0, 0, 14.4);
      break;
    case FS_Pad2Color:
      faceContrast_ = softContrast;
      shades(-5, 18.4, -22);
      Inset = std::max(Inset, 1.1f);
      break;
    default:
      if (Pressed()) {
        shades(0, -18, -22);
        faceContrast_ = 35;
        Inset = Single(Inset + line_ * 0.1);
      } else {
        shades(-5, 18.4, -6);
      }
  }
}

void BtnFrameLook::ChoosePad() {
  // Rounded to whole pixels: a line of 1 stays 1, and a line of 3 gives 2.4 and so 2.
  BorderWidth = std::nearbyint(line_ * 0.8f);
  if (Has(AnyDoubleBorder)) {
    const TRectF& r = info_.Rect;
    const float size = std::max(r.Right - r.Left, r.Bottom - r.Top);
    Inset = std::nearbyint((size - line_) * 0.04f) + line_;
    Border = Shaded(-(down_ * 18 + 6) * Light);
  } else {
    // Only a border thinner than the line makes the band grow when pressed. With a line of 3 and a
    // border of 2, the inset goes from 3.15 to 4.15; with a line of 1 it stays at 1.15.
    Inset = std::nearbyint(line_ - BorderWidth) * down_ + line_ + 0.15f;
    Border = Shaded(-(down_ * 4 + 20) * Light);
  }
}

void BtnFrameLook::ChooseOutline() {
  if (info_.BorderEx == 0) {
    Extent = Nothing;
    return;
  }
  if (Style() == FS_SoberOutline) {
    // The face gets more transparent as it is pressed, from an alpha of 255 down to 95. The styles
    // in the next branch do the opposite and start out invisible.
    Face = WithAlpha(Face, 255 - RoundToInt(down_ * 160));
  } else if (Style() != FS_SoberOutlineColor) {
    if (!Pressed()) Extent = OnlyContent;
    Face = WithAlpha(Face, RoundToInt(down_ * 255));
  }
  Inset = Single(Has(bsxDouble) ? info_.Metrics->ScaleFloat(1.6f) - SeamOverlap : line_ + 0.3 - SeamOverlap);
  Room = 0;
}

void BtnFrameLook::ChooseBorder() {
  if (info_.BorderEx == 0) {
    Room = 0;
    return;
  }
  // The room stays reserved, but no line is drawn in it.
  if (Has(bsxRoom | bsxBlackFill)) {
    BlackFill = Has(bsxBlackFill);
    return;
  }
  const auto colorFor = [this](float shade) {
    TColor32 back = Back, face = Shaded(shade);
    // Without an opaque or colored border, the line is translucent black whose alpha is chosen to
    // match, so the real background shows through.
    if (!Has(bsxOpaque | bsxColor)) {
      return WithAlpha(0, ShadowMatchingLuminance(back, face, backContrast_, faceContrast_));
    }
    if (Has(bsxColor)) std::swap(back, face);
    return ColorMatchLuminance(back, face, backContrast_, faceContrast_);
  };
  Border = colorFor(BottomShade);
  if (Has(bsxGradient) && Has(bsxOpaque | bsxColor)) BorderTop = colorFor(TopShade);
  BorderWidth = line_;
  if (!Has(AnyDoubleBorder)) return;
  Room = 2 * info_.Metrics->LineWidth;
  const bool keepsRing = Style() == FS_SoberCombo || Style() == FS_DistinctArrow || Style() == FS_Pad2Color;
  if (Has(bsxDoubleOutline)) {
    BorderWidth = line_ * 2;
  } else if (!Pressed() || keepsRing) {
    // Width and drop add up to the two lines reserved in `Room`: 1.2 + 0.8 or 1.75 + 0.25. Other
    // styles lose the outer ring when pressed and keep a single line, but the room stays the same,
    // so the content doesn't jump.
    BorderWidth = line_ * (Has(bsxDoubleAlt) ? 1.2f : 1.75f);
    BorderDrop = line_ * (Has(bsxDoubleAlt) ? 0.8f : 0.25f);
  }
}

}  // namespace meshlo
