#pragma once

#include <cstddef>
#include <cstdint>

namespace meshlo {

enum class PixelOrder : std::int32_t {
  BGRA = 0,  // views and raster images
  RGBA = 1,
  Gray = 2,  // one byte
};

/// The pixels that a view hands out while it paints. Colours are premultiplied by alpha; nothing here owns anything.
struct TPaintContext {
  void* Pixels = nullptr;  // of the view's top left corner
  std::int32_t Width = 0;
  std::int32_t Height = 0;
  std::int32_t Stride = 0;  // bytes from row to row
  PixelOrder Order = PixelOrder::BGRA;
  std::uint64_t Reserved[4] = {};
  /// A region handle: only its pixels may be written to. The others belong to views in front, also inside the region's
  /// box, or to nobody. Null when all of it is to be painted.
  void* UpdateRegion = nullptr;
};
static_assert(offsetof(TPaintContext, Pixels) == 0);
static_assert(offsetof(TPaintContext, Stride) == 16);
static_assert(offsetof(TPaintContext, UpdateRegion) == 56);

}  // namespace meshlo
