#pragma once

#include <vector>

#include "host/WavFile.h"

/// Returns all stereo frames of a file, with interleaved channels.
inline std::vector<float> ReadSamples(meshlo::StringView path) {
  meshlo::host::WavReader file(meshlo::ToUtf8(path));
  std::vector<float> samples(2 * static_cast<std::size_t>(file.Frames()));
  file.Read(samples);
  return samples;
}
