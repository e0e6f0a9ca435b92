#include "core/graph/MultiBufferDelay.h"

#include <algorithm>

#include "core/graph/MixLoops.h"

namespace meshlo {

void TMultiBufferDelay::SetLength(std::int32_t frames) {
  if (frames == length_) return;
  const auto samples = 2 * static_cast<std::size_t>(frames);
  if (ring_.size() < samples) ring_ = std::vector<float>(samples);
  length_ = frames;
  silent_ = false;
  Clear();
}

void TMultiBufferDelay::Clear() {
  if (silent_) return;
  std::fill_n(ring_.begin(), 2 * length_, 0.0f);
  position_ = 0;
  silent_ = true;
}

/// Calls piece(ring, offset, samples) for stretches that do not cross the end of the ring.
template <class Piece>
void TMultiBufferDelay::ForEachPiece(std::uint32_t frames, Piece piece) {
  silent_ = false;
  for (std::int32_t done = 0, left = static_cast<std::int32_t>(frames); left > 0;) {
    const std::int32_t count = std::min(length_ - position_, left);
    piece(ring_.data() + 2 * position_, 2 * done, 2 * count);
    position_ = position_ + count == length_ ? 0 : position_ + count;
    done += count;
    left -= count;
  }
}

void TMultiBufferDelay::Process(const float* source, float gain, bool add, float* destination, std::uint32_t frames) {
  ForEachPiece(frames, [&](float* ring, std::int32_t offset, std::int32_t samples) {
    (add ? AddMonoGain : CopyMonoGain)(ring, destination + offset, samples, gain);
    std::copy_n(source + offset, samples, ring);
  });
}

}  // namespace meshlo
