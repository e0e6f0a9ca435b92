/*
 * Builds small checkerboard bitmaps on demand and keeps them in a map keyed by both RGB colors, so
 * a repeated request returns the same bitmap. One mutex guards lookup, drawing and clearing.
 */
#include "raster/PatternBitmaps.h"

#include <map>
#include <mutex>
#include <utility>

#include "raster/Bitmap.h"
#include "raster/SystemColors.h"

namespace meshlo {

namespace {

std::mutex patternLock;

auto& Patterns() {
  // Never destroyed, because FreePatternBitmaps runs after the destructors of static objects.
  static auto& patterns = *new std::map<std::pair<TColor, TColor>, Owned<TBitmap>>;
  return patterns;
}

}  // namespace

TBitmap* AllocPatternBitmap(TColor background, TColor foreground) {
  constexpr int size = 8;
  const std::pair colors(ColorToRGB(background), ColorToRGB(foreground));
  const std::scoped_lock lock(patternLock);
  Owned<TBitmap>& pattern = Patterns()[colors];
  if (!pattern) {
    Owned<TBitmap> made(New<TBitmap>());
    made->SetSize(size, size);
    for (int y = 0; y < size; ++y) {
      for (int x = y % 2; x < size; x += 2) made->GetCanvas()->SetPixel(x, y, colors.second);
    }
    // Stored only when fully drawn. If drawing throws, the entry stays empty and the next call
    // tries again.
    pattern = std::move(made);
  }
  return pattern.get();
}

void FreePatternBitmaps() {
  const std::scoped_lock lock(patternLock);
  Patterns().clear();
}

}  // namespace meshlo
