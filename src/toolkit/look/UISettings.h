#pragma once

#include <cstdint>

// How the user wants the interface: settings that all of the maker's products share. Main thread only.

namespace meshlo {

extern std::int32_t FancyAnimationsLevel;  // 0 none to 3
extern bool MenuTransparency;
extern bool HighVisibilityEnabled;  // buttons stay lit as their HighVisibility says

/// Called after the settings above or the scale changed, for what the controls derive from them.
extern void (*OnUISettingsChanged)();

/// Reads the settings and applies them. Missing ones keep their value.
void ReadSharedUISettings();

}  // namespace meshlo
