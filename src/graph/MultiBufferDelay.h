#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace meshlo {

/// The last interleaved stereo frames of an output. Each delayed connection reads from as far back as it wants.
class TMultiBufferDelay {
 public:
  TMultiBufferDelay() = default;
  explicit TMultiBufferDelay(std::uint32_t frames) : ring_(2 * std::size_t{frames}), length_(frames) {}

  std::uint32_t Length() const { return length_; }
  /// Not more frames than the length.
  void Write(const float* source, std::uint32_t frames);
  /// The frames from `distance` before the end of the last block on: at most `frames`, fewer where the ring wraps.
  std::span<const float> Read(std::uint32_t distance, std::uint32_t frames) const;
  /// Takes over the frames of a shorter line.
  void Continue(const TMultiBufferDelay& other);

 private:
  std::vector<float> ring_;
  std::uint32_t length_ = 0;
  std::uint32_t position_ = 0;
};

}  // namespace meshlo
