#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

#include "audio/WAVSample.h"
#include "platform/MappedFile.h"
#include "runtime/Streams.h"

/// Returns a sample with these interleaved values.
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

/// Returns all values in the sample's own format.
template <class T = float>
std::vector<T> ValuesOf(const meshlo::TWAVSample& sample) {
  std::vector<T> values(static_cast<std::size_t>(sample.DataBytes()) / sizeof(T));
  if (!values.empty()) std::memcpy(values.data(), sample.FrameAddress(0), values.size() * sizeof(T));
  return values;
}

/// Returns a mono 16-bit sample with the values 1 to `count`, mapped from a file in which 44 other bytes precede them.
inline meshlo::TWAVSample Mapped(const meshlo::String& path, int count) {
  std::vector<std::int16_t> file(22, -1);
  for (int i = 1; i <= count; ++i) file.push_back(static_cast<std::int16_t>(i));
  meshlo::ReplaceFile(path, std::as_bytes(std::span(file)));
  meshlo::TWAVSample sample(1, meshlo::sfInt16);
  sample.MapFrames(std::make_shared<meshlo::TMappedFile>(meshlo::TFileStream(path, meshlo::FileMode::Read).Handle()),
                   44, count);
  return sample;
}
