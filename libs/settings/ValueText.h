#pragma once

#include "runtime/Text.h"

// Parses values that the user types for a parameter. The result is the position in the parameter's range, from 0 to 1.
// Letter case is ignored, as are blanks around the number. If the text is not such a value, or longer than 63
// characters, the functions return false and leave the value as it is.

namespace meshlo {

/// Parses a number in front of the unit, limits it to min..max and divides it by `range`. If `min` is negative,
/// -range..range becomes 0..1. The word for the center gives 0.5, unless the text also contains the unit.
bool ParseRangedValueText(StringView text, int range, double& value, StringView unitWord, StringView centerWord,
                          float min, float max);
/// Parses a number with or without "%", and limits it to 0..range, or to -range..range if the parameter is bipolar.
bool ParsePercentText(StringView text, int range, bool bipolar, double& value);

}  // namespace meshlo
