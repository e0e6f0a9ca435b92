/*
 * Picks one of four formulas once per call, and then applies it to all values in place.
 */
#include "dsp/ScaleMapping.h"

#include <algorithm>
#include <cmath>

namespace meshlo {

void MapToScale(const TScaleMapping& mapping, float* values, int count, float scale, float size) {
  const auto replace = [&](auto place) {
    for (int i = 0; i < count; ++i) values[i] = static_cast<float>(size * place(double{values[i]} * scale));
  };
  const TScaleMapping m = mapping;
  if (m.Linear && m.FromKnee) {
    replace([=](double x) { return m.Slope * (x - m.Knee); });
  } else if (m.Linear) {
    replace([=](double x) { return m.LinearFactor * x; });
  } else if (m.FromKnee) {
    // Without the lower bound of 0, the logarithm of a negative number would be a NaN.
    replace([=](double x) { return m.LogFactor * std::log(std::max(1 + m.Slope * (x - m.Knee), 0.0)); });
  } else {
    replace([=](double x) {
      // Both pieces give KneePlace at the knee, so the curve has no jump there.
      if (x < m.Knee) return m.KneePlace * x / m.Knee;
      return m.KneePlace + (1 - m.KneePlace) * m.LogFactor * std::log1p(m.Slope * (x - m.Knee));
    });
  }
}

}  // namespace meshlo
