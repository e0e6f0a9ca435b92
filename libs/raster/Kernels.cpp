/*
 * Fills, blends, adds and scales rows of 32-bit pixels, and builds the gamma and gradient tables.
 * Most row functions prepare a color or factor once and pass a small lambda to ForEachEightPixels,
 * which feeds it blocks of eight pixels. The lambdas combine three steps: Mix for weighted
 * averages, Over for premultiplied sources, and AddSaturated for sums that stop at 255. Blend
 * factors count in 256ths, so 256 means full strength; BlendFinely counts in 4096ths.
 */
#include "raster/Kernels.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <cwchar>

#include "platform/Vectorized.h"

// For lambdas, which cannot be declared inline.
#define MESHLO_INLINED __attribute__((always_inline))

namespace meshlo {

namespace {

// Must match the vectors of 32 bytes, at four bytes per pixel.
constexpr int PixelsAtOnce = 8;

using Bytes = std::uint8_t __attribute__((vector_size(32)));
using Words = std::uint16_t __attribute__((vector_size(32)));  // two for each pixel
using Longs = std::uint32_t __attribute__((vector_size(32)));  // one for each pixel

/// Eight pixels in two vectors, one with blue and red, one with green and alpha. Each byte thus has 16 bits for
/// calculations without being moved to another place. Vectors are passed by reference, because the calling convention
/// for values depends on the processor.
struct Pixels {
  Words BlueRed, GreenAlpha;
};

MESHLO_INLINE void Load(const void* from, Pixels& pixels) {
  Words both;
  // Copying with memcpy permits rows at any address, without the alignment of a vector.
  std::memcpy(&both, from, sizeof both);
  pixels.BlueRed = both & 0xFF;
  pixels.GreenAlpha = both >> 8;
}

/// Stores the upper byte of each word.
MESHLO_INLINE void StoreHigh(void* to, const Pixels& pixels) {
  // Blue and red move down to their places, while green and alpha already have theirs in the upper
  // byte.
  const Words both = pixels.BlueRed >> 8 | (pixels.GreenAlpha & 0xFF00);
  std::memcpy(to, &both, sizeof both);
}

MESHLO_INLINE void Repeat(TPixel color, Pixels& pixels) {
  const Longs all = Longs{} + color;
  Load(&all, pixels);
}

MESHLO_INLINE void Repeat(const TPixel pattern[4], Bytes& all) {
  // The four pixels take 16 bytes, so two copies fill the vector.
  std::memcpy(&all, pattern, 16);
  std::memcpy(reinterpret_cast<char*>(&all) + 16, pattern, 16);
}

/// Copies the alpha of each pixel to both of its words.
MESHLO_INLINE void Spread(const std::uint16_t* from, Words& alphas) {
  using Eight = std::uint16_t __attribute__((vector_size(16)));
  Eight eight;
  std::memcpy(&eight, from, sizeof eight);
  Longs spread = __builtin_convertvector(eight, Longs);
  // An alpha of 0x0080 becomes 0x00800080, one copy for each word of the pixel.
  spread |= spread << 16;
  std::memcpy(&alphas, &spread, sizeof alphas);
}

/// Calls `work(row, source)` for eight pixels at a time. The last few are copied to a buffer of eight.
template <class Source, class Work>
MESHLO_INLINE void ForEachEightPixels(TPixel* row, const Source* source, int count, Work work) {
  // `row` and `source` may be the same, as in BlendRow.
  for (; count >= PixelsAtOnce; count -= PixelsAtOnce, row += PixelsAtOnce, source += PixelsAtOnce) work(row, source);
  if (count <= 0) return;
  // The buffers keep `work` from reading or writing beyond the row. Their unused pixels are zero,
  // and their results are dropped.
  TPixel rest[PixelsAtOnce] = {};
  Source restSource[PixelsAtOnce] = {};
  std::memcpy(rest, row, count * sizeof(TPixel));
  std::memcpy(restSource, source, count * sizeof(Source));
  work(rest, restSource);
  std::memcpy(row, rest, count * sizeof(TPixel));
}

/// Writes (old * (256 - alpha) + color * alpha) / 256. The same `alpha` applies to both halves of the pixels.
MESHLO_INLINE void Mix(TPixel* to, const Pixels& colors, const Words& alpha) {
  Pixels pixels;
  Load(to, pixels);
  // With alpha from 0 to 256, the sums below reach at most 255 * 256 = 65280 and fit in 16 bits.
  // An old value of 100, a color of 200 and an alpha of 64 give (19200 + 12800) / 256 = 125.
  const Words rest = 256 - alpha;
  pixels.BlueRed = pixels.BlueRed * rest + colors.BlueRed * alpha;
  pixels.GreenAlpha = pixels.GreenAlpha * rest + colors.GreenAlpha * alpha;
  StoreHigh(to, pixels);
}

MESHLO_INLINE void AddSaturated(TPixel* to, const Bytes& a, const Bytes& b) {
  Bytes sum = a + b;
  // A sum that wrapped is smaller than either term, and the comparison then yields 0xFF. 200 + 100
  // wraps to 44, which becomes 255.
  sum |= reinterpret_cast<Bytes>(sum < a);
  std::memcpy(to, &sum, sizeof sum);
}

// Adds the premultiplied source to what remains of the pixels below it, weighted by 255 minus the
// source alpha.
MESHLO_INLINE void Over(TPixel* to, const Bytes& source) {
  Longs alpha;
  std::memcpy(&alpha, &source, sizeof alpha);
  alpha >>= 24;
  alpha |= alpha << 16;
  Words rest;
  std::memcpy(&rest, &alpha, sizeof rest);
  rest = 255 - rest;
  Pixels pixels;
  Load(to, pixels);
  // The added 1 makes up for dividing by 256 instead of 255. At source alpha 0, a value of 100
  // gives 101 * 255 / 256 = 100, so it is kept. The largest product, 256 * 255, still fits in a
  // word.
  pixels.BlueRed = (pixels.BlueRed + 1) * rest;
  pixels.GreenAlpha = (pixels.GreenAlpha + 1) * rest;
  Bytes below;
  StoreHigh(&below, pixels);
  AddSaturated(to, source, below);
}

}  // namespace

// wmemset fills 32-bit values as fast as memset fills bytes.
static_assert(sizeof(wchar_t) == sizeof(TPixel));
// A negative count fills nothing; without the limit it would turn into a huge size.
void FillRow(TPixel* row, int count, TPixel color) {
  std::wmemset(reinterpret_cast<wchar_t*>(row), static_cast<wchar_t>(color),
               static_cast<std::size_t>(std::max(count, 0)));
}

// Mixes one color into the row with the same alpha, from 0 to 256, for all pixels. The alpha
// channel is mixed like the colors.
MESHLO_VECTORIZED void BlendRow(TPixel* row, int count, TPixel color, int alpha) {
  Pixels colors;
  Repeat(color, colors);
  const Words alphas = Words{} + static_cast<std::uint16_t>(alpha);
  ForEachEightPixels(row, row, count, [&](TPixel* to, const TPixel*) MESHLO_INLINED { Mix(to, colors, alphas); });
}

TPixel BlendFinely(TPixel pixel, TPixel color, int share) {
  TPixel mixed = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    const int old = static_cast<int>(pixel >> shift & 0xFF), added = static_cast<int>(color >> shift & 0xFF);
    // The right shift rounds down for negative differences too. From 100 to 200 with a share of
    // 1024, the step is 102400 >> 12 = 25, which gives 125.
    mixed |= static_cast<TPixel>(old + ((added - old) * share >> 12)) << shift;
  }
  return mixed;
}

// Like BlendRow, but with one alpha from 0 to 256 for each pixel, so `alphas` needs `count`
// entries.
MESHLO_VECTORIZED void BlendRowAlphas(TPixel* row, int count, TPixel color, const std::uint16_t* alphas) {
  Pixels colors;
  Repeat(color, colors);
  ForEachEightPixels(row, alphas, count, [&](TPixel* to, const std::uint16_t* from) MESHLO_INLINED {
    Words alpha;
    Spread(from, alpha);
    Mix(to, colors, alpha);
  });
}

// Adds the color, scaled by each pixel's alpha, without darkening what is there. Alphas go up to
// 256, as the products must fit in 16 bits.
MESHLO_VECTORIZED void AddRowAlphas(TPixel* row, int count, TPixel color, const std::uint16_t* alphas) {
  Pixels colors;
  Repeat(color, colors);
  ForEachEightPixels(row, alphas, count, [&](TPixel* to, const std::uint16_t* from) MESHLO_INLINED {
    Words alpha;
    Spread(from, alpha);
    const Pixels scaled = {colors.BlueRed * alpha, colors.GreenAlpha * alpha};
    Bytes old, added;
    StoreHigh(&added, scaled);
    std::memcpy(&old, to, sizeof old);
    AddSaturated(to, old, added);
  });
}

MESHLO_VECTORIZED void OverRow(TPixel* row, const TPixel* source, int count) {
  ForEachEightPixels(row, source, count, [](TPixel* to, const TPixel* from) MESHLO_INLINED {
    Bytes bytes;
    std::memcpy(&bytes, from, sizeof bytes);
    Over(to, bytes);
  });
}

MESHLO_VECTORIZED void OverRowAlpha(TPixel* row, const TPixel* source, int count, int alpha) {
  const Words factor = Words{} + static_cast<std::uint16_t>(alpha);
  ForEachEightPixels(row, source, count, [&](TPixel* to, const TPixel* from) MESHLO_INLINED {
    Pixels scaled;
    Load(from, scaled);
    // The source's own alpha is scaled together with its colors, so the result is still
    // premultiplied. A factor of 256 changes nothing, since 255 * 256 has 255 as its upper byte.
    scaled.BlueRed *= factor;
    scaled.GreenAlpha *= factor;
    Bytes bytes;
    StoreHigh(&bytes, scaled);
    Over(to, bytes);
  });
}

// Crossfades two rows. Unlike in OverRowAlpha, the alpha of the source is mixed as a value and
// does not act as a weight.
MESHLO_VECTORIZED void MixRow(TPixel* row, const TPixel* source, int count, int alpha) {
  const Words alphas = Words{} + static_cast<std::uint16_t>(alpha);
  ForEachEightPixels(row, source, count, [&](TPixel* to, const TPixel* from) MESHLO_INLINED {
    Pixels colors;
    Load(from, colors);
    Mix(to, colors, alphas);
  });
}

MESHLO_VECTORIZED void ScaleRow(TPixel* row, int count, int factor) {
  auto* bytes = reinterpret_cast<std::uint8_t*>(row);
  // The limit keeps 255 * f within 32 bits. A factor of 256 leaves the row as it is, and 512 turns
  // 200 into 400, which is cut to 255.
  const std::uint32_t f = std::clamp(factor, 0, 65535);
  for (std::int64_t i = 0; i < std::int64_t{count} * 4; ++i) {
    bytes[i] = static_cast<std::uint8_t>(std::min<std::uint32_t>(255, bytes[i] * f >> 8));
  }
}

// The pattern starts at the first pixel of `row`, whatever its position in the image. Blocks of
// eight keep it in step, as eight is a multiple of four.
MESHLO_VECTORIZED void FillPattern(TPixel* row, int count, const TPixel pattern[4]) {
  Bytes all;
  Repeat(pattern, all);
  for (; count >= PixelsAtOnce; count -= PixelsAtOnce, row += PixelsAtOnce) std::memcpy(row, &all, sizeof all);
  if (count > 0) std::memcpy(row, &all, count * sizeof(TPixel));
}

MESHLO_VECTORIZED void AddPattern(TPixel* row, int count, const TPixel pattern[4]) {
  Bytes term;
  Repeat(pattern, term);
  ForEachEightPixels(row, row, count, [&](TPixel* to, const TPixel*) MESHLO_INLINED {
    Bytes bytes;
    std::memcpy(&bytes, to, sizeof bytes);
    AddSaturated(to, bytes, term);
  });
}

MESHLO_VECTORIZED void SubtractPattern(TPixel* row, int count, const TPixel pattern[4]) {
  Bytes term;
  Repeat(pattern, term);
  ForEachEightPixels(row, row, count, [&](TPixel* to, const TPixel*) MESHLO_INLINED {
    Bytes bytes;
    std::memcpy(&bytes, to, sizeof bytes);
    // Where the term is larger, the difference wraps, and the comparison masks it to 0.
    bytes = (bytes - term) & reinterpret_cast<Bytes>(bytes > term);
    std::memcpy(to, &bytes, sizeof bytes);
  });
}

// For pixels of three bytes without padding. The lowest byte of the color goes to the first byte,
// and its upper byte is ignored.
void AddBytes(std::uint8_t* bytes, int pixels, TPixel color) {
  for (int i = 0; i < pixels; ++i, bytes += 3) {
    for (int c = 0; c < 3; ++c) {
      bytes[c] = static_cast<std::uint8_t>(std::min<unsigned>(255, bytes[c] + (color >> 8 * c & 0xFF)));
    }
  }
}

void SubtractBytes(std::uint8_t* bytes, int pixels, TPixel color) {
  for (int i = 0; i < pixels; ++i, bytes += 3) {
    for (int c = 0; c < 3; ++c) {
      // The subtraction is done in signed integers, so that a negative result can be raised to 0.
      bytes[c] = static_cast<std::uint8_t>(std::max<int>(0, int(bytes[c]) - int(color >> 8 * c & 0xFF)));
    }
  }
}

// Maps 0 to 256 onto the same range, with both ends fixed. Table 0 changes nothing; table 3 takes
// the square root, so 128 becomes 181. The tables are built on the first call, and only the lowest
// two bits of `gamma` count.
const std::array<int, 257>& GammaTable(int gamma) {
  static const auto tables = [] {
    constexpr double exponents[] = {1, 0.8333333134651184, 2 / 3.0, 0.5};
    std::array<std::array<int, 257>, 4> result;
    for (int g = 0; g < 4; ++g) {
      for (int i = 0; i <= 256; ++i) {
        result[g][i] = static_cast<int>(std::lrint(256 * std::pow(i / 256.0, exponents[g])));
      }
    }
    return result;
  }();
  return tables[gamma & 3];
}

namespace {

using Channels = double __attribute__((vector_size(32)));

MESHLO_VECTORIZED void FillRampEntries(std::uint16_t (*table)[4], const double* positions, int count,
                                       const float start[4], const float difference[4]) {
  using Numbers = std::int32_t __attribute__((vector_size(16)));
  using Entry = std::uint16_t __attribute__((vector_size(8)));
  const Channels lowest = {}, highest = lowest + 32640;
  const Channels roundingOffset = lowest + 0x1.8p52;  // doubles of this size have no fraction, so adding it rounds
  const Channels from = {start[0], start[1], start[2], start[3]};
  const Channels by = {difference[0], difference[1], difference[2], difference[3]};
  for (int i = 0; i < count; ++i) {
    // The sum must be evaluated from left to right: folding the two offsets would remove the
    // rounding.
    Channels value = positions[i] * by + from + roundingOffset - roundingOffset;
    value = value > lowest ? value : lowest;
    // Within these limits, the conversion to 16 bits below cannot overflow.
    value = value < highest ? value : highest;
    const Entry entry = __builtin_convertvector(__builtin_convertvector(value, Numbers), Entry);
    std::memcpy(table[i], &entry, sizeof entry);
  }
}

}  // namespace

// Fills at most 256 entries from `start` to `start` plus `difference`. The curve, then the easing,
// bend the position between 0 and 1 before the colors are calculated.
void BuildGradientRamp(std::uint16_t (*table)[4], int count, const float start[4], const float difference[4],
                       float curve, int flags) {
  constexpr int maxEntries = 256;
  count = std::min(count, maxEntries);
  // A single entry gets position 0 and thus avoids a division by zero.
  const double step = count > 1 ? 1.0 / (count - 1) : 0;
  const double bend = std::abs(curve);
  // Leaves 0 and 1 in place and lowers what is between: 0.5 with a bend of 1 becomes 0.5 + (0.125
  // - 0.5) = 0.125.
  const auto curved = [bend](double x) { return x + (x * x * x - x) * bend; };
  const bool isExponential = curve != 0 && flags & RampExponential;
  const double growth = isExponential ? std::exp(curve * 4 * step) : 1;
  // Dividing by this makes the last position 1. With a curve of 1 and three entries, growth is
  // about 7.39, and the middle one lies at about 0.12.
  const double last = isExponential ? 1 - std::pow(growth, count - 1) : 0;
  double positions[maxEntries];
  double power = 1;  // growth to the i
  for (int i = 0; i < count; ++i) {
    double t = i * step;
    if (isExponential) {
      // `last` is 0 if there is a single entry or the curve is too slight to register; the
      // position then stays linear.
      if (last != 0) t = (1 - power) / last;
      power *= growth;
    } else if (curve != 0) {
      // A negative curve is the positive one mirrored at both axes, so 0.5 becomes 0.875 instead
      // of 0.125.
      t = curve < 0 ? 1 - curved(1 - t) : curved(t);
    }
    positions[i] = flags & RampEased ? BumpCurve(t) : t;
  }
  FillRampEntries(table, positions, count, start, difference);
}

}  // namespace meshlo
