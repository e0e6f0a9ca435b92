#pragma once

#include "raster/DIB.h"
#include "toolkit/look/DispMetrics.h"

namespace meshlo {

struct TWireLook {
  TPixel Color = 0;  // with its alpha
  float Width = 1;   // at 96 pixels per inch
  float Phase = 0;   // position of the arrows that run from the output to the input, 0 to 1
  float Gauge = -1;  // level of the ring around the middle, 0 to 1; no ring if negative
};

/// Draws a curve between the centers of two ports, with arrows in the middle if it is long enough.
void DrawWire(TDIB& image, const TDispMetrics& metrics, TPoint input, TPoint output, const TWireLook& look);
/// Returns the distance between the curve and a point near its middle.
double DistanceFromWire(TPoint input, TPoint output, TPointD at);

}  // namespace meshlo
