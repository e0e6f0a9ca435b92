/*
 * Delays sound with a ring of length_ stereo frames, where position_ is both the oldest frame and
 * the next to be replaced. Process() reads each stretch before overwriting it.
 */
#include "core/graph/MultiBufferDelay.h"

#include <algorithm>

#include "dsp/Kernels.h"

namespace meshlo {

void TMultiBufferDelay::SetLength(std::int32_t frames) {
  if (frames == length_) return;
  const auto samples = 2 * static_cast<std::size_t>(frames);
  if (ring_.size() < samples) ring_ = std::vector<float>(samples);
  length_ = frames;
  // Forces Clear() to run, which would otherwise leave a silent line's position and newly included
  // samples as they were.
  silent_ = false;
  Clear();
}

void TMultiBufferDelay::Clear() {
  if (silent_) return;
  std::fill_n(ring_.begin(), 2 * length_, 0.0f);
  position_ = 0;
  silent_ = true;
}

void TMultiBufferDelay::Process(const float* source, float gain, bool add, float* destination, std::uint32_t frames) {
  const auto mix = add ? AddMonoGain : CopyMonoGain;
  const auto total = static_cast<std::int32_t>(frames);
  // Only the newest frames pass through the ring. In a block that is longer than the line, the others come out at once.
  const std::int32_t stored = std::min(length_, total);
  const std::int32_t direct = total - stored;
  for (std::int32_t done = 0; done < stored;) {
    const std::int32_t count = std::min(length_ - position_, stored - done);
    float* const ring = ring_.data() + 2 * position_;
    mix(ring, destination + 2 * done, 2 * count, gain);
    std::copy_n(source + 2 * (direct + done), 2 * count, ring);
    position_ = position_ + count == length_ ? 0 : position_ + count;
    done += count;
  }
  mix(source, destination + 2 * stored, 2 * direct, gain);
  silent_ = false;
}

}  // namespace meshlo
