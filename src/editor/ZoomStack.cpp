/*
 * Keeps up to four rectangles in a fixed array, where top_ is the index of the newest one and -1
 * means empty. Saving divides the coordinates by the scale and loading multiplies them by it, so a
 * state can be loaded at another scale.
 */
#include "editor/ZoomStack.h"

#include <cmath>
#include <cstring>

namespace meshlo {

void TZoomStack::Push(const TRectF& rect) {
  // In a full stack, top_ is 3. The rotation moves the oldest entry to index 3 and top_ drops to
  // 2, so the assignment below overwrites that entry.
  if (top_ == Size - 1) {
    std::rotate(entries_.begin(), entries_.begin() + 1, entries_.end());
    --top_;
  }
  entries_[static_cast<std::size_t>(++top_)] = rect;
}

TRectF TZoomStack::Peek(int depth) const {
  return depth <= top_ ? entries_[static_cast<std::size_t>(top_ - depth)] : TRectF();
}

void TZoomStack::SwapTop() {
  if (top_ < 1) return;
  std::swap(entries_[static_cast<std::size_t>(top_)], entries_[static_cast<std::size_t>(top_ - 1)]);
}

namespace {

/// The number of entries, the index of the top one, the entries, and four unused bytes.
struct StoredStack {
  std::uint32_t Count = TZoomStack::Size;
  std::int32_t Top = -1;
  float Entries[TZoomStack::Size][4] = {};
  std::uint32_t Spare = 0;
};
static_assert(sizeof(StoredStack) == TZoomStack::StateSize);

}  // namespace

void TZoomStack::SaveState(std::span<std::byte, StateSize> state, float scale) const {
  StoredStack stored;
  stored.Top = top_;
  for (std::size_t i = 0; i < entries_.size(); ++i) {
    const TRectF& r = entries_[i];
    const float values[] = {r.Left / scale, r.Top / scale, r.Right / scale, r.Bottom / scale};
    std::copy_n(values, 4, stored.Entries[i]);
  }
  std::memcpy(state.data(), &stored, StateSize);
}

void TZoomStack::LoadState(std::span<const std::byte, StateSize> state, float scale) {
  StoredStack stored;
  std::memcpy(&stored, state.data(), StateSize);
  // The stored numbers may be out of range, so both are limited to the array: a Top of 9 becomes
  // 3.
  const auto count = std::min<std::uint32_t>(stored.Count, Size);
  top_ = std::clamp<std::int32_t>(stored.Top, -1, Size - 1);
  for (std::size_t i = 0; i < count; ++i) {
    const auto value = [&](int side) {
      const float stands = stored.Entries[i][side] * scale;
      // Infinity and NaN become 0.
      return std::isfinite(stands) ? stands : 0;
    };
    entries_[i] = {value(0), value(1), value(2), value(3)};
  }
}

}  // namespace meshlo
