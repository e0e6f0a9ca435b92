#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <span>

#include "raster/FloatGeometry.h"

namespace meshlo {

/// The last views of a scene, in layout pixels. Projects store them.
class TZoomStack {
 public:
  static constexpr int Size = 4;

  void Clear() { top_ = -1; }
  int Count() const { return top_ + 1; }
  /// Adds an entry. A fifth entry replaces the oldest.
  void Push(const TRectF& rect);
  void Pop() { top_ = std::max(top_ - 1, -1); }
  /// Returns the entry `depth` places below the top, or zeros if there is none.
  TRectF Peek(int depth = 0) const;
  void SwapTop();

  /// The saved state is scaled to 96 pixels per inch.
  static constexpr std::size_t StateSize = 76;
  void SaveState(std::span<std::byte, StateSize> state, float scale) const;
  void LoadState(std::span<const std::byte, StateSize> state, float scale);

 private:
  int top_ = -1;
  std::array<TRectF, Size> entries_{};
};

/// An entry that stands for all content, even if the content changes.
constexpr TRectF FitAll{};
constexpr bool IsFitAll(const TRectF& rect) {
  return rect.Left == 0 && rect.Top == 0 && rect.Right == 0 && rect.Bottom == 0;
}

}  // namespace meshlo
