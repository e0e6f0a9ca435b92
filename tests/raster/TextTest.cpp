/*
 * Draws real text with the font engine and checks the pixels and the returned rectangles. The
 * helpers clear the image, draw white on black and return the layout area, while the bounds of the
 * bright pixels show where the text really is. Comparing the two covers alignment, line breaks,
 * ellipses, control codes and icons without storing reference images. The font table has to be
 * initialized before the first font gets its name, so this happens once for the whole suite.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "platform/Files.h"
#include "raster/DIB.h"
#include "raster/FontTable.h"
#include "support/TemporaryFolder.h"

namespace meshlo {
namespace {

constexpr TPixel Black = 0xFF000000, White = 0xFFFFFFFF;

class Text : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    InitQuickFonts();
    ASSERT_NE(FontCache_AcquireFont, nullptr);
  }
  void SetUp() override {
    font_->SetName("P_Normal");
    image_->FillRectAlpha(image_->BoundsRect(), Black);
  }

  /// Returns the bounds of all pixels that are clearly brighter than the black background.
  TRect Ink() const {
    // Starts with an inverted rectangle that any pixel replaces. If nothing is bright enough, it
    // is returned as it is, with a negative width and height.
    TRect ink = {MaxInt, MaxInt, 0, 0};
    for (int y = 0; y < image_->GetHeight(); ++y) {
      for (int x = 0; x < image_->GetWidth(); ++x) {
        // Skips faint antialiased edges, which would enlarge the bounds by a pixel.
        if ((image_->GetPixel(x, y) & 0xFF) < 64) continue;
        ink = Union(ink, {x, y, x + 1, y + 1});
      }
    }
    return ink;
  }
  /// Draws the text in `rect` and returns the area of its layout.
  TRectD Draw(StringView text, std::uint32_t flags, TRectD rect = {20, 10, 180, 90}) {
    // Each call starts with a black image, so the bounds found afterwards belong to the last text
    // only.
    image_->FillRectAlpha(image_->BoundsRect(), Black);
    image_->DrawTextRectF(*font_, text, rect, flags | TextReturnRect, White);
    return rect;
  }
  double Width(StringView text) {
    double width, height;
    // Ampersands count as ordinary characters here, unlike in Draw without this flag.
    font_->TextExtentF(text, width, height, TextNoAccelerator);
    return width;
  }

  Owned<TDIB> image_ = TDIB::CreateDIB(200, 100);
  Owned<TQuickFont> font_{New<TQuickFont>()};
};

TEST_F(Text, FollowsItsAlignmentFlags) {
  const struct {
    std::uint32_t Flags;
    double X, Y;  // position of the text: 0 at the start of the rectangle, 1 at its end
  } places[] = {{TextLeft | TextTop, 0, 0}, {TextRight | TextBottom, 1, 1}, {TextHCenter | TextVCenter, 0.5, 0.5}};
  for (const auto& place : places) {
    const TRectD rect = Draw(u"HxH", place.Flags);
    // The free space is what the text leaves of the 160 by 80 rectangle. The flags decide which
    // part of it lies before the text.
    const double freeX = 160 - (rect.Right - rect.Left), freeY = 80 - (rect.Bottom - rect.Top);
    EXPECT_NEAR(rect.Left, 20 + freeX * place.X, 0.01);
    EXPECT_NEAR(rect.Top, 10 + freeY * place.Y, 0.01);
    const TRect ink = Ink();
    // The layout has fractions of pixels, so the ink may reach to the next whole pixel on each
    // side.
    EXPECT_GE(ink.Left, std::floor(rect.Left));
    EXPECT_LE(ink.Right, std::ceil(rect.Right));
    EXPECT_GE(ink.Top, std::floor(rect.Top));
    EXPECT_LE(ink.Bottom, std::ceil(rect.Bottom));
  }
  Draw(u"H", TextBaseline, {20, 50, 180, 90});
  // The top of the rectangle is the baseline here. The bottom of the ink is exclusive, so a
  // capital standing on the baseline ends at exactly 50.
  EXPECT_EQ(Ink().Bottom, 50);
  Draw(u"H", TextVCenterCapitals);
  // The middle of the rectangle is at 50, so top and bottom add up to 100 when the ink is
  // centered.
  EXPECT_NEAR(Ink().Top + Ink().Bottom, 100, 1);
  // An underscore sits low in its line, so it reaches the middle only if its own pixels are
  // centered.
  Draw(u"_", TextVCenterGlyph);
  EXPECT_NEAR(Ink().Top + Ink().Bottom, 100, 1);
}

TEST_F(Text, DoesNotMoveWhenOnlyAPartIsPainted) {
  for (const char* face : {"P_CVGlyphs", "P_Normal"}) {
    font_->SetName(face);
    const auto paint = [&](const TRect& clip) {
      auto image = TDIB::CreateDIB(40, 40);
      image->SetClipRect(clip);
      TRect box = {3, 3, 24, 24};  // an odd size, which leaves half a pixel on each side
      image->DrawTextRect(*font_, u"oa", box, TextHCenter | TextVCenter, White);
      return image;
    };
    const auto whole = paint({0, 0, 40, 40});
    // Text coordinates are passed to the font relative to the clip rectangle. Rounding there must
    // not depend on the corner, or text would jump when only a part of a window is painted again.
    for (int shift = 1; shift < 8; ++shift) {
      const auto part = paint({shift, shift, 40, 40});
      // Pixels outside the smaller clip rectangle were not drawn, so the comparison starts at its
      // corner.
      for (int y = shift; y < 40; ++y) {
        for (int x = shift; x < 40; ++x) ASSERT_EQ(part->GetPixel(x, y), whole->GetPixel(x, y)) << face << shift;
      }
    }
  }
}

TEST_F(Text, CapitalsHaveTheReportedHeight) {
  for (const float height : {9.f, 11.f, 16.f, 40.f}) {
    font_->SetHeight(height);
    Draw(u"H", TextBaseline, {20, 60, 180, 90});
    EXPECT_NEAR(Ink().Height(), font_->CapitalHeight(), 1) << height;
    // Checks the size of the face itself: at a height of 40, capitals should be about 0.72 * 40 =
    // 28.8 pixels high.
    EXPECT_NEAR(font_->CapitalHeight(), 0.72 * height, 0.8) << height;
  }
}

TEST_F(Text, ShortensTextWithEllipses) {
  const String text = u"abcdefghijklmnopqrstuvwxyz";
  const TRectD narrow = {20, 10, 90, 40};
  // Adding 0u turns the single flags into unsigned numbers, so that all elements of the list have
  // the same type.
  for (const std::uint32_t flags : {TextEndEllipsis + 0u, TextMidEllipsis + 0u, TextEndEllipsis | TextStartEllipsis}) {
    const TRectD rect = Draw(text, flags, narrow);
    EXPECT_LE(rect.Right, narrow.Right + 0.01) << flags;
    // The shortened text must also use the space: less than 16 pixels may remain free on the
    // right.
    EXPECT_GT(rect.Right, narrow.Right - 16) << flags;
  }
  EXPECT_GT(Draw(text, 0, narrow).Right, 100);
  // Text that fits is left alone and gets no ellipsis.
  EXPECT_NEAR(Draw(u"ab", TextEndEllipsis, narrow).Right, 20 + Width(u"ab"), 0.01);
}

TEST_F(Text, BreaksLinesBetweenWordsOrAnywhere) {
  const double line = font_->RawLineHeight();
  const auto lines = [&](StringView text, std::uint32_t flags, double width) {
    const TRectD rect = Draw(text, flags, {0, 0, width, 100});
    return std::lround((rect.Bottom - rect.Top) / line);
  };
  // One extra pixel keeps rounding from breaking a word that should just fit.
  const double word = Width(u"wwww") + 1;
  EXPECT_EQ(lines(u"wwww wwww wwww", TextWordBreak, word), 3);
  EXPECT_EQ(lines(u"wwww wwww wwww", 0, word), 1);
  // A word that is wider than the line is broken inside, even though only breaks between words
  // were asked for.
  EXPECT_EQ(lines(u"wwwwwwww", TextWordBreak, word), 2);
  EXPECT_EQ(lines(u"wwwwwwwwww", TextCharBreak, word), 3);
  // A carriage return and line feed count as one break, and the empty line counts too, which makes
  // four lines. Such breaks need no flag.
  EXPECT_EQ(lines(u"a\r\nb\n\nc", 0, word), 4);
}

TEST_F(Text, BrokenLinesFitIntoTheWidth) {
  const String word(60, u'm');
  for (const std::uint32_t flags : {TextWordBreak + 0u, TextWordBreak | TextCharBreak, TextCharBreak + 0u}) {
    // The word of 60 letters is far wider than 160 pixels and stands between short ones, so breaks
    // between and inside words meet in one text.
    const TRectD rect = Draw(u"iiii " + word + u" iiii", flags);
    EXPECT_LE(rect.Right - rect.Left, 160) << flags;
  }
}

TEST_F(Text, UsesOtherFontsForMissingCharacters) {
  std::vector<TRect> inks;
  for (const StringView text : {u"\u4E00", u"\u6F22", u"\u3042", u"\uD55C"}) {  // Chinese, Japanese, Korean
    Draw(text, 0);
    inks.push_back(Ink());
  }
  EXPECT_LT(inks[0].Height(), inks[0].Width() / 3) << "the character for one is a horizontal stroke";
  EXPECT_GT(inks[1].Height(), inks[1].Width() * 2 / 3);
  // If the glyphs were missing, both characters would probably show the same placeholder and have
  // the same bounds.
  EXPECT_NE(inks[2], inks[3]);
}

TEST_F(Text, ReturnsThePositionOfEachCharacter) {
  TRectD rect = {5, 3, 500, 100};
  const auto positions = font_->LayoutTextPositions(u"ab\nc", rect, TextNoAccelerator);
  EXPECT_EQ(positions[0].Left, 5);
  EXPECT_EQ(positions[1].Left, positions[0].Right);
  EXPECT_EQ(positions[0].Top, 3);
  // Index 2 is the line break, so index 3 is the first character of the second line and starts at
  // the left edge again.
  EXPECT_EQ(positions[3].Left, 5);
  EXPECT_NEAR(positions[3].Top, 3 + font_->RawLineHeight(), 0.01);
  EXPECT_NEAR(positions[1].Right, 5 + Width(u"ab"), 0.01);
}

TEST_F(Text, CharactersWithoutAGlyphHavePositions) {
  TRectD rect = {5, 3, 500, 100};
  const double nextLine = 3 + font_->RawLineHeight();
  // A control code that dims text, a line break of two characters, and an empty last line.
  const auto positions = font_->LayoutTextPositions(u"a\uE5A0b\r\n", rect, TextNoAccelerator);
  // Five characters have six positions. The last one is the place after the text, where a cursor
  // would stand.
  ASSERT_EQ(positions.size(), 6u);
  EXPECT_EQ(positions[1].Left, positions[0].Right);
  EXPECT_EQ(positions[1].Right, positions[2].Left);
  for (int i = 0; i < 5; ++i) EXPECT_EQ(positions[i].Top, 3) << i;
  // The line feed stays at the end of the first line. Only the position after it moves to the next
  // line.
  EXPECT_EQ(positions[4].Left, positions[2].Right);
  EXPECT_EQ(positions[5].Left, 5);
  EXPECT_NEAR(positions[5].Top, nextLine, 0.01);
}

TEST_F(Text, MeasuresTheLayoutThePixelsOrBoth) {
  const auto measure = [&](StringView text, std::uint32_t flags) {
    TRectD rect = {20, 10, 180, 90};
    image_->DrawTextRectF(*font_, text, rect, flags | TextNoAccelerator, White, 0);
    return rect;
  };
  for (const StringView text : {u"ace", u"gj"}) {
    const TRectD room = measure(text, TextReturnRect), pixels = measure(text, TextReturnCovered);
    // With both flags, the result is the union of the two rectangles.
    const TRectD both = measure(text, TextReturnRect | TextReturnCovered);
    EXPECT_NEAR(room.Bottom - room.Top, font_->RawLineHeight(), 0.01);
    EXPECT_LT(pixels.Bottom - pixels.Top, room.Bottom - room.Top);
    EXPECT_EQ(both.Left, std::min(room.Left, pixels.Left));
    EXPECT_EQ(both.Right, std::max(room.Right, pixels.Right));
    EXPECT_EQ(both.Bottom, std::max(room.Bottom, pixels.Bottom));
  }
  // Covered pixels depend on the letters: g and j reach below the baseline, while a, c and e do
  // not.
  EXPECT_LT(measure(u"ace", TextReturnCovered).Bottom, measure(u"gj", TextReturnCovered).Bottom);
}

TEST_F(Text, ControlCodesHaveNoWidth) {
  EXPECT_EQ(Width(u"a\uE4FFb"), Width(u"ab"));
  EXPECT_EQ(Width(u"a\uE5A0b"), Width(u"ab"));
  const auto brightest = [&](StringView text) {
    Draw(text, TextNoAccelerator);
    TPixel max = 0;
    for (int i = 0; i < 200 * 100; ++i) max = std::max(max, image_->GetPixel(i % 200, i / 200) & 0xFF);
    return max;
  };
  const TPixel full = brightest(u"HHH");
  // The low byte of this code is the brightness: 0x80 is 128 of 256, so 255 becomes 127. The code
  // at the end sets it back to full.
  EXPECT_EQ(brightest(u"\uE580HHH\uE5FF"), full / 2);
  EXPECT_EQ(brightest(u"\uE500HHH"), 0u);
}

TEST_F(Text, UnderlinesAcceleratorsAndHidesTheAmpersand) {
  EXPECT_NEAR(Draw(u"&HH", 0).Right, Draw(u"HH", 0).Right, 0.01);
  Draw(u"HH", TextBaseline, {20, 50, 180, 90});
  const int plain = Ink().Bottom;
  Draw(u"&HH", TextBaseline, {20, 50, 180, 90});
  // The underline lies below the letters, so the ink reaches further down than that of the plain
  // text.
  EXPECT_GT(Ink().Bottom, plain);
  EXPECT_GT(Draw(u"&HH", TextNoAccelerator).Right, Draw(u"HH", 0).Right + 3);
}

TEST_F(Text, StretchesToTheWidth) {
  EXPECT_NEAR(Draw(u"ab cd", TextFillWidth, {20, 10, 50, 40}).Right, 50, 0.01);
  font_->MaxXSpacing = 2;
  // Three letters have two gaps. At most 2 pixels each are added, so the text grows by 4 and stops
  // well before the right edge.
  EXPECT_NEAR(Draw(u"abc", TextFillWidth).Right, 20 + Width(u"abc") + 4, 0.01);
}

TEST_F(Text, IsPremultipliedOnTransparentImages) {
  auto clear = TDIB::CreateDIB(60, 30);
  TRect rect = clear->BoundsRect();
  clear->DrawTextRect(*font_, u"HHH", rect, TextVCenter | TextOnTransparent, 0xFF804020);
  for (int y = 0; y < 30; ++y) {
    for (int x = 0; x < 60; ++x) {
      const TPixel pixel = clear->GetPixel(x, y), alpha = pixel >> 24;
      // Each color channel is at most as large as alpha allows: red is 0x80 * alpha / 255, give or
      // take one for rounding. Faint edges with the full color would look too bright when the
      // image is drawn over another.
      ASSERT_NEAR(pixel >> 16 & 0xFF, 0x80 * alpha / 255.0, 1.01);
    }
  }
}

TEST_F(Text, IconsRotateArcsInDegrees) {
  const TemporaryFolder folder;
  // An ellipse with radii 6 and 3 turned by 90 degrees equals one with radii 3 and 6. Reading the
  // angle as radians would give another shape.
  const std::string icons = "em 16 baseline 16\na 16 F M8,2 A6,3 90 0 1 8,14 Z\nb 16 F M8,2 A3,6 0 0 1 8,14 Z\n";
  ReplaceFile(folder.File(u"arcs.cvfont"), std::as_bytes(std::span(icons)));
  font_->SetFileName(folder.File(u"arcs.cvfont"));
  font_->SetHeight(64);
  Draw(u"a", TextHCenter | TextVCenter);
  const TRect rotated = Ink();
  Draw(u"b", TextHCenter | TextVCenter);
  EXPECT_EQ(rotated, Ink());
  // The arc is 12 units high in an em of 16. At a height of 64, each unit is 4 pixels, which makes
  // 48.
  EXPECT_EQ(rotated.Bottom - rotated.Top, 48);
}

TEST_F(Text, StraightEdgesOfIconsAreSharp) {
  font_->SetName("P_CVGlyphs");
  for (const float height : {16.f, 24.f, 32.f, 40.f}) {
    font_->SetHeight(height);
    for (const char16_t icon : {u'c', u'd', u'n', u'o', u'p', u'\uF06A', u'\uF06C', u'\uF0C2', u'\uF4E7', u'\uF511'}) {
      Draw(String(1, icon), TextHCenter | TextVCenter);
      for (int i = 0; i < 200 * 100; ++i) {
        const TPixel pixel = image_->GetPixel(i % 200, i / 200);
        // A gray pixel would mean that an edge lies between two pixels. These icons must be
        // centered and scaled so that their edges fall on whole pixels.
        ASSERT_TRUE(pixel == Black || pixel == White) << height << " " << int(icon);
      }
    }
  }
}

TEST_F(Text, LightTextHasStrongerEdgesThanDarkText) {
  const auto covered = [&](TPixel ground, TPixel color) {
    image_->FillRectAlpha(image_->BoundsRect(), ground);
    TRectD rect = {20, 10, 180, 90};
    image_->DrawTextRectF(*font_, u"Plugin", rect, TextNoAccelerator, color);
    double sum = 0;
    for (int i = 0; i < 200 * 100; ++i) {
      // Adds up how far each pixel moved away from the background. A fully covered pixel counts as
      // 1, so the sums for both color pairs can be compared.
      sum += std::abs(int(image_->GetPixel(i % 200, i / 200) & 0xFF) - int(ground & 0xFF)) / 255.0;
    }
    return sum;
  };
  const double dark = covered(White, Black), light = covered(Black, White);
  // Light text should cover at least 5 percent more than dark text, but less than 40 percent.
  EXPECT_GT(light, 1.05 * dark);
  EXPECT_LT(light, 1.4 * dark);
}

TEST_F(Text, AcceptsAnyTextRectangleAndFlags) {
  // Contains unpaired halves of surrogate pairs, a code that reverses the text direction before a
  // lone accent, and a very long word.
  const String texts[] = {
      u"", u"\n", u"&", u"\xD800", u"\xDC00x", u"\x202E\x0301", String(3000, u'W'), u"\x4E2D\xD83D\xDE00"};
  // These rectangles are empty, inverted, enormous, or far outside the image.
  const TRectD rects[] = {{0, 0, 0, 0}, {50, 50, 20, 20}, {-1e6, -1e6, 1e6, 1e6}, {1e5, 1e5, 2e5, 2e5}};
  for (const String& text : texts) {
    for (const TRectD& rect : rects) {
      // Goes through each single flag bit, alone and together with a mixture of breaking,
      // shortening and stretching. Nothing is compared; the calls only have to return without
      // crashing.
      for (std::uint32_t flags = 1; flags < 0x8000000; flags *= 2) {
        for (const std::uint32_t more : {0u, TextWordBreak | TextMidEllipsis | TextFillWidth | TextVCenterGlyph}) {
          // Drawing may write a result into the rectangle, so each call gets a fresh copy.
          TRectD at = rect;
          // Character positions are left out here. LayoutTextPositions covers them below.
          image_->DrawTextRectF(*font_, text, at, (flags | more) & ~TextCharPositions, White);
        }
      }
      TRectD at = rect;
      font_->LayoutTextPositions(text, at, TextWordBreak);
    }
  }
}

}  // namespace
}  // namespace meshlo
