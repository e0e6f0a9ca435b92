/*
 * Holds the interface preferences in globals and loads them from the shared store when asked. Most
 * values fall back to the current global, whereas the input device type, menu transparency and PPI
 * flags fall back to 0, 1 and 1.
 */
#include "toolkit/look/UISettings.h"

#include "bindings/Registry.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/DispMetrics.h"
#include "toolkit/look/TouchTools.h"
#include "window/Control.h"

namespace meshlo {

std::int32_t FancyAnimationsLevel = 2;
bool MenuTransparency = true;
bool HighVisibilityEnabled = false;
void (*OnUISettingsChanged)() = nullptr;

void ReadSharedUISettings() {
  const TRegIniFile store(u"Software\\Corvalis\\Shared");
  const auto read = [&](StringView name, std::int32_t value) { return store.ReadInteger(u"General", name, value); };
  SetInputDeviceType(read(u"Input device type", 0), true);
  FancyAnimationsLevel = read(u"Fancy animations", FancyAnimationsLevel);
  SmoothingFactor = read(u"Smoothing factor", SmoothingFactor);
  SetAnimationInterval(GetAnimationInterval());
  MenuTransparency = read(u"Menu transparency", 1) != 0;
  // The flag goes in as 0 or 1 for the fallback, and a nonzero number read back counts as on.
  HighVisibilityEnabled = read(u"High Visibility", HighVisibilityEnabled) != 0;
  PPIFlags = read(u"PPI flags", 1);
  ApplyGUIScale(0, 0, 0, 0, 0);
  VerticalWheelSpeed = read(u"Vertical scrolling speed", VerticalWheelSpeed);
  HorizontalWheelSpeed = read(u"Horizontal scrolling speed", HorizontalWheelSpeed);
}

}  // namespace meshlo
