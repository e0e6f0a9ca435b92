/*
 * Works on byte images row by row: copies with or without a change of pixel size, fills, borders,
 * premultiplication, mixing of two images and arithmetic with one constant per channel. Most
 * exported functions just fix a channel count or an operation and forward to a shared helper,
 * while ippiSet_8u_C3R and ippiAlphaPremul_8u_AC4IR hold their own loops. The helpers check what
 * is special to them and then run through EachRow, which rejects negative sizes and visits the
 * rows from top to bottom. No state is kept between calls, and the bytes between the end of a row
 * and the next step are not written.
 */
#include <algorithm>
#include <cmath>
#include <cstring>

#include "bundle/signal/Image.h"

// Copies, borders and arithmetic of pixels.

namespace meshlo {

namespace {

// Copies rows as plain bytes, so `channels` matters just as the number of bytes per pixel.
IppStatus CopyRows(const std::uint8_t* source, int sourceStep, std::uint8_t* dest, int destStep, IppiSize size,
                   int channels) {
  return EachRow(size, [=](int y) {
    // memmove permits the two rows to overlap. This holds for one row at a time: a target row that
    // covers a source row further down would change it before it is read.
    std::memmove(Row(dest, destStep, y), Row(source, sourceStep, y), static_cast<std::size_t>(size.width) * channels);
  });
}

/// Copies `Channels` bytes of each pixel into pixels of another size.
template <int From, int To, int Channels>
MESHLO_INLINE IppStatus CopyChannels(const std::uint8_t* source, int sourceStep, std::uint8_t* dest, int destStep,
                                     IppiSize size) {
  // From and To are the pixel sizes in bytes. With 3 and 4, pixel 2 is read from bytes 6 to 8 and
  // written to bytes 8 to 10. Byte 11, the fourth channel, keeps what the target held before.
  return EachRow(size, [=](int y) {
    const std::uint8_t* from = Row(source, sourceStep, y);
    std::uint8_t* to = Row(dest, destStep, y);
    Each(size.width, [=](int x) {
      for (int c = 0; c < Channels; ++c) to[To * x + c] = from[From * x + c];
    });
  });
}

}  // namespace

IppStatus ippiCopy_8u_C4R(const std::uint8_t* source, int sourceStep, std::uint8_t* dest, int destStep, IppiSize size) {
  return CopyRows(source, sourceStep, dest, destStep, size, 4);
}
IppStatus ippiCopy_8u_C3R(const std::uint8_t* source, int sourceStep, std::uint8_t* dest, int destStep, IppiSize size) {
  return CopyRows(source, sourceStep, dest, destStep, size, 3);
}
IppStatus ippiCopyManaged_8u_C1R(const std::uint8_t* source, int sourceStep, std::uint8_t* dest, int destStep,
                                 IppiSize size, int) {
  return CopyRows(source, sourceStep, dest, destStep, size, 1);
}
// Sets the first channel and leaves the other three bytes of each target pixel as they were.
MESHLO_VECTORIZED IppStatus ippiCopy_8u_C1C4R(const std::uint8_t* source, int sourceStep, std::uint8_t* dest,
                                              int destStep, IppiSize size) {
  return CopyChannels<1, 4, 1>(source, sourceStep, dest, destStep, size);
}
// The fourth channel of the target is not set, so a caller that needs a certain alpha must write
// it separately.
MESHLO_VECTORIZED IppStatus ippiCopy_8u_C3AC4R(const std::uint8_t* source, int sourceStep, std::uint8_t* dest,
                                               int destStep, IppiSize size) {
  return CopyChannels<3, 4, 3>(source, sourceStep, dest, destStep, size);
}
// Leaves out the fourth channel. The other three are copied unchanged, without being weighted by
// it.
MESHLO_VECTORIZED IppStatus ippiCopy_8u_AC4C3R(const std::uint8_t* source, int sourceStep, std::uint8_t* dest,
                                               int destStep, IppiSize size) {
  return CopyChannels<4, 3, 3>(source, sourceStep, dest, destStep, size);
}
IppStatus ippiSet_8u_C3R(const std::uint8_t value[3], std::uint8_t* dest, int destStep, IppiSize size) {
  // The values are read before the first write, so `value` may even point into the image that is
  // filled.
  const std::uint8_t first = value[0], second = value[1], third = value[2];
  return EachRow(size, [=](int y) {
    std::uint8_t* row = Row(dest, destStep, y);
    // Later rows are copies of row 0, which starts at `dest` whatever the sign of the step. This
    // depends on EachRow handling row 0 first.
    if (y > 0) {
      std::memcpy(row, dest, 3 * static_cast<std::size_t>(size.width));
      return;
    }
    Each(size.width, [=](int x) {
      row[3 * x] = first;
      row[3 * x + 1] = second;
      row[3 * x + 2] = third;
    });
  });
}

namespace {

/// Copies the source into the target. The border around it is filled with `value`, or with the nearest pixel if `value`
/// is nullptr.
template <int Channels>
IppStatus CopyWithBorder(const std::uint8_t* source, int sourceStep, IppiSize sourceSize, std::uint8_t* dest,
                         int destStep, IppiSize destSize, int top, int left, const std::uint8_t* value) {
  // The source must fit into the target at the given offset. As a result, `right` below can't
  // exceed destSize.width, and neither the copy nor the fills run past the row. An empty source is
  // an error because there would be no nearest pixel to repeat.
  if (sourceSize.width < 1 || sourceSize.height < 1 || top < 0 || left < 0 ||
      destSize.width - left < sourceSize.width || destSize.height - top < sourceSize.height) {
    return ippStsSizeErr;
  }
  const int right = left + sourceSize.width;
  return EachRow(destSize, [=](int y) {
    // The source row nearest to target row y. With top = 2 and three source rows, target rows 0 to
    // 2 use row 0, row 3 uses row 1, and row 4 and those below use row 2.
    const int from = std::clamp(y - top, 0, sourceSize.height - 1);
    const std::uint8_t* middle = Row(source, sourceStep, from);
    std::uint8_t* to = Row(dest, destStep, y);
    // If the row had to be clamped, it lies above or below the source. With a constant value it
    // then consists of border alone. Without one, it is built like the others, from the nearest
    // source row, which also fills the corners.
    const bool outside = value && from != y - top;
    // Fills the pixels from `first` up to but not including `last`. An empty range is fine, so a
    // border may have width 0 on either side.
    auto fill = [=](int first, int last, const std::uint8_t* pixel) {
      for (int x = first; x < last; ++x) std::copy_n(pixel, Channels, to + Channels * x);
    };
    if (outside) return fill(0, destSize.width, value);
    fill(0, left, value ? value : middle);
    // memcpy requires that the source and target rows don't overlap, unlike in CopyRows.
    std::memcpy(to + Channels * left, middle, static_cast<std::size_t>(Channels) * sourceSize.width);
    fill(right, destSize.width, value ? value : middle + Channels * (sourceSize.width - 1));
  });
}

}  // namespace

// `value` must not be null, since CopyWithBorder takes a null pointer as the request to repeat the
// nearest pixel.
IppStatus ippiCopyConstBorder_8u_C3R(const std::uint8_t* source, int sourceStep, IppiSize sourceSize,
                                     std::uint8_t* dest, int destStep, IppiSize destSize, int top, int left,
                                     const std::uint8_t value[3]) {
  return CopyWithBorder<3>(source, sourceStep, sourceSize, dest, destStep, destSize, top, left, value);
}
IppStatus ippiCopyConstBorder_8u_C4R(const std::uint8_t* source, int sourceStep, IppiSize sourceSize,
                                     std::uint8_t* dest, int destStep, IppiSize destSize, int top, int left,
                                     const std::uint8_t value[4]) {
  return CopyWithBorder<4>(source, sourceStep, sourceSize, dest, destStep, destSize, top, left, value);
}
IppStatus ippiCopyReplicateBorder_8u_C3R(const std::uint8_t* source, int sourceStep, IppiSize sourceSize,
                                         std::uint8_t* dest, int destStep, IppiSize destSize, int top, int left) {
  return CopyWithBorder<3>(source, sourceStep, sourceSize, dest, destStep, destSize, top, left, nullptr);
}
IppStatus ippiCopyReplicateBorder_8u_C4R(const std::uint8_t* source, int sourceStep, IppiSize sourceSize,
                                         std::uint8_t* dest, int destStep, IppiSize destSize, int top, int left) {
  return CopyWithBorder<4>(source, sourceStep, sourceSize, dest, destStep, destSize, top, left, nullptr);
}

// Multiplies the three color channels by alpha / 255 in place and keeps alpha itself. With color
// 200 and alpha 128 the product is 25600, which Div255 turns into 100. A second call on the same
// pixels would darken them again.
MESHLO_VECTORIZED IppStatus ippiAlphaPremul_8u_AC4IR(std::uint8_t* pixels, int step, IppiSize size) {
  return EachRow(size, [=](int y) {
    std::uint8_t* row = Row(pixels, step, y);
    Each(size.width, [=](int x) {
      const std::uint32_t alpha = row[4 * x + 3];
      for (int c = 0; c < 3; ++c) row[4 * x + c] = static_cast<std::uint8_t>(Div255(row[4 * x + c] * alpha));
    });
  });
}

namespace {

/// Combines two images, each of which has one alpha value for all pixels.
MESHLO_INLINE IppStatus Compose(const std::uint8_t* source1, int step1, std::uint8_t alpha1,
                                const std::uint8_t* source2, int step2, std::uint8_t alpha2, std::uint8_t* dest,
                                int destStep, IppiSize size, IppiAlphaType type, int channels) {
  // The check must come before the table lookup, as it bounds the index computed from `type`.
  if (type < ippAlphaOver || type > ippAlphaPlusPremul) return ippStsBadArgErr;
  const double a = alpha1 / 255.0, b = alpha2 / 255.0;
  // Each row holds the weights of the first and the second image for one type. The rows must stay
  // in the order of the enumerators from ippAlphaOver on, and there must be as many as the modulus
  // below.
  const double weights[][2] = {{a, (1 - a) * b},           {a * b, 0}, {a * (1 - b), 0}, {a * b, (1 - a) * b},
                               {a * (1 - b), (1 - a) * b}, {a, b}};
  // With one alpha for a whole image it makes no difference whether its pixels are premultiplied.
  const auto& weight = weights[type % ippAlphaOverPremul];
  // The weights become fixed-point numbers with 16 fractional bits. Even with both weights at 1,
  // the largest total is 2 * 255 * 65536 plus one half, which fits into 32 bits.
  constexpr std::uint32_t one = 1 << 16;
  const auto sum = static_cast<std::uint32_t>(std::lround((weight[0] + weight[1]) * one));
  // The second weight is what the first leaves of the rounded sum, so the rounding errors can't
  // add up. With alphas 128 and 255 and ippAlphaOver, the weights are 32897 and 32639, together
  // exactly 65536. Where both images have the same byte, it therefore comes out unchanged.
  const auto first = static_cast<std::uint32_t>(std::lround(weight[0] * one)), second = sum - std::min(sum, first);
  return EachRow(size, [=](int y) {
    const std::uint8_t *from1 = Row(source1, step1, y), *from2 = Row(source2, step2, y);
    std::uint8_t* to = Row(dest, destStep, y);
    Each(size.width * channels, [=](int i) {
      // Adding one / 2 rounds to nearest. The limit is needed for weights whose sum exceeds 1: two
      // bytes of 200 at full weight give 400, which becomes 255.
      to[i] = static_cast<std::uint8_t>(std::min((from1[i] * first + from2[i] * second + one / 2) >> 16, 255u));
    });
  });
}

}  // namespace

MESHLO_VECTORIZED IppStatus ippiAlphaCompC_8u_C3R(const std::uint8_t* source1, int step1, std::uint8_t alpha1,
                                                  const std::uint8_t* source2, int step2, std::uint8_t alpha2,
                                                  std::uint8_t* dest, int destStep, IppiSize size, IppiAlphaType type) {
  return Compose(source1, step1, alpha1, source2, step2, alpha2, dest, destStep, size, type, 3);
}
MESHLO_VECTORIZED IppStatus ippiAlphaCompC_8u_C4R(const std::uint8_t* source1, int step1, std::uint8_t alpha1,
                                                  const std::uint8_t* source2, int step2, std::uint8_t alpha2,
                                                  std::uint8_t* dest, int destStep, IppiSize size, IppiAlphaType type) {
  return Compose(source1, step1, alpha1, source2, step2, alpha2, dest, destStep, size, type, 4);
}

namespace {

/// Replaces each byte by op(byte, its channel's value) * 2^-scale, rounded and limited.
template <int Channels, class Op>
MESHLO_INLINE IppStatus WithConstant(const std::uint8_t* value, std::uint8_t* pixels, int step, IppiSize size,
                                     int scale, Op op) {
  // The constants are widened to int so that `op` works on ints, where sums, negative differences
  // and products of two bytes are exact.
  int values[Channels];
  std::copy_n(value, Channels, values);
  // A positive scale divides and a negative one multiplies: with scale -1, a result of 30 becomes
  // 60.
  const float factor = std::ldexp(1.0f, -scale);
  return EachRow(size, [&, factor](int y) {
    std::uint8_t* row = Row(pixels, step, y);
    Each(size.width, [=](int x) {
      for (int c = 0; c < Channels; ++c) {
        const int result = op(row[Channels * x + c], values[c]);
        // Scale 0 needs no rounding and stays in integers. Otherwise 0.5 is added and the fraction
        // cut off: 200 * 100 with scale 8 gives 78.125 and so 78. Negative results are not rounded
        // to nearest this way, but they end as 0 in the clamp anyway.
        const int scaled = scale == 0 ? result : static_cast<int>(static_cast<float>(result) * factor + 0.5f);
        row[Channels * x + c] = static_cast<std::uint8_t>(std::clamp(scaled, 0, 255));
      }
    });
  });
}

// Each lambda has its own type, so WithConstant is instantiated separately for each operation and
// needs no function pointer in its inner loop.
constexpr auto Plus = [](int a, int b) { return a + b; };
constexpr auto Minus = [](int a, int b) { return a - b; };
constexpr auto Times = [](int a, int b) { return a * b; };

}  // namespace

MESHLO_VECTORIZED IppStatus ippiAddC_8u_C3IRSfs(const std::uint8_t value[3], std::uint8_t* pixels, int step,
                                                IppiSize size, int scale) {
  return WithConstant<3>(value, pixels, step, size, scale, Plus);
}
MESHLO_VECTORIZED IppStatus ippiAddC_8u_C4IRSfs(const std::uint8_t value[4], std::uint8_t* pixels, int step,
                                                IppiSize size, int scale) {
  return WithConstant<4>(value, pixels, step, size, scale, Plus);
}
// The constant is subtracted from the pixel, not the reverse. Differences below zero become 0: 10
// - 20 gives 0.
MESHLO_VECTORIZED IppStatus ippiSubC_8u_C3IRSfs(const std::uint8_t value[3], std::uint8_t* pixels, int step,
                                                IppiSize size, int scale) {
  return WithConstant<3>(value, pixels, step, size, scale, Minus);
}
MESHLO_VECTORIZED IppStatus ippiSubC_8u_C4IRSfs(const std::uint8_t value[4], std::uint8_t* pixels, int step,
                                                IppiSize size, int scale) {
  return WithConstant<4>(value, pixels, step, size, scale, Minus);
}
// Products are large, so the scale matters here: with scale 0, whatever exceeds 255 is limited to
// it.
MESHLO_VECTORIZED IppStatus ippiMulC_8u_C3IRSfs(const std::uint8_t value[3], std::uint8_t* pixels, int step,
                                                IppiSize size, int scale) {
  return WithConstant<3>(value, pixels, step, size, scale, Times);
}

}  // namespace meshlo
