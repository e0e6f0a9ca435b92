#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace meshlo {

/// Stores the latest frames of an output, as interleaved stereo. Each delayed connection reads them at its own
/// distance.
class TMultiBufferDelay {
 public:
  TMultiBufferDelay() = default;
  explicit TMultiBufferDelay(std::uint32_t frames) : ring_(2 * std::size_t{frames}), length_(frames) {}

  std::uint32_t Length() const { return length_; }
  /// Appends at most Length() frames.
  void Write(const float* source, std::uint32_t frames);
  /// Returns frames that begin `distance` frames before the end of the written ones: at most `frames`, and fewer where
  /// the ring wraps around.
  std::span<const float> Read(std::uint32_t distance, std::uint32_t frames) const;
  /// Copies the frames of a shorter delay line.
  void Continue(const TMultiBufferDelay& other);

 private:
  std::vector<float> ring_;
  std::uint32_t length_ = 0;
  std::uint32_t position_ = 0;
};

}  // namespace meshlo
