#pragma once

#include "runtime/Text.h"

// How the settings of a module's sample are shown and typed.

namespace meshlo {

enum TSampleTextKind : int {
  stPitch = 1,
  stSteps = 2,
  stFirstPercent = 3,
  stLastPercent = 8,
};

/// Turns a value from 0 to 1 into its text, or a text into the value. False when the text cannot be read, and for other
/// kinds; both then stay as they are.
bool ChannelSampleParamText(int kind, bool toText, double& value, String& text);

/// "+100 cents".
String PitchCentsText(int cents);

}  // namespace meshlo
