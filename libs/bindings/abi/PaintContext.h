#pragma once

#include <cstddef>
#include <cstdint>

namespace meshlo {

enum class PixelOrder : std::int32_t {
  BGRA = 0,  // views and raster images
  RGBA = 1,
  Gray = 2,  // one byte
};

/// The pixels of a view while it paints. Colors are premultiplied by alpha. The record owns nothing.
struct TPaintContext {
  void* Pixels = nullptr;  // address of the view's top left corner
  std::int32_t Width = 0;
  std::int32_t Height = 0;
  std::int32_t Stride = 0;  // bytes from row to row
  PixelOrder Order = PixelOrder::BGRA;
  std::uint64_t Reserved[4] = {};
  /// A region handle. Only pixels in the region may be changed. All others, even inside the region's bounding box, can
  /// belong to views in front. Null if the whole view must be painted.
  void* UpdateRegion = nullptr;
};
static_assert(offsetof(TPaintContext, Pixels) == 0);
static_assert(offsetof(TPaintContext, Stride) == 16);
static_assert(offsetof(TPaintContext, UpdateRegion) == 56);

}  // namespace meshlo
