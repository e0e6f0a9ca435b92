/*
 * Checks how memo strings step through a text and find words and lines, with indices that count
 * UTF-16 units. Stops repeats a step until the text ends, so one comparison covers a whole walk.
 */
#include "toolkit/text/MemoStrings.h"

#include <gtest/gtest.h>

using namespace meshlo;

namespace {

using Span = TQuickMemoStrings::TSpan;

TQuickMemoStrings TextOf(StringView text) {
  TQuickMemoStrings strings;
  strings.Text = text;
  return strings;
}

/// Returns all indices at which repeated steps stop.
template <class Step>
std::vector<int> Stops(int place, Step step) {
  // A step that can go no further must return its own argument, or this loop would not end.
  std::vector<int> stops;
  for (int next = step(place); next != place; next = step(place)) stops.push_back(place = next);
  return stops;
}

}  // namespace

TEST(MemoStrings, StepsOverWholeCharacters) {
  // The emoji takes indices 1 and 2, and both accents belong to the e at 3.
  const auto text = TextOf(u"a\U0001F600e\u0301\u0302.");
  EXPECT_EQ(Stops(0, [&](int i) { return text.NextCharacter(i); }), (std::vector{1, 3, 6, 7}));
  EXPECT_EQ(Stops(7, [&](int i) { return text.PreviousCharacter(i); }), (std::vector{6, 3, 1, 0}));
}

TEST(MemoStrings, StepsOverWordsOfAnyScript) {
  // A step takes the punctuation and spaces after a word along, as from 2 to 7, but crosses just
  // one line break at a time.
  const auto text = TextOf(u"  one, \u00E9t\u00E9 \u03B1\u03B2\r\rend");
  EXPECT_EQ(Stops(0, [&](int i) { return text.NextWord(i); }), (std::vector{2, 7, 11, 13, 14, 15, 18}));
  EXPECT_EQ(Stops(18, [&](int i) { return text.PreviousWord(i); }), (std::vector{15, 14, 13, 11, 7, 2, 0}));
}

TEST(MemoStrings, FindsTheWordAndLineAtAnIndex) {
  const auto text = TextOf(u"two words\r\rlast");
  EXPECT_EQ(text.WordAt(1), (Span{0, 3}));
  EXPECT_EQ(text.WordAt(3), (Span{0, 3})) << "the index after a word belongs to the word";
  EXPECT_EQ(text.WordAt(4), (Span{4, 9}));
  EXPECT_EQ(text.WordAt(10), (Span{10, 10}));
  // A line includes the break that ends it, so the empty line at 10 is one unit long.
  EXPECT_EQ(text.LineAt(5), (Span{0, 10}));
  EXPECT_EQ(text.LineAt(10), (Span{10, 11}));
  EXPECT_EQ(text.LineAt(15), (Span{11, 15}));
}
