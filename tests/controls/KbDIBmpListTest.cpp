/*
 * Tests a keyboard that is drawn from pictures of a single octave: finding the key under a point,
 * and drawing several octaves. The fixture paints its own strip from the list's key rectangles,
 * with a separate colour for each mix of key type and state, so one pixel tells what was drawn.
 * Both tests give places along and across the keyboard and turn them for the vertical case.
 */
#include "controls/KbDIBmpList.h"

#include <gtest/gtest.h>

#include "bindings/SignalLibrary.h"

using namespace meshlo;

namespace {

constexpr TPixel White = 0xFFFFFFFF, Black = 0xFF000000, WhiteDown = 0xFF00FF00, BlackDown = 0xFF008000;

/// Uses an octave of 70 x 40 pixels, with all keys up and with all keys down. For a vertical keyboard it is rotated.
class Keyboard : public ::testing::TestWithParam<TTrackBarOrientation> {
 protected:
  void SetUp() override {
    ASSERT_TRUE(StartSignalLibrary());
    list_.reset(New<TKbDIBmpList>(nullptr));
    list_->Orientation = GetParam();
    const TPoint size = Turned({70, 40});
    TDIBmp& strip = list_->Glyph();
    strip.SetSize(2 * size.X, size.Y, 32);
    strip.SetCellCountOrWidth(2);
    list_->DefaultWidth = size.X;
    list_->DefaultHeight = size.Y;
    list_->SetStandardLayout(10, 5, 25, 1, 1);
    const auto paint = [&](std::initializer_list<int> keys, TPixel up, TPixel down) {
      for (const int key : keys) {
        // A vertical keyboard runs upwards, so its rectangles are counted from the lower edge at
        // size.Y.
        const TRect rect = list_->GetKeyRect(key, Horizontal() ? 0 : size.Y, 0);
        strip.FillRectAlpha(rect, up);
        strip.FillRectAlpha(rect.Moved(size.X, 0), down);
      }
    };
    // White keys come first, as the black ones are painted over them.
    paint({0, 2, 4, 5, 7, 9, 11}, White, WhiteDown);
    paint({1, 3, 6, 8, 10}, Black, BlackDown);
  }
  bool Horizontal() const { return GetParam() == trHorizontal; }
  TPoint Turned(TPoint size) const { return Horizontal() ? size : TPoint{size.Y, size.X}; }

  Owned<TKbDIBmpList> list_;
};

}  // namespace

TEST_P(Keyboard, ReturnsTheKeyAtAPoint) {
  // An octave is 70 long, so 75 lies on note 12 and 705 on note 120. At 7 along, the black key 1
  // covers the white key 0 unless the point is far enough across. Velocity grows across the key up
  // to 127; a miss gives -1 and 0.
  struct {
    int Along, Across, Note, Velocity;
  } constexpr cases[] = {{7, 10, 1, 53}, {7, 30, 0, 98},     {75, 30, 12, 98}, {5, 99, 0, 127},
                         {69, 0, 11, 0}, {705, 10, 120, 32}, {-1, 10, -1, 0},  {19, 24, 3, 127}};
  for (const auto& c : cases) {
    int velocity = -1;
    EXPECT_EQ(
        Horizontal() ? list_->KeyAtPoint(c.Along, c.Across, velocity) : list_->KeyAtPoint(c.Across, -c.Along, velocity),
        c.Note)
        << c.Along;
    EXPECT_EQ(velocity, c.Velocity) << c.Along;
  }
}

TEST_P(Keyboard, DrawsAllOctavesAndPressedKeys) {
  const TPoint size = Turned({160, 40});
  const auto image = TDIB::CreateDIB(size.X, size.Y);
  // The target begins in the middle of an octave.
  const int offset = Horizontal() ? 35 : 160 + 35;
  const int held[] = {12, 15};
  list_->DrawKeyboard(*image, offset, 0, held);
  const auto at = [&](int along, int across) {
    const int place = along - 35;
    return Horizontal() ? image->GetPixel(place, across) : image->GetPixel(across, 159 - place);
  };
  EXPECT_EQ(at(36, 30), White);
  EXPECT_EQ(at(49, 10), Black);
  EXPECT_EQ(at(71, 30), WhiteDown);
  EXPECT_EQ(at(77, 10), Black) << "a black key beside a pressed white key is not pressed";
  EXPECT_EQ(at(90, 10), BlackDown);
  EXPECT_EQ(at(85, 30), White);
  EXPECT_EQ(at(194, 30), White);
}

INSTANTIATE_TEST_SUITE_P(Both, Keyboard, ::testing::Values(trHorizontal, trVertical));
