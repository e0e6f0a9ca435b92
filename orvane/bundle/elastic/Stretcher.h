#pragma once

#include <cstdint>
#include <vector>

/// The samples of each channel.
using Sound = std::vector<std::vector<float>>;

/// Changes the length of a sound, which arrives in pieces, without changing its pitch.
class Stretcher {
 public:
  virtual ~Stretcher() = default;
  /// Sets the length of the result relative to that of the source. Call it only at the start or after Reset.
  virtual void SetRatio(double ratio) = 0;
  /// Appends to `dest` everything that can be computed from the frames received so far.
  virtual void Process(const float* const* source, std::int32_t frames, Sound& dest) = 0;
  virtual void Reset() = 0;
  /// Returns how many frames of the source, and how many of the result, may be held back at most.
  virtual int Window() const = 0;
};
