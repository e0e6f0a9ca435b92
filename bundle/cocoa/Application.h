#pragma once

#include "bundle/cocoa/Object.h"

using Display = struct _XDisplay;

namespace meshlo::cocoa {

/// An application object. There can be several over the one run loop: modules make their own and later share the
/// host's, with the state that belongs to it.
class Application : public Object {
 public:
  TApplicationGlobalState State{};
  int References = 1;  // the creator's

  void GetProperty(int id, const PropertyBuffer& buffer) override;
};

/// Makes the toolkit's application unless the process has one. Without a display it works off screen. False when the
/// process runs one that cannot show windows.
bool StartApplication();
/// There is a display that foreign windows can be shown on.
bool HasX11();
/// The connection whose events Qt reads.
Display* QtDisplay();
/// Nobody can see a window or answer a dialog.
bool IsOffscreen();

/// By these a desktop asks the toolkit to enlarge everything, or what is on one screen.
constexpr const char* ScaleVariable = "QT_SCALE_FACTOR";
constexpr const char* ScreenScalesVariable = "QT_SCREEN_SCALE_FACTORS";
/// How many pixels of the screen one of a program's lengths takes, in quarters: as the desktop is set up, by its dots
/// per inch or by what it asks of the toolkit.
double PixelDensity();
void SendToApplications(int event);

}  // namespace meshlo::cocoa
