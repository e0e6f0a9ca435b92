#pragma once

#include <cstdint>
#include <vector>

namespace meshlo {

/// Delays interleaved stereo frames by a whole number of them.
class TMultiBufferDelay {
 public:
  std::int32_t Length() const { return length_; }
  /// Silences the line when the length changes. Allocates only for a length above all before.
  void SetLength(std::int32_t frames);
  void Clear();
  /// Takes the source in. What comes out of the line, times `gain`, replaces the destination or is added to it.
  /// Needs a length above 0.
  void Process(const float* source, float gain, bool add, float* destination, std::uint32_t frames);

 private:
  std::vector<float> ring_;
  std::int32_t length_ = 0;
  std::int32_t position_ = 0;
  bool silent_ = true;
};

}  // namespace meshlo
