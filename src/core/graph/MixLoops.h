/*
 * Sample loops for mixing and metering; the caller vouches for the buffer lengths, and a count of
 * 0 touches no samples.
 */
#pragma once

#include <cmath>

namespace meshlo {

inline void AddMonoGain(const float* source, float* dest, int samples, float gain) {
  for (int i = 0; i < samples; ++i) dest[i] += source[i] * gain;
}
inline void CopyMonoGain(const float* source, float* dest, int samples, float gain) {
  for (int i = 0; i < samples; ++i) dest[i] = source[i] * gain;
}
// Samples alternate left and right, so 3 frames read indices 0 to 5.
inline void PeakStereo(const float* buffer, int frames, float& left, float& right) {
  left = right = 0;
  for (int i = 0; i < 2 * frames; i += 2) {
    if (std::fabs(buffer[i]) > left) left = std::fabs(buffer[i]);
    if (std::fabs(buffer[i + 1]) > right) right = std::fabs(buffer[i + 1]);
  }
}

}  // namespace meshlo
