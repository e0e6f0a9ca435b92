#pragma once

#include <cstdint>
#include <vector>

/// The values of each channel.
using Sound = std::vector<std::vector<float>>;

/// Makes a sound that comes in pieces longer or shorter and leaves its pitch.
class Stretcher {
 public:
  virtual ~Stretcher() = default;
  /// How long the result is for its source. At the start or after Reset.
  virtual void SetRatio(double ratio) = 0;
  /// Adds to `dest` what the frames so far suffice for.
  virtual void Process(const float* const* source, std::int32_t frames, Sound& dest) = 0;
  virtual void Reset() = 0;
  /// As many frames of the source, and as many of the result, may be on their way.
  virtual int Window() const = 0;
};
