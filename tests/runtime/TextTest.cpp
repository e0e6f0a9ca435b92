/*
 * Checks the conversion between UTF-8 and UTF-16 and the small functions that compare, search,
 * parse and cut text.
 */
#include "runtime/Text.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace meshlo;

TEST(Text, ConvertsBetweenUtf8AndUtf16) {
  EXPECT_EQ(ToUtf16("a\xC3\xA9\xF0\x9F\x8E\xB5"), u"a\u00E9\U0001F3B5");
  EXPECT_EQ(ToUtf8(u"a\u00E9\U0001F3B5"), "a\xC3\xA9\xF0\x9F\x8E\xB5");
}

TEST(Text, ReplacesDamagedSequences) {
  // A sequence of the right shape with a forbidden value, such as ED A0 80 for the surrogate D800,
  // gives one U+FFFD in all. C0 can start no sequence, so C0 and AF count one by one.
  struct {
    const char* Utf8;
    String Expected;
  } cases[] = {
      {"\xFFz", u"\uFFFDz"},     {"\xC3", u"\uFFFD"},         {"\xC0\xAF", u"\uFFFD\uFFFD"},
      {"\xE2\x82z", u"\uFFFDz"}, {"\xED\xA0\x80", u"\uFFFD"}, {"\xF4\x90\x80\x80", u"\uFFFD"},
  };
  for (const auto& c : cases) EXPECT_EQ(ToUtf16(c.Utf8), c.Expected);
  EXPECT_EQ(ToUtf8(String(1, char16_t(0xD800))), "\xEF\xBF\xBD");
}

TEST(Text, ChangesCaseOfAsciiOnly) {
  EXPECT_EQ(UpperCase(u"az\u00E9"), u"AZ\u00E9");
  EXPECT_TRUE(SameText(u"Shared DATA", u"shared data"));
  EXPECT_FALSE(SameText(u"\u00E9", u"\u00C9"));
  EXPECT_EQ(FindText(u"Main Output", u"OUT"), 5u);
  EXPECT_EQ(FindText(u"Main", u"x"), String::npos);
}

TEST(Text, ParsesWholeNumbersOnly) {
  EXPECT_EQ(TextToInt(u" -12 ", 7), -12);
  EXPECT_EQ(TextToInt(u"$1F", 7), 31);
  EXPECT_EQ(TextToInt(u"12x", 7), 7);
  EXPECT_EQ(TextToInt(u"", 7), 7);
  // One more than INT64_MAX gives the default, 7, instead of a wrapped number.
  EXPECT_EQ(TextToInt(u"9223372036854775808", 7), 7);
  double value = 0;
  EXPECT_TRUE(ParseFloat(u"1.5e1", value));
  EXPECT_EQ(value, 15);
  EXPECT_FALSE(ParseFloat(u"1,5", value));
  EXPECT_FALSE(ParseFloat(u"nan", value));
  EXPECT_EQ(FloatToText(0.1), u"0.1");
}

TEST(Text, CutsTextBetweenCharacters) {
  char buffer[4];
  std::memset(buffer, 'x', sizeof buffer);
  // The text and its closing zero need 5 bytes. Stopping after 3 would split the last character,
  // C3 A9, so just "ab" remains. The x bytes would reveal a missing zero.
  CopyUtf8(buffer, sizeof buffer, "ab\xC3\xA9");
  EXPECT_STREQ(buffer, "ab");
}
