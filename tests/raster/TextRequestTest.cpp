/*
 * Checks what an image asks of the font engine and how it converts the answer, with a fake font in
 * place of the real engine. Drawing a text makes the fake record the request and return a fixed
 * rectangle, so the coordinates can be verified in both directions. The later tests cover height
 * limits and the choice of a face, which for table names needs the font table to be initialized
 * first.
 */
#include <gtest/gtest.h>

#include "raster/DIB.h"
#include "raster/FontTable.h"

namespace meshlo {
namespace {

/// Stores the last request and returns a fixed rectangle.
class FakeFont : public IGlyphFont {
 public:
  TQFTextRequest Request;

  void Release() override {}
  void GetMetrics(TQFMetrics* metrics) override {
    metrics->Ascent = 12;
    metrics->CapitalHeight = 11;
    metrics->LineSpacing = 15;
  }
  void Layout(TQFTextRequest* request) override {
    // The request is copied before the result overwrites its rectangle, so tests see what the
    // image passed in.
    Request = *request;
    request->Left = 3, request->Top = 5, request->Right = 20, request->Bottom = 15;
  }
};

// A lambda converted to a function pointer cannot capture anything, so the fake has to be global.
// It is shared by the tests, and releasing it does nothing.
FakeFont fake;

class TextRequest : public testing::Test {
 protected:
  void SetUp() override {
    // Replaces the global function that supplies fonts. It is cleared after each test, so no later
    // test gets the fake.
    FontCache_AcquireFont = [](const char*, const TQFFontParams*) -> IGlyphFont* { return &fake; };
    font_.reset(New<TQuickFont>());
    image_->SetClipRect({10, 5, 60, 40});
    font_->YOffset = 1.5;
  }
  void TearDown() override { FontCache_AcquireFont = nullptr; }

  Owned<TDIB> image_ = TDIB::CreateDIB(100, 50);
  Owned<TQuickFont> font_;
};

TEST_F(TextRequest, CoordinatesAreRelativeToTheClipRectangle) {
  TRectD rect = {12, 8, 50, 30};
  image_->DrawTextRectF(*font_, u"text", rect, 0, 0);
  const TQFTextRequest& request = fake.Request;
  // The pixel pointer refers to the corner of the clip rectangle: 5 rows of 400 bytes plus 10
  // pixels of 4 bytes.
  EXPECT_EQ(static_cast<std::uint8_t*>(request.Pixels) - image_->ScanLine(0), 2040);
  EXPECT_EQ(request.Stride, 400u);
  EXPECT_EQ(request.ClipWidth, 50);
  EXPECT_EQ(request.ClipHeight, 35);
  // The clip corner is subtracted and the offset of the font is added: 12 - 10 = 2 and 8 - 5 + 1.5
  // = 4.5.
  EXPECT_EQ(std::tuple(double(request.Left), double(request.Top), double(request.Right), double(request.Bottom)),
            std::tuple(2.0, 4.5, 40.0, 26.5));
  // Without a flag that asks for it, the rectangle of the caller stays as it was, although the
  // font returned another one.
  EXPECT_EQ(rect.Right, 50);
}

TEST_F(TextRequest, ReturnsTheAreaOfTheText) {
  // The fake returns a top of 5, which is 10 in the image. The layout rectangle excludes the
  // offset of 1.5 again, while the covered pixels really lie lower and keep it.
  for (const auto& [flags, top] : {std::pair{TextReturnRect, 8.5}, std::pair{TextReturnCovered, 10.0}}) {
    TRectD rect = {12, 8, 50, 30};
    image_->DrawTextRectF(*font_, u"text", rect, flags, 0, 0);
    EXPECT_EQ(std::tuple(rect.Left, rect.Top, rect.Right, rect.Bottom), std::tuple(13.0, top, 30.0, top + 10));
  }
}

TEST_F(TextRequest, RestoresTheClipRectangleAfterClipping) {
  for (const TRectD outside : {TRectD{12, 8, 20, 12}, TRectD{70, 8, 90, 12}}) {
    TRectD rect = outside;
    image_->DrawTextRectF(*font_, u"text", rect, TextClip | TextReturnRect, 0);
    EXPECT_EQ(image_->ClipRect(), (TRect{10, 5, 60, 40}));
    // Clipping moves the corner to x = 12, so the returned right edge is 20 + 12 = 32. The second
    // rectangle lies outside the clip rectangle, and its result is empty.
    EXPECT_EQ(rect.Right, outside.Left == 70 ? 0 : 32);
  }
}

TEST_F(TextRequest, CalculatesHeightsFromTheMetrics) {
  EXPECT_EQ(font_->RowHeight(1), 28);
  EXPECT_EQ(font_->CenteredHeight(), 12);
  font_->YSpacing = 1.5;
  // The line spacing of 15 times 1.5 is 22.5, which becomes 22.
  EXPECT_EQ(font_->LineHeight(), 22);
}

TEST(QuickFont, LimitsItsHeight) {
  Owned<TQuickFont> font(New<TQuickFont>());
  font->SetSize(12);
  // 12 points at 96 pixels per inch are 12 * 96 / 72 = 16 pixels.
  EXPECT_EQ(font->Height(), 16);
  // A negative height counts by its magnitude. The result is kept between 1 and 1000.
  for (const auto& [set, kept] : {std::pair{-20.f, 20.f}, std::pair{0.5f, 1.f}, std::pair{5000.f, 1000.f}}) {
    font->SetHeight(set);
    EXPECT_EQ(font->Height(), kept);
  }
}

TEST(QuickFont, GetsItsFaceFromTheFontTableOrTheWindowFont) {
  InitQuickFonts();
  Owned<TQuickFont> font(New<TQuickFont>());
  font->SetName("p_normal");
  // Names from the table are found in any letter case, and the font then reports the spelling of
  // the table.
  EXPECT_EQ(font->Name(), "P_Normal");
  EXPECT_EQ(font->Height(), 11);
  EXPECT_TRUE(font->FileName().ends_with(u"OpenSans-Regular.ttf"));

  struct Case {
    const char16_t* Window;
    int Height;
    TFontStyles Style;
    const char* Name;
    float Becomes;
  };
  // Tahoma is replaced by a face of the table, which brings its own height: 12 becomes 11. Arial
  // keeps its name and the magnitude of its height.
  const Case cases[] = {{u"Tahoma", -9, fsBold, "P_SmallBold", 9},
                        {u"Tahoma", -12, 0, "P_Normal", 11},
                        {u"Arial", -14, fsBold, "Arial", 14},
                        {u"Segoe UI", -12, 0, "segoeui", 13}};
  for (const Case& c : cases) {
    Owned<TFont> window(New<TFont>());
    window->SetName(c.Window);
    window->SetHeight(c.Height);
    window->SetStyle(c.Style);
    font->CreateForControl();
    font->AssignWindowFont(*window);
    EXPECT_EQ(font->Name(), c.Name);
    EXPECT_EQ(font->Height(), c.Becomes) << c.Name;
  }
  DoneQuickFonts();
}

}  // namespace
}  // namespace meshlo
