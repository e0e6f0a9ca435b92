#pragma once

#include <cstdint>

// User interface preferences, shared by all of the maker's products. Main thread only.

namespace meshlo {

extern std::int32_t FancyAnimationsLevel;  // 0 none to 3
extern bool MenuTransparency;
extern bool HighVisibilityEnabled;  // scroll bars stay lit, and buttons depending on their HighVisibility

/// Called after a change of these settings or the scale, to update what the controls derive from them.
extern void (*OnUISettingsChanged)();

/// Reads and applies the settings. Missing settings keep their value.
void ReadSharedUISettings();

}  // namespace meshlo
