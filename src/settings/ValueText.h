#pragma once

#include "runtime/Text.h"

// Values that the user types for a parameter, as the share of its range from 0 to 1. Letter case and blanks around the
// number do not count. False, and the value stays, when the text is no such value or longer than 63 characters.

namespace meshlo {

/// A number in front of the unit, limited to min..max, over `range`; a range that begins below zero lies around 0.5.
/// The centre's word without the unit gives 0.5.
bool ParseRangedValueText(StringView text, int range, double& value, StringView unitWord, StringView centreWord,
                          float min, float max);
/// A number with or without "%", from 0 or, when bipolar, from -range.
bool ParsePercentText(StringView text, int range, bool bipolar, double& value);

}  // namespace meshlo
