#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

#include "audio/WAVSample.h"

/// A sample of these values, channels in turn.
inline meshlo::TWAVSample Floats(int channels, const std::vector<float>& values) {
  meshlo::TWAVSample sample(channels, meshlo::sfFloat, static_cast<std::int64_t>(values.size()) / channels);
  std::ranges::copy(values, sample.EditFloats().begin());
  return sample;
}
inline meshlo::TWAVSample Integers(int channels, const std::vector<std::int16_t>& values) {
  meshlo::TWAVSample sample(channels, meshlo::sfInt16, static_cast<std::int64_t>(values.size()) / channels);
  std::memcpy(sample.EditFrames().data(), values.data(), values.size() * sizeof(std::int16_t));
  return sample;
}

/// The values in the sample's own format.
template <class T = float>
std::vector<T> ValuesOf(const meshlo::TWAVSample& sample) {
  std::vector<T> values(static_cast<std::size_t>(sample.DataBytes()) / sizeof(T));
  std::memcpy(values.data(), sample.FrameAddress(0), values.size() * sizeof(T));
  return values;
}
