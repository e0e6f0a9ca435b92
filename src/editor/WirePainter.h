#pragma once

#include "raster/DIB.h"
#include "toolkit/look/DispMetrics.h"

namespace meshlo {

struct TWireLook {
  TPixel Color = 0;  // with its alpha
  float Width = 1;   // at 96 pixels per inch
  float Phase = 0;   // of the arrows that run from the output to the input, 0 to 1
  float Gauge = -1;  // of the ring around its middle, 0 to 1; none below 0
};

/// A curve between the centres of two ports, with arrows in its middle when it is long enough.
void DrawWire(TDIB& image, const TDispMetrics& metrics, TPoint input, TPoint output, const TWireLook& look);

}  // namespace meshlo
