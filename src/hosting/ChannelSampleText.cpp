/*
 * Converts values from 0 to 1 to translated text and back, with the kind choosing between cents,
 * steps and percent. The number ranges are the same in both directions, so displayed text can be
 * read in again.
 */
#include "hosting/ChannelSampleText.h"

#include <algorithm>
#include <cmath>

#include "settings/Translation.h"
#include "settings/ValueText.h"

namespace meshlo {
namespace {

constexpr int PitchRange = 1200, MaxSteps = 48;

// A pitch value of 0.75 gives 1800 - 1200 = +600 cents. Steps run from 1 at value 0 to 48 at value
// 1.
String ToText(int kind, double value) {
  if (kind == stPitch) return PitchCentsText(static_cast<int>(std::lrint(value * 2 * PitchRange)) - PitchRange);
  if (kind == stSteps) return IntToText(std::lrint(value * (MaxSteps - 1)) + 1);
  return IntToText(std::lrint(value * 100)) + u"%";
}

}  // namespace

bool ChannelSampleParamText(int kind, bool toText, double& value, String& text) {
  if (kind < stPitch || kind > stLastPercent) return false;
  if (toText) {
    text = ToText(kind, value);
    return true;
  }
  if (kind == stPitch) {
    const String one = TranslateText(u"Cent");
    String unit = TranslateText(u"Cents");
    // Without a number, the word "Cent" stands for the middle value. After a number it is the unit, and a translation
    // may write each of its forms differently.
    if (std::ranges::any_of(text, [](char16_t c) { return c >= u'0' && c <= u'9'; })) {
      // The last form found wins. "100 cents" contains both "cent" and "cents", and the longer one
      // has to be taken as the unit.
      for (const StringView word : {u"Cent", u"Cents", u"cent", u"cents"}) {
        const String shown = TranslateText(word);
        if (!shown.empty() && FindText(text, shown) != StringView::npos) unit = shown;
      }
    }
    return ParseRangedValueText(text, PitchRange, value, unit, one, -PitchRange, PitchRange);
  }
  if (kind >= stFirstPercent) return ParsePercentText(text, 100, false, value);
  std::int64_t steps = 0;
  if (!ParseInt(text, steps)) return false;
  // The inverse of ToText: step 25 gives 24 / 47, which is shown as 25 again.
  value = static_cast<double>(steps - 1) / (MaxSteps - 1);
  return true;
}

String PitchCentsText(int cents) {
  const String unit = TranslateText(std::abs(cents) == 1 ? u"cent" : u"cents");
  return (cents > 0 ? u"+" : u"") + FormatText(TranslateText(u"%d %s"), {IntToText(cents), unit});
}

}  // namespace meshlo
