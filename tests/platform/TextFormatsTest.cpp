/*
 * Tests for small helpers that read and write text formats, for number functions, for progress
 * reports and for snapping rectangles. Most of them call a function with fixed input and compare
 * the result. The progress and snapping tests also depend on the order of calls: scopes nest, and
 * each snap passes its remaining distances on to the next call.
 */
#include "platform/TextFormats.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "platform/Numbers.h"
#include "platform/Progress.h"
#include "platform/SnapRect.h"

using namespace meshlo;

TEST(TextFormats, IgnoresLetterCaseOfNamesAndSkipsComments) {
  String name, value;
  EXPECT_TRUE(MatchNameValueLine(u"path=C:/a=b", u"PATH", value));
  EXPECT_EQ(value, u"C:/a=b");
  // A line that begins with an apostrophe is a comment and matches nothing, not even its own first
  // word. The value is emptied then, so no earlier result remains in it.
  EXPECT_FALSE(MatchNameValueLine(u"'path=x", u"'path", value));
  EXPECT_EQ(value, u"");
  SplitNameValue(u"Key=a=b", name, value);
  EXPECT_EQ(name + u"|" + value, u"Key|a=b");
  SplitNameValue(u"key=", name, value);
  // A name without a value counts as no pair at all, and both results are empty.
  EXPECT_EQ(name + value, u"");
}

TEST(TextFormats, RemovesCodesFromCaptions) {
  const struct {
    StringView Source, Caption;
    unsigned Flags;
  } cases[] = {
      {u"^.xLabel", u"Label", CaptionMarked},
      {u"^_hidden^Text", u"Text", CaptionHidden},
      {u"^?x^Y", u"Y", 0},
      {u"^", u"^", 0},
      {u"^a^bC", u"C", 0},
      {u"^.", u"", CaptionMarked},
      {u"^`open", u"open", CaptionHidden},
  };
  for (const auto& test : cases) {
    // Starting from 99 proves that the flags are also written when the text has no code that sets
    // one.
    unsigned flags = 99;
    EXPECT_EQ(ParseCaptionCodes(test.Source, flags), test.Caption);
    EXPECT_EQ(flags, test.Flags) << ToUtf8(test.Source);
  }
}

TEST(TextFormats, FormatsNumbersVersionsAndUrls) {
  EXPECT_EQ(IntToStrPad(7, 3, u'0'), u"007");
  // The width counts digits only, so the sign comes on top of it, and longer numbers are not cut.
  EXPECT_EQ(IntToStrPad(-7, 3, u'0'), u"-007");
  EXPECT_EQ(IntToStrPad(12345, 3, u'0'), u"12345");
  EXPECT_EQ(ParseVersionTriple(u"1.2.3"), 1002003);
  // Each part has room for three digits: 1.2.3 becomes 1002003. A last part of 3500 would spill
  // into the middle one, so the mapping turns it into 500, and 500 into 1, which keeps the two in
  // order. In 20.98 the part stays as it is.
  EXPECT_EQ(ParseVersionTriple(u"20.99.3500", MapStateVersionPart), 20099500);
  EXPECT_EQ(ParseVersionTriple(u"20.99.500", MapStateVersionPart), 20099001);
  EXPECT_EQ(ParseVersionTriple(u"20.98.500", MapStateVersionPart), 20098500);
  EXPECT_EQ(UrlEncode(u"a b/c-%é"), u"a+b/c%2D%25%C3%A9");
}

TEST(Numbers, ScaleWithoutOverflow) {
  // The product 2^64 does not fit into 64 bits, but the quotient 2^61 does, so the product needs a
  // wider type. If the quotient itself is too large, the error is the same as for a zero divisor.
  EXPECT_EQ(MulDiv64(std::int64_t(1) << 62, 4, 8), std::int64_t(1) << 61);
  EXPECT_EQ(MulDiv64(-7, 3, 2), -10);
  EXPECT_THROW(MulDiv64(1, 1, 0), EDivByZero);
  EXPECT_THROW(MulDiv64(std::int64_t(1) << 62, 4, 1), EDivByZero);
  // Halves go to the even neighbor: 1.5 and 2.5 both become 2.
  EXPECT_EQ(ScaleInt(3, 0.5f), 2);
  EXPECT_EQ(ScaleInt(5, 0.5f), 2);
}

TEST(Numbers, UseRadians) {
  constexpr double quarter = std::numbers::pi / 2;
  float sine, cosine;
  SinCosSingle(static_cast<float>(quarter), sine, cosine);
  EXPECT_FLOAT_EQ(sine, 1);
  EXPECT_NEAR(cosine, 0, 1e-6);
  EXPECT_FLOAT_EQ(ArcTan2Single(0, -1), static_cast<float>(2 * quarter));
  EXPECT_FLOAT_EQ(TanSingle(static_cast<float>(quarter / 2)), 1);
  EXPECT_DOUBLE_EQ(ArcSinDouble(-1), -quarter);
  EXPECT_TRUE(std::isnan(ArcSinDouble(1.5)));
}

TEST(Numbers, RaiseAnyBaseToPositiveIntegers) {
  EXPECT_EQ(PowerSingle(0, 0), 1);
  EXPECT_EQ(PowerSingle(0, 3), 0);
  EXPECT_EQ(PowerSingle(-2, 3), -8);
  EXPECT_EQ(PowerSingle(4, 0.5f), 2);
  EXPECT_TRUE(std::isnan(PowerSingle(-2, -1)));
  EXPECT_EQ(RoundHalfUpSingle(-1.7f), -1);
  // Adding 0.5 to it in single precision would already give 1.
  EXPECT_EQ(RoundHalfUpSingle(0.49999997f), 0) << "the largest number below 0.5";
}

TEST(Progress, CallsTheInnermostCallbackOfTheThread) {
  ReportProgressText(nullptr, u"ignored", 1, 2);
  EXPECT_EQ(ProgressText(), u"");
  int last = 0;
  {
    const ProgressScope outer([&](const void*, std::int32_t value, std::int32_t) { last = value; });
    {
      // A scope without a callback silences the one around it, which takes over again when the
      // inner scope ends.
      const ProgressScope inner(nullptr);
      ReportProgressValue(nullptr, 5, 10);
    }
    EXPECT_EQ(last, 0);
    ReportProgressText(nullptr, u"half", 5, 10);
    EXPECT_EQ(ProgressText(), u"half");
  }
  ReportProgressValue(nullptr, 7, 10);
  EXPECT_EQ(last, 5);
}

TEST(SnapRect, SnapsToTheNearestEdge) {
  // On input these are the largest distances that still snap; on return they hold the distances
  // found. The left edge at 104 is 4 away from the right edge at 100, and the top edge at 13 is 3
  // away from 10. Passing them on lets the nearest of several neighbors win.
  std::int32_t dx = 10, dy = 10;
  // 4 pixels to the right of the target, and 3 below its top.
  TRect moved{104, 13, 154, 63};
  SnapRectToRect(moved, moved, {0, 10, 100, 200}, dx, dy);
  EXPECT_EQ(moved, (TRect{100, 10, 150, 60}));
  EXPECT_EQ(dx, 4);
  // A neighbor at a distance of 5 is further away, and has no effect.
  SnapRectToRect(moved, {104, 13, 154, 63}, {159, 0, 300, 200}, dx, dy);
  EXPECT_EQ(moved.Left, 100);
}
