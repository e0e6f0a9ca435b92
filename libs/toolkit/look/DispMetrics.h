#pragma once

#include <cstdint>

#include "runtime/Text.h"

// Lengths are designed at 96 pixels per inch and scaled where they are used. Main thread only.

namespace meshlo {

/// A scale of the interface, with the line widths that go with it.
class TDispMetrics {
 public:
  TDispMetrics() { SetPPI(96, 96); }

  void SetPPI(std::int32_t ppi, std::int32_t textPPI);
  void SetSinglePPI(std::int32_t ppi) { SetPPI(ppi, ppi); }
  void SetLineScale(float lineScale);

  std::int32_t ScaleFloor(float value) const;
  float ScaleFloat(float value) const { return value * Scale; }
  std::int32_t ScaleTextFloor(float value) const;
  float ScaleTextFloat(float value) const { return value * TextScale; }
  /// Converts pixels back to a design length.
  float ScaleByRatio(float value) const { return value * InvScale; }

  std::int32_t GraphicsPPI = 96;  // 96 to 384
  float Scale = 1;                // a multiple of 0.25, or of 0.5 from 2 on
  float InvScale = 1;
  std::int32_t TextPPI = 96;
  float TextScale = 1;
  std::int32_t LineWidth = 1;
  std::int32_t ThinLineWidth = 1;
  float LineWidthF = 1;
  float ThinLineWidthF = 1;
  float LineScale = 1;
  float HalfLineScale = 1;
  std::int32_t ScaleInt = 1;
};

// These exist from InitDispMetrics to DoneDispMetrics.
extern TDispMetrics* UnscaledDispMetrics;  // stays at 96
extern TDispMetrics* DefaultDispMetrics;   // main forms and controls
extern TDispMetrics* MenuDispMetrics;      // menus and small dialogs
extern TDispMetrics* AltDispMetrics;
extern TDispMetrics* WholeDispMetrics;  // whole multiples of 96

extern std::int32_t PPIFlags;         // 1: line widths grow as fast as everything else
extern std::int32_t ScaledTwoPixels;  // how far the pointer moves before a drag starts
extern String DispMetricsNotice;      // why the scale is smaller than requested, or empty

/// Must be called before the first form is created. Also sets up fonts and cursors.
void InitDispMetrics();
void DoneDispMetrics();
/// A `ppi` below 96 selects the resolution of the screen. Other values below 96 select `ppi`.
void ApplyGUIScale(std::int32_t ppi, std::int32_t menuPPI, std::int32_t altPPI, std::int32_t wholePPI,
                   std::int32_t textPPI);
}  // namespace meshlo
