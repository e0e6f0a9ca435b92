/*
 * Resamples byte images by a factor and a shift per axis, with weights computed once per axis.
 * Resize clips the source rectangle, builds one Axis for the columns and one for the rows, and
 * then walks down the target. ResizeRow turns each source row that is needed into floats of the
 * target's width, and a ring of such rows supplies the weighted sum for each target row. Values
 * are rounded and limited to bytes just once, after the vertical step. Target pixels whose center
 * falls outside the source are left untouched.
 */
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "bundle/signal/Image.h"

// Resizes images in two steps: first each source row horizontally, then the rows vertically. Pixels are squares, and
// the first one extends from 0 to 1.

namespace meshlo {

namespace {

// At least one of these bits must be set in `interpolation`. Other bits are ignored.
constexpr int KernelBits = IPPI_INTER_NN | IPPI_INTER_LINEAR | IPPI_INTER_CUBIC | IPPI_INTER_SUPER | IPPI_INTER_LANCZOS;

/// Weights by the distance from the center. The distance is in source pixels, or in target pixels if the image becomes
/// smaller.
struct Kernel {
  // Weight must be zero from this distance on, because Axis doesn't look at pixels further away.
  double Radius;
  double (*Weight)(double distance);
};

double Linear(double x) { return std::max(0.0, 1 - std::fabs(x)); }

// Is 1 at distance 0 and 0 at distances 1 and 2, so unscaled pixels are reproduced. Between 1 and
// 2 it is negative, for example -0.0625 at 1.5, so sums may leave the range of a byte.
double Cubic(double distance) {
  const double x = std::fabs(distance);
  if (x < 1) return (1.5 * x - 2.5) * x * x + 1;
  return x < 2 ? ((-0.5 * x + 2.5) * x - 4) * x + 2 : 0;
}

double Lanczos(double x) {
  constexpr double lobes = 3;
  // At the center the formula below would divide zero by zero. Its limit there is 1.
  if (std::fabs(x) < 1e-9) return 1;
  if (std::fabs(x) >= lobes) return 0;
  const double angle = std::numbers::pi * x;
  return lobes * std::sin(angle) * std::sin(angle / lobes) / (angle * angle);
}

constexpr Kernel LinearKernel{1, Linear}, CubicKernel{2, Cubic}, LanczosKernel{3, Lanczos};

/// For each target pixel along one axis, the source pixels of which it consists, with their weights.
class Axis {
 public:
  int First = 0;  // first target pixel that shows the source
  int Count = 0;
  int Taps = 1;

  // The source column or row of the first weight, counted from the start of the image and not of
  // the rectangle. It never decreases with i, which Resize relies on.
  int Start(int i) const { return starts_[static_cast<std::size_t>(i)]; }
  const float* Weights(int i) const { return weights_.data() + static_cast<std::ptrdiff_t>(i) * Taps; }

  Axis(int sourceFirst, int sourceEnd, int targetFirst, int targetEnd, double factor, double shift, int interpolation) {
    constexpr double slack = 1e-9;
    // Maps the center of a target pixel back to the source, as target = source * factor + shift.
    // Pixels at both ends whose center misses the source are dropped. The slack keeps those that
    // miss it by a rounding error. If none remain, Count is 0.
    auto middle = [=](int target) { return (target + 0.5 - shift) / factor; };
    while (targetFirst < targetEnd && middle(targetFirst) < sourceFirst - slack) ++targetFirst;
    while (targetFirst < targetEnd && middle(targetEnd - 1) > sourceEnd + slack) --targetEnd;
    First = targetFirst;
    Count = targetEnd - targetFirst;

    const int length = sourceEnd - sourceFirst;
    const double size = std::max(1.0, 1 / factor);  // width of a target pixel in source pixels, at least 1
    // Averaging by area applies when the image shrinks. Otherwise IPPI_INTER_SUPER without the
    // linear or cubic bit uses the Lanczos kernel.
    const bool nearest = interpolation & IPPI_INTER_NN, area = interpolation & IPPI_INTER_SUPER && factor < 1;
    const Kernel& kernel = interpolation & IPPI_INTER_LINEAR  ? LinearKernel
                           : interpolation & IPPI_INTER_CUBIC ? CubicKernel
                                                              : LanczosKernel;
    const double radius = nearest ? 0 : area ? size / 2 : kernel.Radius * size;
    // A window of width 2 * radius touches at most this many pixels. A shorter source limits the
    // number, and its edge pixels then collect the remaining weights.
    Taps = std::min(static_cast<int>(std::ceil(2 * radius)) + 1, length);
    starts_.resize(static_cast<std::size_t>(Count));
    weights_.resize(static_cast<std::size_t>(Count) * static_cast<std::size_t>(Taps));
    for (int i = 0; i < Count; ++i) {
      const double center = std::clamp(middle(First + i), double(sourceFirst), double(sourceEnd)) - sourceFirst;
      const int from = static_cast<int>(std::floor(center - radius)),
                to = static_cast<int>(std::floor(center + radius));
      // Moves the window inside the source, so that reading Taps pixels from here stays within the
      // rectangle.
      const int start = std::clamp(from, 0, length - Taps);
      starts_[static_cast<std::size_t>(i)] = sourceFirst + start;
      float* weights = weights_.data() + static_cast<std::ptrdiff_t>(i) * Taps;
      double sum = 0;
      // The first pass adds up the raw weights, and the second divides by their sum so that they
      // total 1 and brightness is kept.
      for (int pass = 0; pass < 2; ++pass) {
        for (int pixel = from; pixel <= to; ++pixel) {
          // The area weight is the length of the pixel inside the window. With factor 0.4, target
          // pixel 0 covers 0 to 2.5, so the weights 1, 1 and 0.5 become 0.4, 0.4 and 0.2.
          const double weight = nearest ? 1
                                : area
                                    ? std::min(pixel + 1.0, center + radius) - std::max<double>(pixel, center - radius)
                                    : kernel.Weight((pixel + 0.5 - center) / size);
          // Beyond its edge, the source continues with its last pixel.
          const int tap = std::clamp(std::clamp(pixel, 0, length - 1) - start, 0, Taps - 1);
          // Several pixels can share a tap, hence the addition. With linear weights and factor 2,
          // target pixel 0 has its center at 0.25. Pixel -1 contributes 0.25 and pixel 0
          // contributes 0.75, so source pixel 0 gets the full weight.
          pass == 0 ? sum += weight : weights[tap] += static_cast<float>(weight / sum);
        }
      }
    }
  }

 private:
  std::vector<int> starts_;
  std::vector<float> weights_;
};

// `source` is the start of the whole row, while `dest` begins with target pixel First. Results
// stay unrounded and may be negative or above 255.
template <int Channels>
MESHLO_INLINE void ResizeRow(const std::uint8_t* source, float* dest, const Axis& axis) {
  for (int i = 0; i < axis.Count; ++i) {
    const std::uint8_t* pixel = source + static_cast<std::ptrdiff_t>(axis.Start(i)) * Channels;
    const float* weights = axis.Weights(i);
    float sum[Channels] = {};
    for (int t = 0; t < axis.Taps; ++t, pixel += Channels) {
      for (int c = 0; c < Channels; ++c) sum[c] += static_cast<float>(pixel[c]) * weights[t];
    }
    for (int c = 0; c < Channels; ++c) dest[i * Channels + c] = sum[c];
  }
}

template <int Channels>
MESHLO_INLINE IppStatus Resize(const std::uint8_t* source, IppiSize sourceSize, int sourceStep, IppiRect sourceRect,
                               std::uint8_t* dest, int destStep, IppiRect destRect, double xFactor, double yFactor,
                               double xShift, double yShift, int interpolation) {
  const int left = std::max(sourceRect.x, 0), top = std::max(sourceRect.y, 0);
  // Computed in 64 bits because the position plus the extent of the rectangle may overflow an int.
  const int right =
      static_cast<int>(std::min<std::int64_t>(std::int64_t{sourceRect.x} + sourceRect.width, sourceSize.width));
  const int bottom =
      static_cast<int>(std::min<std::int64_t>(std::int64_t{sourceRect.y} + sourceRect.height, sourceSize.height));
  if (left >= right || top >= bottom || destRect.width < 1 || destRect.height < 1) return ippStsSizeErr;
  // Written as a negation so that NaN is rejected too.
  if (!(xFactor > 0) || !(yFactor > 0) || !(interpolation & KernelBits)) return ippStsBadArgErr;

  const Axis across(left, right, destRect.x, destRect.x + destRect.width, xFactor, xShift, interpolation);
  const Axis down(top, bottom, destRect.y, destRect.y + destRect.height, yFactor, yShift, interpolation);
  const int values = across.Count * Channels;
  std::vector<float> rows(static_cast<std::size_t>(values) * static_cast<std::size_t>(down.Taps));
  std::vector<float> sum(static_cast<std::size_t>(values));
  // The resized version of source row r is kept at index r modulo Taps.
  auto kept = [&](int row) { return rows.data() + static_cast<std::ptrdiff_t>(row % down.Taps) * values; };
  // The first source row not yet resized. It only moves forward, so no row is resized twice, and
  // rows between two windows are skipped.
  int next = top;
  for (int i = 0; i < down.Count; ++i) {
    const int start = down.Start(i);
    // Taps consecutive rows occupy different places in the ring. With Taps = 3 and starts 0 and 1,
    // rows 0 to 2 are resized first. Then row 3 replaces row 0, which is no longer needed.
    for (next = std::max(next, start); next < start + down.Taps; ++next) {
      ResizeRow<Channels>(Row(source, sourceStep, next), kept(next), across);
    }
    float* total = sum.data();
    std::fill_n(total, values, 0.5f);  // for rounding
    for (int t = 0; t < down.Taps; ++t) {
      const float* row = kept(start + t);
      const float weight = down.Weights(i)[t];
      if (weight != 0) Each(values, [=](int k) { total[k] += row[k] * weight; });
    }
    // `dest` is the pixel at target coordinates 0, 0 and not the corner of destRect.
    std::uint8_t* to = Row(dest, destStep, down.First + i) + static_cast<std::ptrdiff_t>(across.First) * Channels;
    // The sum already includes 0.5, so cutting off the fraction rounds. The upper limit of 255.5
    // still yields 255.
    Each(values,
         [=](int k) { to[k] = static_cast<std::uint8_t>(static_cast<int>(std::clamp(total[k], 0.0f, 255.5f))); });
  }
  return ippStsNoErr;
}

}  // namespace

/// The caller's work memory is not used.
IppStatus ippiResizeGetBufSize(IppiRect sourceRect, IppiRect destRect, int channels, int interpolation,
                               int* bufferSize) {
  // On an error, bufferSize is not written.
  if (sourceRect.width < 1 || sourceRect.height < 1 || destRect.width < 1 || destRect.height < 1) return ippStsSizeErr;
  if (channels < 1 || !(interpolation & KernelBits) || !bufferSize) return ippStsBadArgErr;
  *bufferSize = 1;
  return ippStsNoErr;
}

// The unnamed last parameter takes the caller's work memory. The channel count is a template
// argument, so the loops over channels have a fixed length.
#define MESHLO_RESIZE(Name, Channels)                                                                               \
  MESHLO_VECTORIZED IppStatus Name(const std::uint8_t* source, IppiSize sourceSize, int sourceStep,                 \
                                   IppiRect sourceRect, std::uint8_t* dest, int destStep, IppiRect destRect,        \
                                   double xFactor, double yFactor, double xShift, double yShift, int interpolation, \
                                   std::uint8_t*) {                                                                 \
    return Resize<Channels>(source, sourceSize, sourceStep, sourceRect, dest, destStep, destRect, xFactor, yFactor, \
                            xShift, yShift, interpolation);                                                         \
  }
// The fourth channel is filtered like the others, and colors are not weighted by it.
MESHLO_RESIZE(ippiResizeSqrPixel_8u_C1R, 1)
MESHLO_RESIZE(ippiResizeSqrPixel_8u_C3R, 3)
MESHLO_RESIZE(ippiResizeSqrPixel_8u_C4R, 4)

}  // namespace meshlo
