/*
 * Keeps the scales by which the interface converts design lengths to pixels, as a set of global
 * objects for different kinds of windows. InitDispMetrics creates them and passes the screen's
 * resolution to ApplyGUIScale, which fills in defaults, clips the values to the desktop and calls
 * SetPPI on every set except the unscaled one. SetPPI derives all other values from the two
 * resolutions. Fonts and cursors are set up last.
 */
#include "toolkit/look/DispMetrics.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "raster/QuickFont.h"
#include "raster/ScratchImages.h"
#include "toolkit/look/Cursors.h"
#include "toolkit/look/TouchTools.h"
#include "toolkit/look/UISettings.h"
#include "window/MouseHelp.h"
#include "window/Screen.h"

namespace meshlo {

TDispMetrics* UnscaledDispMetrics = nullptr;
TDispMetrics* DefaultDispMetrics = nullptr;
TDispMetrics* MenuDispMetrics = nullptr;
TDispMetrics* AltDispMetrics = nullptr;
TDispMetrics* WholeDispMetrics = nullptr;
std::int32_t PPIFlags = 0;
std::int32_t ScaledTwoPixels = 2;
String DispMetricsNotice;

namespace {

constexpr double DesignPPI = 96;
constexpr TDispMetrics** AllSets[] = {&UnscaledDispMetrics, &DefaultDispMetrics, &MenuDispMetrics, &AltDispMetrics,
                                      &WholeDispMetrics};

/// Rounds down. Takes a `double`, because in a `float` the subtraction would turn some whole numbers into the next
/// lower one.
std::int32_t Floor(double value) { return static_cast<std::int32_t>(std::lrint(value - 0.4999999601976776)); }

}  // namespace

void TDispMetrics::SetPPI(std::int32_t ppi, std::int32_t textPPI) {
  const double scale = std::clamp(ppi, 96, 384) / DesignPPI;
  // Graphics use steps of 0.25 below 2 and of 0.5 above, so 110 becomes 1.25 and 220 becomes 2.5.
  // Text keeps the exact resolution: 110 gives a TextScale of about 1.146.
  Scale = static_cast<float>(scale < 2 ? std::nearbyint(scale * 4) / 4 : std::nearbyint(scale * 2) / 2);
  GraphicsPPI = static_cast<std::int32_t>(std::lrint(Scale * DesignPPI));
  InvScale = 1 / Scale;
  TextPPI = textPPI;
  TextScale = static_cast<float>(textPPI / DesignPPI);
  constexpr int linesFollowScale = 1;
  if (GraphicsPPI == 96) {
    SetLineScale(1);
  } else {
    // Without the flag, lines grow at half speed: a Scale of 3 gives 1.5 and still a width of 1,
    // and 4 gives a width of 2.
    SetLineScale(PPIFlags & linesFollowScale ? Scale : std::max(Scale / 2, 1.f));
  }
  ScaleInt = Floor(Scale);
  // This global is shared by all sets, so the last call on any of them decides it. ApplyGUIScale
  // passes the same `textPPI` to each.
  ScaledTwoPixels = ScaleTextFloor(2);
}

void TDispMetrics::SetLineScale(float lineScale) {
  LineScale = lineScale;
  // Unlike the thin width, this one has no lower bound, so `lineScale` must be at least 1.
  LineWidth = Floor(lineScale);
  ThinLineWidth = std::max(1, Floor(lineScale * 0.55));
  LineWidthF = static_cast<float>(LineWidth);
  ThinLineWidthF = static_cast<float>(ThinLineWidth);
  HalfLineScale = std::max(lineScale / 2, 1.f);
}

std::int32_t TDispMetrics::ScaleFloor(float value) const { return Floor(value * Scale); }

std::int32_t TDispMetrics::ScaleTextFloor(float value) const { return Floor(value * TextScale); }

void ApplyGUIScale(std::int32_t ppi, std::int32_t menuPPI, std::int32_t altPPI, std::int32_t wholePPI,
                   std::int32_t textPPI) {
  constexpr std::int32_t minDesktopHeight = 512;  // the height in design pixels that must fit
  if (ppi < 96) ppi = std::max(Screen->PixelsPerInch(), 96);
  if (menuPPI < 96) menuPPI = ppi;
  if (altPPI < 96) altPPI = ppi;
  // A desktop 1080 pixels high gives 202. A request for 288 is cut to that, and SetPPI then rounds
  // it to a scale of 2.
  const std::int32_t limit = Screen->DesktopRect().Height() * 96 / minDesktopHeight;
  if (limit < std::max({ppi, menuPPI, altPPI})) {
    ppi = std::min(ppi, limit);
    menuPPI = std::min(menuPPI, limit);
    altPPI = std::min(altPPI, limit);
    DispMetricsNotice = u"The GUI scaling factor has been clipped for safety on this desktop.";
  }
  // These defaults come after the clipping, so they take over the clipped `ppi`. Values passed
  // explicitly are not clipped.
  if (wholePPI < 96) wholePPI = ppi;
  if (textPPI < 96) textPPI = ppi;
  DefaultDispMetrics->SetPPI(ppi, textPPI);
  DisplayScale = DefaultDispMetrics->Scale;
  MenuDispMetrics->SetPPI(menuPPI, textPPI);
  AltDispMetrics->SetPPI(altPPI, textPPI);
  // Rounds to the nearest multiple of 96: 143 gives 96, and 144 gives 192.
  WholeDispMetrics->SetPPI((wholePPI + 48) / 96 * 96, textPPI);
  // The type stays the same; the call is made for its notification that the settings have changed.
  SetInputDeviceType(InputDeviceType, true);
  FreeUnusedScratchDIBs();
}

void InitDispMetrics() {
  if (UnscaledDispMetrics) return;
  for (TDispMetrics** set : AllSets) *set = new TDispMetrics;
  const std::int32_t ppi = Screen->PixelsPerInch();
  ApplyGUIScale(ppi, ppi, ppi, ppi, ppi);
  ReadSharedUISettings();
  InitQuickFonts();
  InitCursors();
}

void DoneDispMetrics() {
  // The null pointers let InitDispMetrics run again.
  for (TDispMetrics** set : AllSets) delete std::exchange(*set, nullptr);
}

}  // namespace meshlo
