/*
 * Draws text faces, icons and cursors into grids of captioned cells and saves each grid as a PNG
 * file. A test builds a Sheet for a known number of cells, then calls Cell once for each item; the
 * callback draws with sizes multiplied by the scale of the test. The sheet is written when it goes
 * out of scope. The libraries and fonts must be started first, which the fixture does once for all
 * tests.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>

#include "platform/SignalLibrary.h"
#include "platform/VectorLibrary.h"
#include "raster/DIB.h"
#include "raster/DispMetrics.h"
#include "raster/FontTable.h"
#include "support/Paths.h"

// Writes a picture of everything that can be drawn, at three scales, for people to look at. Each test also checks that
// every cell of its picture shows something.

namespace meshlo {
namespace {

// Cell takes a pixel of exactly the paper color as empty, so a callback must draw in other colors.
constexpr TPixel paper = 0xFF2B3036, ink = 0xFFD3DAE0, accent = 0xFFE8A33D, blue = 0xFF5A93D6;

/// A sheet of cells with a caption each, filled from left to right.
class Sheet {
 public:
  // The number of cells fixes the size of the image: 13 cells in 2 columns need (13 + 1) / 2 = 7
  // rows. Further cells would lie below its edge.
  Sheet(const char* name, float scale, int columns, int cellWidth, int cellHeight, int cells)
      : name_(name), columns_(columns), width_(cellWidth), height_(cellHeight) {
    // A scale of 1.5 gives 144 pixels per inch, which also ends up in the file name.
    metrics_.SetSinglePPI(static_cast<int>(96 * scale));
    const int rows = (cells + columns - 1) / columns;
    image_ = TDIB::CreateDIB(S(columns * cellWidth), S(rows * cellHeight));
    image_->FillRectAlpha(image_->BoundsRect(), paper);
    caption_->SetName("P_Small");
    caption_->SetHeight(metrics_.ScaleFloat(9));
  }
  // Saving here keeps the picture even when a check has failed, which is when it is needed most.
  ~Sheet() {
    const std::string folder = BinDir() + "/pictures";
    std::filesystem::create_directories(folder);
    image_->SaveToFile(ToUtf16(folder + "/" + name_ + "-" + std::to_string(metrics_.GraphicsPPI) + ".png"));
  }

  int S(float length) const { return metrics_.ScaleFloor(length); }

  /// `draw(image, area)` gets the cell without its caption.
  template <class Draw>
  void Cell(StringView caption, Draw draw) {
    // Scales the whole distance instead of adding up scaled widths, so rounding errors do not grow
    // along a row. With 8 columns of 72 x 54, the cell with index 9 starts at (72, 54) before
    // scaling.
    const int left = S(count_ % columns_ * width_), top = S(count_ / columns_ * height_);
    ++count_;
    TRect area = {left, top, left + S(width_), top + S(height_ - 14)};
    TRect below = {area.Left + 2, area.Bottom, area.Right - 2, area.Bottom + S(14)};
    image_->DrawTextRect(*caption_, caption, below, TextHCenter | TextVCenter | TextNoAccelerator | TextEndEllipsis,
                         0xFF8A949E);
    const int margin = S(6);
    // Of a cell of 72 x 54, this leaves 60 x 28 at a scale of 1. Only this part is searched below,
    // so the caption cannot make an empty cell pass.
    area = {area.Left + margin, area.Top + margin, area.Right - margin, area.Bottom - margin};
    draw(*image_, area);
    bool shows = false;
    // Stops at the first pixel that differs from the paper.
    for (int y = area.Top; y < area.Bottom && !shows; ++y) {
      for (int x = area.Left; x < area.Right && !shows; ++x) shows = image_->GetPixel(x, y) != paper;
    }
    EXPECT_TRUE(shows) << ToUtf8(caption);
  }

 private:
  std::string name_;
  int columns_, width_, height_, count_ = 0;
  TDispMetrics metrics_;
  Owned<TDIB> image_;
  Owned<TQuickFont> caption_{New<TQuickFont>()};
};

class ContactSheet : public testing::TestWithParam<float> {
 protected:
  // A failed assertion leaves this function at once, so the fonts are not initialized without the
  // libraries.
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
      // Multiplies the height that the face brings along, so the name must be set first.
      font->SetHeight(font->Height() * GetParam());
      image.DrawTextRect(*font, u"Plugin picker \u00E9\u00DF\u0416 Gain 0.75 dB, 48%", area,
                         TextLeft | TextVCenter | TextNoAccelerator, ink);
    });
  }
}

/// The codes of a glyph file, in its order.
std::vector<char16_t> GlyphCodes(const char* file) {
  // A file that cannot be opened gives no codes, and the callers' checks of the count then fail.
  std::ifstream lines(SourceDir() + "/bundle/artwork/Fonts/" + file);
  std::vector<char16_t> codes;
  for (std::string line; std::getline(lines, line);) {
    const std::string name = line.substr(0, line.find(' '));
    // The first word of a line is the code: "U+0041" gives 0x41, and a single character stands for
    // itself. Lines that start with anything else are skipped.
    if (name.starts_with("U+")) codes.push_back(static_cast<char16_t>(std::stoi(name.substr(2), nullptr, 16)));
    if (name.size() == 1) codes.push_back(static_cast<char16_t>(name[0]));
  }
  return codes;
}

// ASCII codes are shown as the character, others in hexadecimal, such as "U+2190".
String CodeName(char16_t code) { return code < 128 ? String(1, code) : u"U+" + IntToHex(code, 4); }

TEST_P(ContactSheet, Icons) {
  const auto codes = GlyphCodes("CVGlyphsEx.cvfont");
  EXPECT_EQ(codes.size(), 31u);
  Sheet sheet("icons", GetParam(), 8, 72, 54, static_cast<int>(codes.size()));
  for (const char16_t code : codes) {
    sheet.Cell(CodeName(code), [&](TDIB& image, TRect area) {
      Owned<TQuickFont> font(New<TQuickFont>());
      font->SetName("P_CVGlyphs");
      // The left 20 units show the icon at a height of 16, the rest at 32.
      const int middle = area.Left + sheet.S(20);
      TRect small = {area.Left, area.Top, middle, area.Bottom}, large = {middle, area.Top, area.Right, area.Bottom};
      font->SetHeight(16 * GetParam());
      image.DrawTextRect(*font, String(1, code), small, TextHCenter | TextVCenter, ink);
      font->SetHeight(32 * GetParam());
      image.DrawTextRect(*font, String(1, code), large, TextHCenter | TextVCenter, accent);
    });
  }
}

// Counts pixels of color a that touch b above, below, left or right; each counts once, however
// many neighbors match. The border of the area is left out, so that no neighbor lies outside it.
int PixelsSideBySide(const TDIB& image, const TRect& area, TPixel a, TPixel b) {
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
      image.FillRectAlpha(area, background);
      // Text starts at the center of the cell, on the baseline, so a glyph may extend to all sides
      // of that point.
      TRect at = {(area.Left + area.Right) / 2, (area.Top + area.Bottom) / 2, area.Right, area.Bottom};
      image.DrawTextRect(*font, String(1, code), at, TextBaseline | TextNoAccelerator, 0xFF000000);
      font->SetWeight(0);
      // White without extra weight covers the middle of the heavier black glyph and leaves its rim
      // as an outline.
      image.DrawTextRect(*font, String(1, code), at, TextBaseline | TextNoAccelerator, 0xFFFFFFFF);
      // White next to the background would mean a gap in that outline. Only pure white counts, not
      // the blended pixels of smoothed edges.
      EXPECT_EQ(PixelsSideBySide(image, area, 0xFFFFFFFF, background), 0) << "an edge of " << ToUtf8(CodeName(code));
    });
  }
}

// Each test runs once per scale and so leaves three pictures.
INSTANTIATE_TEST_SUITE_P(AtScales, ContactSheet, testing::Values(1.f, 1.5f, 2.f));

}  // namespace
}  // namespace meshlo
