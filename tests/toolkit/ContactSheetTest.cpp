/*
 * Tests that call the drawing functions of the raster image, the vector engine, the fonts and the
 * button frames, each in a labeled cell of a Sheet. The suite first starts the libraries and
 * fonts, then each test creates a sheet for its scale and hands it functions that draw into a
 * given rectangle. The last argument of a Sheet is its number of cells and has to match the calls
 * of Cell. Two color orders are in use: raster functions take pixels with red in bits 16 to 23,
 * while the vector renderer and control colors have red in the lowest byte, hence the calls of
 * ExchangeRedBlue. The icon and cursor tests take their characters from the glyph files.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <fstream>

#include "bindings/SignalLibrary.h"
#include "bindings/VectorLibrary.h"
#include "raster/DIB.h"
#include "raster/WaveSpan.h"
#include "support/Paths.h"
#include "support/Sheet.h"
#include "toolkit/look/BtnFrames.h"
#include "toolkit/look/DispMetrics.h"

// Saves images of everything that can be drawn, at three scales, for visual inspection. Each test also checks that no
// cell of its image is empty.

namespace meshlo {
namespace {

using meshlo::testing::Sheet;

// These are in pixel order and need ExchangeRedBlue before they go to the vector renderer.
constexpr TPixel ink = 0xFFD3DAE0, Accent = 0xFFE8A33D, Blue = 0xFF5A93D6;

class ContactSheet : public ::testing::TestWithParam<float> {
 protected:
  // Runs once before the tests of the suite and not before each of them. The libraries come first,
  // and the fonts must be ready before a test selects one by name.
  static void SetUpTestSuite() {
    ASSERT_TRUE(StartSignalLibrary());
    ASSERT_TRUE(BindVectorEngineFactory());
    InitQuickFonts();
  }
};

TEST_P(ContactSheet, Text) {
  constexpr const char* faces[] = {"P_SmallBold",     "P_Small",      "P_Tiny",      "P_Tiny2",     "P_Normal",
                                   "P_NormalLight",   "P_NormalBold", "P_Large",     "P_LargeBold", "P_TitleBar",
                                   "P_LargeTitleBar", "P_DigitWheel", "P_Monospaced"};
  Sheet sheet("text", GetParam(), 2, 260, 44, std::size(faces));
  for (const char* face : faces) {
    sheet.Cell(ToUtf16(face), [&](TDIB& image, TRect area) {
      Owned<TQuickFont> font(New<TQuickFont>());
      font->SetName(face);
      // Must follow SetName, since the height that is scaled here is the one that belongs to the
      // named font.
      font->SetHeight(font->Height() * GetParam());
      // The text includes accented, German and Cyrillic letters to show whether a face covers
      // them.
      image.DrawTextRect(*font, u"Plugin picker \u00E9\u00DF\u0416 Gain 0.75 dB, 48%", area,
                         TextLeft | TextVCenter | TextNoAccelerator, ink);
    });
  }
}

TEST_P(ContactSheet, FillsAndShapes) {
  const float scale = GetParam();
  // The 30 cells are 18 single ones, five hatch styles, five radial shapes, the lines and the
  // wave.
  Sheet sheet("shapes", scale, 6, 110, 74, 30);
  // Returns the bounds of a cell, moved in by a fraction of a pixel or more.
  const auto edges = [](const TRect& r, float by) {
    return TRectF{r.Left + by, r.Top + by, r.Right - by, r.Bottom - by};
  };
  // Dividing by 2.f keeps the half pixel of an odd sum: edges at 10 and 21 give 15.5.
  const auto cx = [](const TRect& r) { return (r.Left + r.Right) / 2.f; };
  const auto cy = [](const TRect& r) { return (r.Top + r.Bottom) / 2.f; };
  // One pixel less than half the shorter side leaves room for the soft edge of the circle.
  const auto radius = [](const TRect& r) { return std::min(r.Width(), r.Height()) / 2.f - 1; };
  sheet.Cell(u"FillRectAlpha", [&](TDIB& image, TRect r) { image.FillRectAlpha(r, Accent, 160); });
  // An inset of 2.5 puts the edges in the middle of pixels, so the picture shows how partly
  // covered pixels are blended.
  sheet.Cell(u"FillRectF", [&](TDIB& image, TRect r) { image.FillRectF(edges(r, 2.5f), Accent, 256); });
  sheet.Cell(u"FrameRectAlpha", [&](TDIB& image, TRect r) { image.FrameRectAlpha(r, Accent, 256, sheet.S(2)); });
  sheet.Cell(u"FramedFillRect", [&](TDIB& image, TRect r) { image.FramedFillRect(r, ink, Blue, 200, sheet.S(1)); });
  sheet.Cell(u"BevelRect", [&](TDIB& image, TRect r) { image.BevelRect(r, ink, 0xFF14171A, 256, sheet.S(2)); });
  sheet.Cell(u"FillRectGradient",
             [&](TDIB& image, TRect r) { image.FillRectGradient(r, 0xFF3D444C, 0xFF22262B, 256); });
  sheet.Cell(u"Gradient, squared",
             [&](TDIB& image, TRect r) { image.FillRectGradient(r, Accent, Blue, 256, GradientSquared); });
  for (int style = 0; style <= 4; ++style) {
    sheet.Cell(u"FillHatchRect " + IntToText(style),
               [&](TDIB& image, TRect r) { image.FillHatchRect(r, 0xFF3D444C, Accent, 0xFF22262B, style); });
  }
  sheet.Cell(u"FillRoundRect", [&](TDIB& image, TRect r) { image.FillRoundRect(r, sheet.S(8), Blue, 256); });
  // The four flags choose the corners; here two of them are round and the others stay square.
  sheet.Cell(u"Two round corners",
             [&](TDIB& image, TRect r) { image.FillRoundRect(r, sheet.S(12), Blue, 200, true, false, false, true); });
  sheet.Cell(u"FrameRoundRect",
             [&](TDIB& image, TRect r) { image.FrameRoundRect(r, sheet.S(8), sheet.S(2), ink, 256); });
  sheet.Cell(u"FillRoundRectGradient",
             [&](TDIB& image, TRect r) { image.FillRoundRectGradient(r, sheet.S(8), 0xFF5A6672, 0xFF22262B, 256); });
  sheet.Cell(u"FillCircleAA", [&](TDIB& image, TRect r) { image.FillCircleAA(Accent, cx(r), cy(r), 0, radius(r), 1); });
  sheet.Cell(u"Ring", [&](TDIB& image, TRect r) {
    // The ring is 3 pixels wide at scale 1 and grows with the scale, while its outer edge follows
    // the cell.
    image.FillCircleAA(Accent, cx(r), cy(r), radius(r) - 3 * scale, radius(r), 1);
  });
  sheet.Cell(u"Wide ring",
             [&](TDIB& image, TRect r) { image.FillCircleAA(Accent, cx(r), cy(r), radius(r) / 2, radius(r), 1); });
  sheet.Cell(u"Subpixel disc",
             [&](TDIB& image, TRect r) { image.FillCircleAASubpixel(ink, cx(r), cy(r), 0, radius(r), 1); });
  sheet.Cell(u"FillGlowCircleAA",
             [&](TDIB& image, TRect r) { image.FillGlowCircleAA(Accent, cx(r), cy(r), 4, radius(r) + 4, 1, 8); });
  sheet.Cell(u"FillSoftCircleAA",
             [&](TDIB& image, TRect r) { image.FillSoftCircleAA(Blue, cx(r), cy(r), 0, radius(r), 1, true); });
  sheet.Cell(u"FillEllipseAA",
             [&](TDIB& image, TRect r) { image.FillEllipseAA(Blue, cx(r), cy(r), r.Width() / 2.f, 0.5f, 1, 0); });
  for (const int flags : {0, 5, 12, 30, 36}) {
    sheet.Cell(u"Radial, flags " + IntToText(flags), [&](TDIB& image, TRect r) {
      // The disc is the ground on which the next shape adds its light; added to the empty cell,
      // the effect would look different.
      image.FillCircleAA(0xFF3D444C, cx(r), cy(r), 0, radius(r), 1);
      image.SetDrawMode(TDIBPixelMode::pmAdd);
      image.DrawRadialShapeAA(0x00606060, 3, flags, cx(r), cy(r), 0, radius(r), 1, 0.5f, 0.3f, 0.5f, 0);
      // The draw mode stays with the image, so it is put back; whatever is drawn into that image
      // later would otherwise be added to the pixels there.
      image.SetDrawMode(TDIBPixelMode::pmNormal);
    });
  }
  sheet.Cell(u"DrawLineAA", [&](TDIB& image, TRect r) {
    // Five lines fan out from the middle of the left side to heights of 0, 1/4, 1/2, 3/4 and 1 at
    // the right. Their widths grow from 0.5 to 1.7 times the scale, which shows thin lines and
    // slopes together.
    for (int i = 0; i <= 4; ++i) {
      const float y = r.Top + r.Height() * i / 4.f;
      image.DrawLineAA(i % 2 ? Accent : ink, 0, r.Left + 2.f, cy(r), r.Right - 4.f, y, (0.5f + i * 0.3f) * scale, 1);
    }
  });
  sheet.Cell(u"DrawWaveSpanAA", [&](TDIB& image, TRect r) {
    // Lives outside the loop because each column needs the extent of the one before it to join up
    // with it.
    TWaveSpan span;
    for (int x = r.Left; x < r.Right; ++x) {
      // Dividing by the scale keeps the shape of the wave the same at all three scales; a period
      // is about 18 pixels at scale 1.
      const float phase = (x - r.Left) / scale * 0.35f, size = r.Height() * 0.45f;
      // Each column gets the curve at its left and right edge. The second value equals the first
      // one of the next column, so there are no gaps on steep parts. The first column has no
      // predecessor, which the flag states.
      UpdateWaveSpan(span, 1, x == r.Left ? WaveSpanFirst : 0, cy(r) + std::sin(phase) * size,
                     cy(r) + std::sin(phase + 0.35f / scale) * size);
      image.DrawWaveSpanAA(x, Blue, 1, 256, span.PrevLow, span.Low, span.PrevHigh, span.High);
    }
  });
}

TEST_P(ContactSheet, ImagesInImages) {
  Sheet sheet("images", GetParam(), 5, 110, 74, 10);
  Owned<TDIB> picture = TDIB::CreateDIB(40, 40);
  picture->FillCircleAA(Accent, 20, 20, 0, 18, 1);
  picture->FillCircleAA(Blue, 14, 14, 0, 8, 0.8f);
  // The functions below change an image in place, so each cell works on a copy of its own and the
  // picture stays as it is for the next.
  const auto copy = [&] { return TDIB::CreateCopy(*picture); };
  const TRect all = picture->BoundsRect();
  sheet.Cell(u"DrawDIB", [&](TDIB& image, TRect r) { picture->DrawDIB(image, r.Left, r.Top, all); });
  sheet.Cell(u"DrawDIBAlpha 256", [&](TDIB& image, TRect r) { picture->DrawDIBAlpha(image, r.Left, r.Top, all, 256); });
  // Here 256 stands for full strength, so 96 draws the picture at 37.5 percent.
  sheet.Cell(u"DrawDIBAlpha 96", [&](TDIB& image, TRect r) { picture->DrawDIBAlpha(image, r.Left, r.Top, all, 96); });
  sheet.Cell(u"CopyDIBAlpha", [&](TDIB& image, TRect r) { picture->CopyDIBAlpha(image, r.Left, r.Top, all, 128); });
  const auto transformed = [&](StringView caption, auto change) {
    sheet.Cell(caption, [&](TDIB& image, TRect r) {
      const auto changed = copy();
      change(*changed);
      // Takes the bounds after the change and not those of the picture, since scaling changes the
      // size.
      changed->DrawDIBAlpha(image, r.Left, r.Top, changed->BoundsRect(), 256);
    });
  };
  // The picture is 40 x 40 at any scale, so the test's scale is part of the factor: 1.2 gives 48
  // pixels at scale 1 and 96 at scale 2.
  transformed(u"ScaleImage", [&](TDIB& image) { image.ScaleImageUniform(0, 1.2 * GetParam()); });
  transformed(u"Scaled down", [&](TDIB& image) { image.ScaleImageUniform(0, 0.5 * GetParam()); });
  transformed(u"GrayscaleRect", [](TDIB& image) { image.GrayscaleRect(image.BoundsRect()); });
  transformed(u"BoxBlurRect", [](TDIB& image) { image.BoxBlurRect(image.BoundsRect(), {5, 5}, {2, 2}); });
  transformed(u"AddShadow", [](TDIB& image) { image.AddShadow(3, 12, 2, 2); });
  transformed(u"MultiplyRect", [](TDIB& image) { image.MultiplyRect(image.BoundsRect(), 0.5f); });
}

TEST_P(ContactSheet, Vectors) {
  const float scale = GetParam();
  // Fourteen corner modes and seven drawings with gradients or paths make the 21 cells.
  Sheet sheet("vectors", scale, 7, 90, 66, 21);
  const auto engine = [](TDIB& image) {
    VectorRenderer* renderer = image.GetVectorEngine();
    // Clears what an earlier drawing may have left in the renderer, such as a gradient or line
    // width. The colors must come after it.
    renderer->ResetState();
    renderer->SetFillColor(ExchangeRedBlue(Blue));
    renderer->SetLineColor(ExchangeRedBlue(ink));
    return renderer;
  };
  for (int mode = 0; mode <= 13; ++mode) {
    sheet.Cell(u"Corner " + IntToText(mode), [&](TDIB& image, TRect r) {
      VectorRenderer* renderer = engine(image);
      TCornerGeometry shape;
      shape.Rect = ToRectF(r);
      shape.RadiusX.fill(10 * scale);
      shape.RadiusY.fill(10 * scale);
      shape.Curve.fill(0.5f);
      shape.Mode.fill(static_cast<std::uint8_t>(mode));
      image.AddRoundedShapePath(shape);
      // The shape is already in the path here; width and colors take effect when DrawPath fills
      // and strokes it.
      renderer->SetStrokeWidths(0, 1.5 * scale);
      renderer->DrawPath(VectorFillAndStrokePath);
    });
  }
  const TColor32 first = ExchangeRedBlue(Accent), middle = ExchangeRedBlue(ink), last = ExchangeRedBlue(Blue);
  // Gives each drawing both the image and its renderer, already reset. Some helpers are methods of
  // the image and others of the renderer, but they work on the same engine.
  const auto gradient = [&](StringView caption, auto draw) {
    sheet.Cell(caption, [&](TDIB& image, TRect r) { draw(image, *engine(image), r); });
  };
  gradient(u"Linear", [&](TDIB& image, VectorRenderer& renderer, TRect r) {
    // The image supplies the colors, and the renderer's call after it the line along which they
    // run. The other gradient cells keep this order too.
    image.SetVectorGradient(first, last, 0, 0, 1);
    renderer.SetLinearGradient(r.Left, r.Top, r.Right, r.Bottom, 1);
    // The line color set by engine would otherwise draw an outline around the fill.
    renderer.NoLine();
    renderer.FillRoundedRect(r.Left, r.Top, r.Right, r.Bottom, 6 * scale);
  });
  gradient(u"Three colours", [&](TDIB& image, VectorRenderer& renderer, TRect r) {
    image.SetVectorGradient3(first, middle, last, 128, 0, 0, 0, 1);
    renderer.SetLinearGradient(r.Left, r.Top, r.Left, r.Bottom, 1);
    renderer.NoLine();
    renderer.FillRoundedRect(r.Left, r.Top, r.Right, r.Bottom, 6 * scale);
  });
  gradient(u"Radial", [&](TDIB& image, VectorRenderer& renderer, TRect r) {
    // The mask clears the alpha byte only, so the color fades to a transparent version of itself
    // and not towards black.
    image.SetVectorGradient(first, first & 0xFFFFFF, 0, 0, 1);
    const double cx = (r.Left + r.Right) / 2.0, cy = (r.Top + r.Bottom) / 2.0;
    // The radius is half the height, and the ratio of width to height stretches the circle to an
    // ellipse that fits the cell. For 90 x 60 the ratio is 1.5.
    renderer.SetRadialGradientFocus(cx, cy, r.Height() / 2.0, 0, double(r.Width()) / r.Height(), 1);
    renderer.NoLine();
    renderer.FillRectangle(r.Left, r.Top, r.Right, r.Bottom);
  });
  gradient(u"Disc with ring", [&](TDIB& image, VectorRenderer&, TRect r) {
    // The ring is 3 wide at scale 1, so taking off 4 keeps it inside the cell.
    const double radius = r.Height() / 2.0 - 4 * scale;
    image.VectorDiscWithRing((r.Left + r.Right) / 2.0, (r.Top + r.Bottom) / 2.0, radius, 3 * scale);
  });
  gradient(u"Pillow", [&](TDIB& image, VectorRenderer&, TRect r) {
    const double bulge = 4 * scale;
    // The rectangle is moved in by the bulge, which leaves the curved sides room to swell without
    // leaving the cell.
    image.VectorFillPillow(Accent, 256, bulge, 0.3, {r.Left + bulge, r.Top + bulge, r.Right - bulge, r.Bottom - bulge});
  });
  gradient(u"Turned", [&](TDIB& image, VectorRenderer& renderer, TRect r) {
    // Turns about the center of the square drawn next, so that the square stays in the middle of
    // its cell.
    image.VectorRotateAbout((r.Left + r.Right) / 2.f, (r.Top + r.Bottom) / 2.f, 0.5f, 0, 0);
    const double x = (r.Left + r.Right) / 2.0, y = (r.Top + r.Bottom) / 2.0, half = 12 * scale;
    renderer.FillRectangle(x - half, y - half, x + half, y + half);
    image.ResetVectorPath();
  });
  gradient(u"Curves", [&](TDIB&, VectorRenderer& renderer, TRect r) {
    renderer.BeginPath();
    renderer.MoveTo(r.Left, r.Bottom);
    renderer.CubicTo(r.Left + 20 * scale, r.Top - 10 * scale, r.Right - 20 * scale, r.Bottom + 10 * scale, r.Right,
                     r.Top);
    renderer.SetLineWidth(2 * scale);
    renderer.DrawPath(VectorStrokePath);
  });
}

/// Every corner shape on a button.
TEST_P(ContactSheet, Frames) {
  TDispMetrics metrics;
  metrics.SetSinglePPI(static_cast<int>(96 * GetParam()));
  // The number of cells follows from the enum, which is expected to run from BC_Square at 0 to
  // BC_Skew_H2 without gaps.
  Sheet sheet("frames", GetParam(), 8, 90, 66, BC_Skew_H2 + 1);
  // These styles shape the top and bottom ends of a button, so they are drawn on a tall frame and
  // the others on a wide one.
  constexpr TBtnCornerStyle upright[] = {BC_Rounded_Full_V, BC_Bulge_V, BC_Drop_V,    BC_Bean_V,     BC_Arrow_In_V,
                                         BC_Arrow_Out_V,    BC_Skew_V,  BC_AltSkew_V, BC_SharpSkew_V};
  for (int kind = BC_Square; kind <= BC_Skew_H2; ++kind) {
    sheet.Cell(u"Corners " + IntToText(kind), [&](TDIB& image, TRect r) {
      const float x = (r.Left + r.Right) / 2.f, y = (r.Top + r.Bottom) / 2.f;
      const bool tall = std::ranges::find(upright, kind) != std::end(upright);
      // The frame is 20 x 40 or 70 x 20 at scale 1, and is centered in the cell below.
      const float width = metrics.ScaleFloat(tall ? 20 : 70), height = metrics.ScaleFloat(tall ? 40 : 20);
      TBtnFrameInfo info;
      info.Rect = {x - width / 2, y - height / 2, x + width / 2, y + height / 2};
      info.Metrics = &metrics;
      SetAllCorners(info.Corners, static_cast<TBtnCornerStyle>(kind));
      // Skewed corners extend over a whole side, so only two opposite corners can have them.
      if (kind >= BC_Skew_H) info.Corners[1] = info.Corners[3] = BC_Square;
      AddFrameShapePath(info, image);
      VectorRenderer* renderer = image.GetVectorEngine();
      renderer->SetFillColor(ExchangeRedBlue(Blue));
      renderer->SetLineColor(ExchangeRedBlue(ink));
      renderer->SetStrokeWidths(0, metrics.LineWidth);
      renderer->DrawPath(VectorFillAndStrokePath);
    });
  }
}

// The index is the value of the frame style, so the order must follow the enum. A style added to
// the enum needs its name at the same place here.
constexpr const char16_t* FrameStyleNames[] = {
    u"Bitmap",        u"Transparent",  u"Quesk3D",      u"Quesk3D2",     u"QueskFlat",    u"QueskFlat2",
    u"QueskGradient", u"Raised",       u"Engraved",     u"Plain",        u"FlatBorder",   u"Glass",
    u"Glass2",        u"QueskFlatOld", u"VectorTransp", u"Sober",        u"SoberCombo",   u"SoberDarkBottom",
    u"SoberFlat",     u"SoberLight",   u"LightFill",    u"SoberGlass",   u"SoberPlain",   u"Pad",
    u"TitleBar",      u"DigiWheel",    u"SoberSunken",  u"SoberOutline", u"OutlineColor", u"OutlineTransp",
    u"OutlineSwitch", u"OutlineFill",  u"PlainFadeIn",  u"Channel",      u"PanelTab",     u"DistinctArrow",
    u"ColorBtn",      u"Pad2Color",    u"ChannelPulse", u"PadSplit"};

/// Every frame style, released, half way and pressed.
TEST_P(ContactSheet, FrameStyles) {
  TDispMetrics metrics;
  metrics.SetSinglePPI(static_cast<int>(96 * GetParam()));
  const bool defaultsExist = DefaultDispMetrics != nullptr;
  // Lends the local metrics to code that reads the global one. The pointer is set back to null at
  // the end of the test, as metrics does not live longer than that.
  if (!defaultsExist) DefaultDispMetrics = &metrics;
  // The first look covers the styles 2 to 39 without the two that are skipped, which makes 36
  // cells. The second covers 15 to 39, which makes 25, so there are 61 in all.
  Sheet sheet("frame-styles", GetParam(), 4, 210, 50, 61);
  struct Look {
    const char16_t* Name;
    TQuickBorderStyleEx Border;
    TBtnCornerStyle Corners;
  };
  for (const Look& look :
       {Look{u"", bsxSingle | bsxMiter, BC_Square}, Look{u", double", bsxDouble, BC_Rounded_Medium}}) {
    const bool vectorOnly = look.Border == bsxDouble;  // the classic styles have only one border
    // The first look starts at FS_Quesk3D and includes the classic styles; the second starts at
    // FS_Sober, the first one after FS_VectorTransparent.
    for (int style = vectorOnly ? FS_Sober : FS_Quesk3D; style <= FS_PadSplit; ++style) {
      if (style == FS_QueskFlat || style == FS_VectorTransparent) continue;
      sheet.Cell(FrameStyleNames[style] + String(look.Name), [&](TDIB& image, TRect r) {
        for (int i = 0; i < 3; ++i) {
          // Each frame takes three tenths of the width and starts at a third of it. A width of 210
          // gives frames of 63 at 0, 70 and 140, with gaps of 7.
          const int left = r.Left + r.Width() * i / 3, right = left + r.Width() * 3 / 10;
          if (style < FS_VectorTransparent) {
            ShadeBase shade;
            ShadeBaseInit(shade, 0x6E665E, 86);
            // The classic frames know just released and pressed, so the first two of the three
            // look the same.
            DrawBtnFrame(static_cast<TBtnFrameStyle>(style), image, {left, r.Top, right, r.Bottom}, shade, i == 2);
            continue;
          }
          TBtnFrameInfo info;
          info.Color = 0x6E665E;
          info.BackColor = ExchangeRedBlue(meshlo::testing::Paper) & 0xFFFFFF;
          if (style == FS_Pad || style == FS_Pad2Color || style == FS_PadSplit)
            info.Color = ExchangeRedBlue(Accent) & 0xFFFFFF;
          info.Color2 = style == FS_Pad ? 0x4B4841 : ExchangeRedBlue(Blue) & 0xFFFFFF;
          // The three frames get 0, 0.5 and 1, so the middle one shows the style half way through
          // its change.
          info.DownAmount = static_cast<float>(i) / 2;
          info.Rect = {float(left), float(r.Top), float(right), float(r.Bottom)};
          SetAllCorners(info.Corners, look.Corners);
          info.Style = static_cast<TBtnFrameStyle>(style);
          info.BorderEx = look.Border;
          info.Metrics = &metrics;
          PaintVectorFrame(info, image);
        }
      });
    }
  }
  if (!defaultsExist) DefaultDispMetrics = nullptr;
}

/// Returns the codes of a glyph file, in the order of the file.
std::vector<char16_t> GlyphCodes(const char* file) {
  // If the file cannot be opened, the loop does not run and the result is empty; the tests notice
  // this by the expected number of codes.
  std::ifstream lines(SourceDir() + "/orvane/bundle/artwork/Fonts/" + file);
  std::vector<char16_t> codes;
  for (std::string line; std::getline(lines, line);) {
    // Takes the text before the first space. Without a space, find returns npos and substr takes
    // the whole line.
    const std::string name = line.substr(0, line.find(' '));
    // A glyph is named by its hexadecimal code or by the character itself: U+0041 and A both give
    // 65. Lines that start with anything else are passed over.
    if (name.starts_with("U+")) codes.push_back(static_cast<char16_t>(std::stoi(name.substr(2), nullptr, 16)));
    if (name.size() == 1) codes.push_back(static_cast<char16_t>(name[0]));
  }
  return codes;
}

// Printable labels for codes below 128, and four hexadecimal digits for the rest: 0xE9 becomes
// U+00E9.
String CodeName(char16_t code) { return code < 128 ? String(1, code) : u"U+" + IntToHex(code, 4); }

TEST_P(ContactSheet, Icons) {
  const auto codes = GlyphCodes("CVGlyphsEx.cvfont");
  // The number changes with the glyph file and must then be adapted here. A mismatch does not stop
  // the test, so the sheet is still drawn.
  EXPECT_EQ(codes.size(), 31u);
  Sheet sheet("icons", GetParam(), 8, 72, 54, static_cast<int>(codes.size()));
  for (const char16_t code : codes) {
    sheet.Cell(CodeName(code), [&](TDIB& image, TRect area) {
      Owned<TQuickFont> font(New<TQuickFont>());
      font->SetName("P_CVGlyphs");
      // The icon is drawn twice: at height 16 in the first 20 pixels of the cell, and at height 32
      // in the rest, both multiplied by the scale.
      const int middle = area.Left + sheet.S(20);
      TRect small = {area.Left, area.Top, middle, area.Bottom}, large = {middle, area.Top, area.Right, area.Bottom};
      font->SetHeight(16 * GetParam());
      image.DrawTextRect(*font, String(1, code), small, TextHCenter | TextVCenter, ink);
      font->SetHeight(32 * GetParam());
      image.DrawTextRect(*font, String(1, code), large, TextHCenter | TextVCenter, Accent);
    });
  }
}

// Counts the pixels of color a that touch color b on at least one of their four sides. A pixel
// counts once however many neighbors match, as the joined conditions yield 0 or 1. The loops leave
// out the outermost pixels, so that neighbors are never read outside the area.
int CountAdjacentPixels(const TDIB& image, const TRect& area, TPixel a, TPixel b) {
  int count = 0;
  for (int y = area.Top + 1; y < area.Bottom - 1; ++y) {
    for (int x = area.Left + 1; x < area.Right - 1; ++x) {
      if (image.GetPixel(x, y) != a) continue;
      count += image.GetPixel(x - 1, y) == b || image.GetPixel(x + 1, y) == b || image.GetPixel(x, y - 1) == b ||
               image.GetPixel(x, y + 1) == b;
    }
  }
  return count;
}

TEST_P(ContactSheet, Cursors) {
  const auto codes = GlyphCodes("CVCursors.cvfont");
  EXPECT_EQ(codes.size(), 29u);
  Sheet sheet("cursors", GetParam(), 8, 72, 54, static_cast<int>(codes.size()));
  for (const char16_t code : codes) {
    sheet.Cell(CodeName(code), [&](TDIB& image, TRect area) {
      Owned<TQuickFont> font(New<TQuickFont>());
      font->SetFileName(u"CVCursors.cvfont");
      font->SetFontFlags(FontFlagGlyphs);
      font->SetHeight(16 * GetParam());
      font->SetWeightAspect(1);
      font->SetWeight(1.25f);
      constexpr TPixel background = 0xFF7F8A94;
      // A gray that differs from both cursor colors, so that the check below can tell the three
      // apart.
      image.FillRectAlpha(area, background);
      // The text starts at the middle of the cell, since a cursor's glyph can extend to both sides
      // of its origin.
      TRect at = {(area.Left + area.Right) / 2, (area.Top + area.Bottom) / 2, area.Right, area.Bottom};
      // The first pass draws the glyph with extra weight in black. The second draws it in white
      // without the weight at the same place, which leaves a black edge around it. The order
      // matters, because the wider black shape would cover the white one.
      image.DrawTextRect(*font, String(1, code), at, TextBaseline | TextNoAccelerator, 0xFF000000);
      font->SetWeight(0);
      image.DrawTextRect(*font, String(1, code), at, TextBaseline | TextNoAccelerator, 0xFFFFFFFF);
      // Pure white next to the plain background means a break in the edge. Just exact colors are
      // compared, so blended pixels on the outline are not counted.
      EXPECT_EQ(CountAdjacentPixels(image, area, 0xFFFFFFFF, background), 0)
          << "no black edge around " << ToUtf8(CodeName(code));
    });
  }
}

INSTANTIATE_TEST_SUITE_P(AtScales, ContactSheet, ::testing::Values(1.f, 1.5f, 2.f));

}  // namespace
}  // namespace meshlo
