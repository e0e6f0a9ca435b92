#include "graph/MultiBufferDelay.h"

#include <algorithm>

namespace meshlo {

void TMultiBufferDelay::Write(const float* source, std::uint32_t frames) {
  const std::uint32_t first = std::min(frames, length_ - position_);
  std::copy_n(source, 2 * first, ring_.begin() + 2 * position_);
  std::copy_n(source + 2 * first, 2 * (frames - first), ring_.begin());
  position_ = first == frames ? position_ + frames : frames - first;
}

std::span<const float> TMultiBufferDelay::Read(std::uint32_t distance, std::uint32_t frames) const {
  const std::uint32_t first = position_ < distance ? position_ + length_ - distance : position_ - distance;
  return {ring_.data() + 2 * first, 2 * std::min(frames, length_ - first)};
}

void TMultiBufferDelay::Continue(const TMultiBufferDelay& other) {
  for (std::uint32_t left = other.length_; left > 0;) {
    const std::span<const float> part = other.Read(left, left);
    const auto frames = static_cast<std::uint32_t>(part.size() / 2);
    Write(part.data(), frames);
    left -= frames;
  }
}

}  // namespace meshlo
