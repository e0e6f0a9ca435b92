#include <algorithm>
#include <vector>

#include "bundle/signal/Image.h"

// Computes the mean of a box of pixels around each pixel. The sums along each row are computed only once. The sum of a
// box follows from that of the box above, by adding the row that enters and subtracting the one that leaves.

namespace meshlo {

namespace {

using Sum = std::uint32_t;

/// Computes `width` sums of `mask` neighboring pixels each.
MESHLO_INLINE void SumAlong(const std::uint8_t* row, Sum* sums, int width, int mask, int channels) {
  for (int c = 0; c < channels; ++c) {
    Sum sum = 0;
    for (int x = 0; x < mask - 1; ++x) sum += row[x * channels + c];
    for (int x = 0; x < width; ++x) {
      sum += row[(x + mask - 1) * channels + c];
      sums[x * channels + c] = sum;
      sum -= row[x * channels + c];
    }
  }
}

/// rowAt(i) returns row i of the source, counted from the top of the first box and starting at its left edge. It is
/// called once per row, and before the result of the box that ends with this row is written. So `dest` may be the
/// source.
template <class RowAt>
IppStatus BoxFilter(IppiSize size, IppiSize mask, int channels, std::uint8_t* dest, int destStep, RowAt rowAt) {
  if (mask.width < 1 || mask.height < 1) return ippStsSizeErr;
  if (size.width < 1 || size.height < 1) return ippStsNoErr;
  const int values = size.width * channels;
  std::vector<Sum> rows(static_cast<std::size_t>(values) * mask.height), total(static_cast<std::size_t>(values));
  const float share = 1.0f / (static_cast<float>(mask.width) * static_cast<float>(mask.height));
  for (int i = 0; i < size.height + mask.height - 1; ++i) {
    Sum* sums = rows.data() + static_cast<std::ptrdiff_t>(i % mask.height) * values;
    Sum* all = total.data();
    Each(values, [=](int k) { all[k] -= sums[k]; });
    SumAlong(rowAt(i), sums, size.width, mask.width, channels);
    Each(values, [=](int k) { all[k] += sums[k]; });
    if (i < mask.height - 1) continue;
    std::uint8_t* to = Row(dest, destStep, i - mask.height + 1);
    Each(values, [=](int k) {
      to[k] = static_cast<std::uint8_t>(static_cast<int>(static_cast<float>(static_cast<int>(all[k])) * share + 0.5f));
    });
  }
  return ippStsNoErr;
}

IppStatus FilterInPlace(std::uint8_t* pixels, int step, IppiSize size, IppiSize mask, IppiPoint anchor, int channels) {
  const std::uint8_t* first = Row(pixels, step, -anchor.y) - anchor.x * channels;
  return BoxFilter(size, mask, channels, pixels, step, [=](int i) { return Row(first, step, i); });
}

}  // namespace

IppStatus ippiFilterBox_8u_C1IR(std::uint8_t* pixels, int step, IppiSize size, IppiSize mask, IppiPoint anchor) {
  return FilterInPlace(pixels, step, size, mask, anchor, 1);
}
IppStatus ippiFilterBox_8u_C3IR(std::uint8_t* pixels, int step, IppiSize size, IppiSize mask, IppiPoint anchor) {
  return FilterInPlace(pixels, step, size, mask, anchor, 3);
}
IppStatus ippiFilterBox_8u_C4IR(std::uint8_t* pixels, int step, IppiSize size, IppiSize mask, IppiPoint anchor) {
  return FilterInPlace(pixels, step, size, mask, anchor, 4);
}

/// The buffer holds one row with its border.
IppStatus ippiFilterBoxBorderGetBufferSize(IppiSize size, IppiSize mask, IppDataType type, int channels,
                                           int* bufferSize) {
  if (size.width < 1 || size.height < 1 || mask.width < 1 || mask.height < 1) return ippStsSizeErr;
  if (type != ipp8u || channels < 1 || !bufferSize) return ippStsBadArgErr;
  *bufferSize = (size.width + mask.width) * channels;
  return ippStsNoErr;
}

IppStatus ippiFilterBoxBorder_8u_C4R(const std::uint8_t* source, int sourceStep, std::uint8_t* dest, int destStep,
                                     IppiSize size, IppiSize mask, IppiBorderType border, const std::uint8_t value[4],
                                     std::uint8_t* work) {
  constexpr int channels = 4;
  const int left = (mask.width - 1) / 2, top = (mask.height - 1) / 2;
  if (border == ippBorderInMem) {
    const std::uint8_t* first = Row(source, sourceStep, -top) - left * channels;
    return BoxFilter(size, mask, channels, dest, destStep, [=](int i) { return Row(first, sourceStep, i); });
  }
  if (border != ippBorderRepl && border != ippBorderConst) return ippStsBadArgErr;
  return BoxFilter(size, mask, channels, dest, destStep, [=](int i) {
    const int y = i - top, inside = std::clamp(y, 0, size.height - 1);
    const std::uint8_t* row = Row(source, sourceStep, inside);
    for (int k = 0; k < size.width + mask.width - 1; ++k) {
      const int x = k - left, column = std::clamp(x, 0, size.width - 1);
      const bool outside = border == ippBorderConst && (y != inside || x != column);
      std::copy_n(outside ? value : row + column * channels, channels, work + k * channels);
    }
    return work;
  });
}

}  // namespace meshlo
