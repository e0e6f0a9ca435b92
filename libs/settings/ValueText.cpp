/*
 * Converts typed numbers to positions from 0 to 1. Both parsers cut off the unit, clamp the number
 * and then scale it, and they write the result only after parsing has succeeded.
 */
#include "settings/ValueText.h"

#include <algorithm>

namespace meshlo {
namespace {

constexpr std::size_t LongestText = 63;

bool IsValidLength(StringView text) { return !text.empty() && text.size() <= LongestText; }

/// Returns npos if the word is empty, as it can be in a translation.
std::size_t FindWord(StringView text, StringView word) {
  return word.empty() ? StringView::npos : FindText(text, word);
}

double FractionOfRange(double number, int range, bool bipolar) {
  // Avoids a division by zero: an empty range gives its center or its start.
  if (range == 0) return bipolar ? 0.5 : 0;
  // With a range of 50, -25 gives -25 / 100 + 0.5 = 0.25 if bipolar, while 25 gives 0.5 if not.
  return bipolar ? number / (2.0 * range) + 0.5 : number / range;
}

}  // namespace

bool ParseRangedValueText(StringView text, int range, double& value, StringView unitWord, StringView centerWord,
                          float min, float max) {
  if (!IsValidLength(text)) return false;
  const std::size_t unit = FindWord(text, unitWord);
  if (unit == StringView::npos && FindWord(text, centerWord) != StringView::npos) {
    value = 0.5;
  } else {
    double number = 0;
    // Without a unit, npos makes substr take the whole text.
    if (!ParseFloat(Trim(text.substr(0, unit)), number)) return false;
    value = FractionOfRange(std::clamp(number, double(min), double(max)), range, min < 0);
  }
  return true;
}

bool ParsePercentText(StringView text, int range, bool bipolar, double& value) {
  if (!IsValidLength(text)) return false;
  double number = 0;
  if (!ParseFloat(Trim(text.substr(0, text.find(u'%'))), number)) return false;
  value = FractionOfRange(std::clamp(number, bipolar ? -double(range) : 0.0, double(range)), range, bipolar);
  return true;
}

}  // namespace meshlo
