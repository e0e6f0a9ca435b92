#pragma once

#include "bundle/cocoa/Object.h"

using Display = struct _XDisplay;

namespace meshlo::cocoa {

/// An application object. All of them use the same run loop. A module first creates its own, and later switches to the
/// host's in order to share its State.
class Application : public Object {
 public:
  TApplicationGlobalState State{};
  int References = 1;  // the first one is the creator's

  void GetProperty(int id, const PropertyBuffer& buffer) override;
};

/// Creates Qt's application unless the process has one. Without a display, windows exist only in memory. Returns false
/// if the process has an application that cannot show windows, or if Qt has already shut down.
bool StartApplication();
/// Returns whether the display is an X11 display, which the windows of plug-ins need.
bool HasX11();
/// Returns the X11 connection whose events Qt reads.
Display* QtDisplay();
/// Returns whether there is no display, so that no window is visible and no dialog can be answered.
bool IsOffscreen();

/// Environment variables by which a desktop makes Qt enlarge everything, or the content of single screens.
constexpr const char* ScaleVariable = "QT_SCALE_FACTOR";
constexpr const char* ScreenScalesVariable = "QT_SCREEN_SCALE_FACTORS";
/// Returns the factor by which the program enlarges its windows: 1 to 4, in steps of 0.25 below 2 and of 0.5 above. It
/// follows from the desktop's dots per inch or from its scale factors for Qt, whichever is larger.
double PixelDensity();
void SendToApplications(int event);

}  // namespace meshlo::cocoa
