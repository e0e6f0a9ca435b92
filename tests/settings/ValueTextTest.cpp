/*
 * Checks the parsing of typed cents and percentages into values from 0 to 1. Numbers outside the
 * range are limited to it. Text that cannot be used returns false and leaves the value alone.
 */
#include "settings/ValueText.h"

#include <gtest/gtest.h>

using namespace meshlo;

TEST(ValueText, ParsesCents) {
  struct {
    StringView Text;
    // The range of -1200 to 1200 maps to 0 to 1: 600 gives (600 + 1200) / 2400 = 0.75, and 5000 is
    // limited to 1200, which gives 1.
    double Value;
  } const cases[] = {{u"600 Cents", 0.75}, {u"-1200cents", 0}, {u" -300 ", 0.375},
                     {u"5000", 1},         {u"700 CENT", 0.5}, {u"0", 0.5}};
  for (const auto& [text, expected] : cases) {
    double value = -1;
    EXPECT_TRUE(ParseRangedValueText(text, 1200, value, u"Cents", u"Cent", -1200, 1200));
    EXPECT_DOUBLE_EQ(value, expected) << ToUtf8(text);
  }
  double value = -1;
  for (const StringView text : {u"nothing", u"cents", u"50%", u"1/4"}) {
    EXPECT_FALSE(ParseRangedValueText(text, 1200, value, u"Cents", u"Cent", -1200, 1200)) << ToUtf8(text);
  }
  EXPECT_EQ(value, -1) << "invalid text does not change the value";
}

TEST(ValueText, ParsesPercentages) {
  struct {
    StringView Text;
    bool Bipolar;
    // A bipolar value is (percent + 100) / 200, so -20 gives 0.4; otherwise it is percent / 100.
    double Value;
  } const cases[] = {
      {u"50%", false, 0.5}, {u"150%", false, 1}, {u"-20", true, 0.4}, {u"100 %", true, 1}, {u"-500", true, 0}};
  for (const auto& [text, bipolar, expected] : cases) {
    double value = -1;
    EXPECT_TRUE(ParsePercentText(text, 100, bipolar, value));
    EXPECT_DOUBLE_EQ(value, expected) << ToUtf8(text);
  }
  double value = -1;
  EXPECT_FALSE(ParsePercentText(u"", 100, false, value));
  EXPECT_FALSE(ParsePercentText(u"none", 100, false, value));
  // Text of 64 characters is refused, while the 63 digits below are still read.
  EXPECT_FALSE(ParsePercentText(String(64, u'1'), 100, false, value));
  EXPECT_EQ(value, -1);
  EXPECT_TRUE(ParsePercentText(String(63, u'1'), 100, false, value));
}
