#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace meshlo::host {

/// Stereo 32-bit float frames, left and right in turn.
struct Sound {
  int Rate = 44100;
  std::vector<float> Samples;

  std::size_t Frames() const { return Samples.size() / 2; }
};

/// Integer or 32-bit float samples, mono or stereo. Raises an Exception that says what is wrong.
Sound ReadWav(const std::string& path);
/// Raises an Exception when a file cannot hold so many frames. To be asked before there is work to lose.
void CheckWavLength(const std::string& path, std::uint64_t frames);
void WriteWav(const std::string& path, const Sound& sound);

}  // namespace meshlo::host
