/*
 * Blends, scales and adds rows of pixels, and builds the tables for edge gamma and colour ramps.
 * Most row loops widen the bytes of four pixels to 16-bit lanes, calculate there and narrow the
 * result again; EachStep feeds them and handles the remainder. The 24-bit loops work byte by byte
 * instead. No state is shared apart from the gamma tables, which are built once.
 */
#include "raster/Kernels.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// Compiled twice, for processors with and without 256-bit integer vectors. Sanitizers start before such functions are
// resolved, so their builds have the plain ones only.
#if defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define MESHLO_CLONES __attribute__((target_clones("avx2", "default")))
#else
#define MESHLO_CLONES
#endif
// Helpers and lambdas have to be inlined so that each clone compiles them for its own processor.
#define MESHLO_INLINE __attribute__((always_inline))

namespace meshlo {

namespace {

constexpr int step = 4;  // pixels

using Bytes = std::uint8_t __attribute__((vector_size(16)));
using Words = std::uint16_t __attribute__((vector_size(32)));  // one per byte of four pixels
using Quads = std::uint64_t __attribute__((vector_size(32)));  // one per pixel

// Vectors travel by reference: passing them by value depends on the processor the code is compiled for.
MESHLO_INLINE inline void Load(const void* pixels, Words& words) {
  Bytes bytes;
  std::memcpy(&bytes, pixels, sizeof bytes);
  words = __builtin_convertvector(bytes, Words);
}

// Narrowing keeps only the low 8 bits, so every lane must be at most 255 by now.
MESHLO_INLINE inline void Store(void* pixels, const Words& words) {
  const Bytes bytes = __builtin_convertvector(words, Bytes);
  std::memcpy(pixels, &bytes, sizeof bytes);
}

MESHLO_INLINE inline void Saturate(Words& words) { words = words > 255 ? Words{} + 255 : words; }

// The fourth byte of each pixel is its alpha; it is copied to all four lanes of that pixel.
MESHLO_INLINE inline void SpreadAlpha(const Words& pixels, Words& alphas) {
  alphas = __builtin_shuffle(pixels, Words{3, 3, 3, 3, 7, 7, 7, 7, 11, 11, 11, 11, 15, 15, 15, 15});
}

MESHLO_INLINE inline void Repeat(TPixel color, Words& words) {
  const TPixel four[step] = {color, color, color, color};
  Load(four, words);
}

/// Runs `work(row, source)` on four pixels at a time; the last few go through a buffer of their own.
template <class Work>
MESHLO_INLINE inline void EachStep(TPixel* row, const TPixel* source, int count, Work work) {
  for (; count >= step; count -= step, row += step, source += step) work(row, source);
  if (count <= 0) return;
  // The copies keep the last step from touching memory past the row's end. The zero pixels that
  // fill the buffer are calculated too, but not copied back.
  TPixel rest[step] = {}, restSource[step] = {};
  std::memcpy(rest, row, count * sizeof(TPixel));
  std::memcpy(restSource, source, count * sizeof(TPixel));
  work(rest, restSource);
  std::memcpy(row, rest, count * sizeof(TPixel));
}

// The + 1 keeps the row unchanged under a transparent source: 255 gives 256 * 255 >> 8 = 255.
// Saturating matters when a source colour is greater than its alpha.
MESHLO_INLINE inline void Over(TPixel* row, Words& source) {
  Words pixels, alphas;
  Load(row, pixels);
  SpreadAlpha(source, alphas);
  pixels = source + ((pixels + 1) * (255 - alphas) >> 8);
  Saturate(pixels);
  Store(row, pixels);
}

}  // namespace

void FillRow(TPixel* row, int count, TPixel color) { std::fill_n(row, count, color); }

MESHLO_CLONES void BlendRow(TPixel* row, int count, TPixel color, int alpha) {
  Words term;
  Repeat(color, term);
  term *= static_cast<std::uint16_t>(alpha);
  // Both weights add up to 256, so a sum is at most 255 * 256 = 65280 and fits 16 bits. With alpha
  // 64, 100 and 200 give (19200 + 12800) >> 8 = 125.
  const auto rest = static_cast<std::uint16_t>(256 - alpha);
  EachStep(row, row, count, [&](TPixel* to, const TPixel*) MESHLO_INLINE {
    Words pixels;
    Load(to, pixels);
    pixels = (pixels * rest + term) >> 8;
    Store(to, pixels);
  });
}

MESHLO_CLONES void BlendRowAlphas(TPixel* row, int count, TPixel color, const std::uint16_t* alphas) {
  Words colors;
  Repeat(color, colors);
  const auto blend = [&](TPixel* to, const std::uint16_t* from) MESHLO_INLINE {
    // Each alpha starts in the lowest lane of its pixel; the two shifts double it to two and then
    // four lanes.
    Quads spread = {from[0], from[1], from[2], from[3]};
    spread |= spread << 16;
    spread |= spread << 32;
    const Words alpha = (Words)spread;
    Words pixels;
    Load(to, pixels);
    pixels = (pixels * (256 - alpha) + colors * alpha) >> 8;
    Store(to, pixels);
  };
  for (; count >= step; count -= step, row += step, alphas += step) blend(row, alphas);
  if (count <= 0) return;
  // EachStep advances whole pixels only, so the 16-bit alphas need a remainder buffer here.
  TPixel rest[step] = {};
  std::uint16_t restAlphas[step] = {};
  std::memcpy(rest, row, count * sizeof(TPixel));
  std::memcpy(restAlphas, alphas, count * sizeof(std::uint16_t));
  blend(rest, restAlphas);
  std::memcpy(row, rest, count * sizeof(TPixel));
}

MESHLO_CLONES void OverRow(TPixel* row, const TPixel* source, int count) {
  EachStep(row, source, count, [](TPixel* to, const TPixel* from) MESHLO_INLINE {
    Words pixels;
    Load(from, pixels);
    Over(to, pixels);
  });
}

MESHLO_CLONES void OverRowAlpha(TPixel* row, const TPixel* source, int count, int alpha) {
  const auto factor = static_cast<std::uint16_t>(alpha);
  EachStep(row, source, count, [&](TPixel* to, const TPixel* from) MESHLO_INLINE {
    Words pixels;
    Load(from, pixels);
    // Alpha is scaled along with the colours, which keeps the source premultiplied.
    pixels = pixels * factor >> 8;
    Over(to, pixels);
  });
}

MESHLO_CLONES void MixRow(TPixel* row, const TPixel* source, int count, int alpha) {
  const auto factor = static_cast<std::uint16_t>(alpha);
  const auto rest = static_cast<std::uint16_t>(256 - alpha);
  EachStep(row, source, count, [&](TPixel* to, const TPixel* from) MESHLO_INLINE {
    Words pixels, other;
    Load(to, pixels);
    Load(from, other);
    pixels = (pixels * rest + other * factor) >> 8;
    Store(to, pixels);
  });
}

MESHLO_CLONES void ScaleRow(TPixel* row, int count, int factor) {
  auto* bytes = reinterpret_cast<std::uint8_t*>(row);
  // The limit keeps the product within 32 bits. A factor of 512 doubles: 100 becomes 200, and 200
  // stops at 255.
  const std::uint32_t f = std::clamp(factor, 0, 65535);
  for (std::int64_t i = 0; i < std::int64_t{count} * 4; ++i) {
    bytes[i] = static_cast<std::uint8_t>(std::min<std::uint32_t>(255, bytes[i] * f >> 8));
  }
}

void FillPattern(TPixel* row, int count, const TPixel pattern[4]) {
  for (int i = 0; i < count; ++i) row[i] = pattern[i & 3];
}

MESHLO_CLONES void AddPattern(TPixel* row, int count, const TPixel pattern[4]) {
  Words term;
  Load(pattern, term);
  EachStep(row, row, count, [&](TPixel* to, const TPixel*) MESHLO_INLINE {
    Words pixels;
    Load(to, pixels);
    // Two bytes add up to 510 at most, so nothing wraps before Saturate.
    pixels += term;
    Saturate(pixels);
    Store(to, pixels);
  });
}

MESHLO_CLONES void SubtractPattern(TPixel* row, int count, const TPixel pattern[4]) {
  Words term;
  Load(pattern, term);
  EachStep(row, row, count, [&](TPixel* to, const TPixel*) MESHLO_INLINE {
    Words pixels;
    Load(to, pixels);
    // The lanes are unsigned: without the comparison 10 - 20 would wrap to 65526 rather than stop
    // at 0.
    pixels = pixels > term ? pixels - term : Words{};
    Store(to, pixels);
  });
}

void AddBytes(std::uint8_t* bytes, int pixels, TPixel color) {
  // Three bytes per pixel; the colour's top byte is not used.
  for (int i = 0; i < pixels; ++i, bytes += 3) {
    for (int c = 0; c < 3; ++c) {
      bytes[c] = static_cast<std::uint8_t>(std::min<unsigned>(255, bytes[c] + (color >> 8 * c & 0xFF)));
    }
  }
}

void SubtractBytes(std::uint8_t* bytes, int pixels, TPixel color) {
  for (int i = 0; i < pixels; ++i, bytes += 3) {
    for (int c = 0; c < 3; ++c) {
      bytes[c] = static_cast<std::uint8_t>(std::max<int>(0, int(bytes[c]) - int(color >> 8 * c & 0xFF)));
    }
  }
}

// Exponents below 1 lift the middle and leave 0 and 256 in place: gamma 3 turns 64 into 256 *
// sqrt(0.25) = 128. Only the low two bits of gamma count.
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

void BuildGradientRamp(std::uint16_t (*table)[4], int count, const float start[4], const float difference[4],
                       float curve, int flags) {
  if (count < 1) return;
  // The last entry lands on 1; a single entry stays at the start colour.
  const double step = count == 1 ? 0 : 1.0 / (count - 1);
  const double bend = std::abs(curve);
  // Mixes x with its cube: at a bend of 1, 0.5 becomes 0.125.
  const auto curved = [bend](double x) { return x + (x * x * x - x) * bend; };
  const double growth = std::exp(curve * 4 * step);
  // Dividing by this makes the exponential ramp end at exactly 1. It is 0 when growth is 1, and
  // the ramp then stays straight.
  const double last = 1 - std::pow(growth, count - 1);
  for (int i = 0; i < count; ++i) {
    double t = i * step;
    if (curve != 0) {
      if (flags & RampExponential) {
        t = last != 0 ? (1 - std::pow(growth, i)) / last : t;
      } else {
        // A negative curve is the mirror image: at -1, 0.5 becomes 0.875.
        t = curve < 0 ? 1 - curved(1 - t) : curved(t);
      }
    }
    if (flags & RampEased) t = BumpCurve(t);
    for (int c = 0; c < 4; ++c) {
      const double value = std::nearbyint(t * difference[c] + start[c]);
      // Start plus difference may leave the range, so the value is clamped before the cast.
      table[i][c] = static_cast<std::uint16_t>(std::clamp(value, 0.0, 32640.0));
    }
  }
}

}  // namespace meshlo
