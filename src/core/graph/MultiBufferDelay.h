#pragma once

#include <cstdint>
#include <vector>

namespace meshlo {

/// Delays interleaved stereo frames by a whole number of them.
class TMultiBufferDelay {
 public:
  std::int32_t Length() const { return length_; }
  /// Silences the line when the length changes.
  void SetLength(std::int32_t frames);
  void Clear();
  void Process(const float* source, float* destination, std::uint32_t frames);

 private:
  std::vector<float> ring_;
  std::int32_t length_ = 0;
  std::int32_t writePos_ = 0;
};

}  // namespace meshlo
