#pragma once

#include "runtime/Text.h"

// Converts the settings of a module's sample to the text that users see, and back.

namespace meshlo {

enum TSampleTextKind : int {
  stPitch = 1,
  stSteps = 2,
  stFirstPercent = 3,
  stLastPercent = 8,
};

/// Converts a value from 0 to 1 to text, or back if `toText` is false. Returns false, and changes nothing, for
/// unreadable strings and for other kinds.
bool ChannelSampleParamText(int kind, bool toText, double& value, String& text);

/// Returns a string such as "+100 cents".
String PitchCentsText(int cents);

}  // namespace meshlo
