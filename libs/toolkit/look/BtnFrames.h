#pragma once

#include <array>
#include <cstdint>

#include "raster/Color.h"
#include "raster/FloatGeometry.h"
#include "raster/Pixels.h"
#include "toolkit/look/DispMetrics.h"

// The frames of self-drawn buttons and panels: their corner shapes, border styles and frame styles, their geometry, and
// how they are painted.

namespace meshlo {

class TDIB;

enum TBtnFrameStyle : std::uint8_t {
  FS_Bitmap,
  FS_Transparent,
  FS_Quesk3D,  // the classic styles
  FS_Quesk3D2,
  FS_QueskFlat,
  FS_QueskFlat2,
  FS_QueskGradient,
  FS_Raised,
  FS_Engraved,
  FS_Plain,
  FS_FlatBorder,
  FS_Glass,
  FS_Glass2,
  FS_QueskFlatOld,
  FS_VectorTransparent,
  FS_Sober,  // the vector styles
  FS_SoberCombo,
  FS_SoberDarkBottom,
  FS_SoberFlat,
  FS_SoberLight,
  FS_SoberLightFill,
  FS_SoberGlass,
  FS_SoberPlain,
  FS_Pad,
  FS_TitleBar,
  FS_DigiWheel,
  FS_SoberSunken,
  FS_SoberOutline,
  FS_SoberOutlineColor,
  FS_SoberOutlineTransparent,
  FS_SoberOutlineSwitch,
  FS_SoberOutlineFill,
  FS_SoberPlainFadeIn,
  FS_Channel,
  FS_PanelTab,
  FS_DistinctArrow,
  FS_ColorBtn,
  FS_Pad2Color,
  FS_ChannelPulse,
  FS_PadSplit,
};

enum class TQuickBorderStyle : std::uint8_t {
  bsNone,
  bsUnknown,
  bsRaised,
  bsRounded,
  bsBlack,
  bsSingle,
  bsFlatSingle,
  bsOpaqueSingle,
  bsMiterSingle,
  bsOpaqueMiterSingle,
  bsColorSingle,
  bsColorMiterSingle,
  bsRoomSingle,
  bsDouble,
  bsFlatDouble,
  bsOpaqueDouble,
  bsMiterDouble,
  bsColorDouble,
  bsOutlineDouble,
  bsOpaqueDoubleAlt,
};

/// A set of the flags below, which describe a border style.
using TQuickBorderStyleEx = std::uint16_t;
enum TQuickBorderFlag : TQuickBorderStyleEx {
  bsxSingle = 0x0001,
  bsxDouble = 0x0002,
  bsxDoubleAlt = 0x0004,      // with a narrower outer ring that is moved down further
  bsxDoubleOutline = 0x0008,  // the outer ring is an opaque outline
  bsxRoom = 0x0010,           // reserves room for the border, but does not draw it
  bsxOpaque = 0x0020,         // opaque instead of translucent black
  bsxColor = 0x0040,          // in a darker shade of the face instead of the background
  bsxMiter = 0x0080,
  bsxBlackFill = 0x0100,  // fills the whole frame with black, without a line
  bsxGradient = 0x0200,
  bsxOldRaised = 0x0400,
  bsxOldFlat = 0x0800,
  bsxOldRounded = 0x1000,
};

enum TTextAlign : std::uint8_t {
  ttaTopLeft,
  ttaTop,
  ttaTopRight,
  ttaRight,
  ttaBottomRight,
  ttaBottom,
  ttaBottomLeft,
  ttaLeft,
  ttaCenter,
  ttaBitmapLeft,
  ttaBitmapRight,
  ttaBitmapTop,
  ttaBitmapBottom,
};

enum TBtnCornerStyle : std::uint8_t {
  BC_Square,
  BC_Rounded_Light,
  BC_Rounded_Medium,
  BC_Rounded_Full,
  BC_Rounded_Full_MoreRoom,
  BC_Rounded_Full_H,
  BC_Rounded_Full_V,
  BC_Rounded_Rel_Light,
  BC_Balloon_Light,
  BC_Balloon_Medium,
  BC_Balloon_Full,
  BC_CRT,
  BC_Pad_Soft,
  BC_Pad_Light,
  BC_Pad_Medium,
  BC_Pad_Full,
  BC_Pad_Cut,
  BC_Bulge_H,
  BC_Bulge_V,
  BC_Drop_H,
  BC_Drop_V,
  BC_Bean,
  BC_Bean_H,
  BC_Bean_V,
  BC_Bean_Alt_H,
  BC_Cushion_Light_H,
  BC_Cushion_Medium_H,
  BC_Drop_In_H,
  BC_Arrow_In_H,
  BC_Arrow_In_V,
  BC_Arrow_Out_H,
  BC_Arrow_Out_V,
  BC_Skew_H,
  BC_Skew_V,
  BC_AltSkew_H,
  BC_AltSkew_V,
  BC_SharpSkew_H,
  BC_SharpSkew_V,
  BC_Skew_H2,
};

/// Clockwise from the top left.
using TBtnCorners = std::array<TBtnCornerStyle, 4>;

inline void SetAllCorners(TBtnCorners& corners, TBtnCornerStyle kind) { corners.fill(kind); }
inline void SetCorner(TBtnCorners& corners, int index, TBtnCornerStyle kind) {
  corners[static_cast<std::size_t>(index)] = kind;
}
inline void ClearCorners(TBtnCorners& corners) { SetAllCorners(corners, BC_Square); }

TQuickBorderStyleEx BorderStyleToEx(TQuickBorderStyle style);
/// Returns bsUnknown if no style has exactly these flags.
TQuickBorderStyle BorderStyleFromEx(TQuickBorderStyleEx flags);
/// Returns the width of the border in lines: 0, 1 or 2.
int BorderLineCount(TQuickBorderStyleEx flags);
int BorderLineCount(TQuickBorderStyle style);

/// Describes a frame to paint. Colors are TColors.
struct TBtnFrameInfo {
  TColor32 Color = 0;
  TColor32 BackColor = 0;  // behind the frame
  TColor32 Color2 = 0;
  float DownAmount = 0;  // 1 when pressed
  float Glow = 0;
  float Brightness = 0;
  TRectF Rect;  // in pixels of the image
  TBtnCorners Corners{};
  TBtnFrameStyle Style = FS_Bitmap;
  TQuickBorderStyleEx BorderEx = 0;
  const TDispMetrics* Metrics = nullptr;  // borrowed
};

void GetCornerGeometry(const TBtnFrameInfo& info, TCornerGeometry& geometry);
/// Starts a new path in the image's vector renderer, with the outline of the frame.
void AddFrameShapePath(const TBtnFrameInfo& info, TDIB& image);
bool FrameShapeHitTest(const TBtnFrameInfo& info, TDIB& image, int x, int y);
/// Shrinks info.Rect to the room that the corners leave for a caption or a glyph.
void ShrinkToFrameContent(TBtnFrameInfo& info);
/// Returns the ends of the straight part of the right side (`vertical`) or of the bottom side.
void GetFrameInnerSpan(const TBtnFrameInfo& info, bool vertical, float& first, float& last);

/// Paints a vector style, and sets info.Rect to the room for the caption and the glyph. On split pads, this is one
/// half.
void PaintVectorFrame(TBtnFrameInfo& info, TDIB& image);

/// Draws a classic border, one pixel wide. Other styles draw nothing.
void DrawQuickBorder(TQuickBorderStyle style, TDIB& image, const TRect& rect, const ShadeBase& shade);
/// Draws a classic style in the shades of a color. Other styles draw nothing.
void DrawBtnFrame(TBtnFrameStyle style, TDIB& image, const TRect& rect, const ShadeBase& shade, bool pressed);

/// A set of flags for DrawTriangleGlyph.
enum TTriangleFlags : int {
  // Draws only the outline, as a line of width `extra`. Without this flag, `extra` is the depth of a notch in the base,
  // as a fraction of the height.
  TriangleOutline = 1,
  TriangleExactSize = 2,   // otherwise the size is adjusted to whole pixels
  TriangleKeepsPaint = 4,  // ignores `color` and uses the renderer's paint, such as a gradient
};
/// Draws the arrow of drop-down and stepping buttons, centered on pixel (x, y). `angle` is in radians, counterclockwise
/// from the right; `aspect` is half the width divided by the height.
void DrawTriangleGlyph(TDIB& image, TPixel color, int flags, float x, float y, float size, float aspect, float extra,
                       float angle);

}  // namespace meshlo
