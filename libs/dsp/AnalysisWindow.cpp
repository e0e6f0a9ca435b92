/*
 * Computes window functions for spectral analysis. The kinds that go through Fill are weighted
 * sums of cosines and differ just in their coefficients, while the others have formulas of their
 * own. The finished values are then added up, so that a caller can scale its spectrum by the sum.
 */
#include "dsp/AnalysisWindow.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "bindings/SignalLibrary.h"

namespace meshlo {
namespace {

constexpr double Pi = std::numbers::pi;

/// The sum of c[i] cos(i x) with alternating signs. x runs from 0 to 2 pi.
struct CosineSum {
  // Coefficients left out of an initializer are 0, so a shorter series simply ends early.
  double c[5];

  double operator()(double x) const {
    return c[0] - c[1] * std::cos(x) + c[2] * std::cos(2 * x) - c[3] * std::cos(3 * x) + c[4] * std::cos(4 * x);
  }
};

// The last sample lies at x = 2 pi, which makes the window symmetric: Hann with length 5 gives 0,
// 0.5, 1, 0.5, 0. The lower limit of 1 prevents a division by zero for a single sample.
void Fill(float* buffer, int length, const CosineSum& window) {
  for (int k = 0; k < length; ++k) buffer[k] = static_cast<float>(window(2 * Pi * k / std::max(length - 1, 1)));
}

}  // namespace

double MakeWindow(float* buffer, int length, TWindowKind kind, double parameter) {
  const double half = std::max(length - 1, 1) / 2.0;
  switch (kind) {
    case wkBlackmanHarris:
      Fill(buffer, length, {{0.35875, 0.48829, 0.14128, 0.01168}});
      break;
    case wkBlackmanNuttall:
      Fill(buffer, length, {{0.3635819, 0.4891775, 0.1365995, 0.0106411}});
      break;
    case wkHann:
      Fill(buffer, length, {{0.5, 0.5}});
      break;
    case wkHamming:
      Fill(buffer, length, {{0.53836, 0.46164}});
      break;
    case wkTriangle:
      for (int k = 0; k < length; ++k) buffer[k] = static_cast<float>((half - std::abs(k - half)) / half);
      break;
    case wkGaussian:
      for (int k = 0; k < length; ++k) {
        const double x = (k - half) / (parameter * half);
        buffer[k] = static_cast<float>(std::exp(-0.5 * x * x));
      }
      break;
    case wkKaiser:
      // IPP multiplies the buffer by the window in place, so it has to hold ones first.
      std::fill_n(buffer, std::max(length, 0), 1.f);
      ippsWinKaiser_32f_I(buffer, length, static_cast<float>(2 * parameter / length));
      break;
    case wkTukey: {
      std::fill_n(buffer, std::max(length, 0), 1.f);
      // Each end gets half of the part that is not flat. Length 8 and parameter 0.5 give a slope
      // of 2 and the values 0, 0.5, 1, 1, 1, 1, 0.5, 0. With parameter 1 the slope is 0, and the
      // loop that divides by it does not run.
      const int slope = std::min(static_cast<int>(std::lrint((1 - parameter) * (length * 0.5))), length);
      for (int k = 0; k < slope; ++k) {
        buffer[k] = buffer[length - 1 - k] = static_cast<float>(0.5 - 0.5 * std::cos(k * Pi / slope));
      }
      break;
    }
    case wkFlatTop:
      Fill(buffer, length, {{0.21557895, 0.41663158, 0.277263158, 0.083578947, 0.006947368}});
      break;
    case wkBlackman:
      // An alpha of 0.16 gives the factors 0.42, 0.5 and 0.08. With 0 the window equals Hann.
      Fill(buffer, length, {{(1 - parameter) / 2, 0.5, parameter / 2}});
      break;
  }
  float sum = 0;
  ippsSum_32f(buffer, length, &sum, ippAlgHintAccurate);
  return sum;
}

}  // namespace meshlo
