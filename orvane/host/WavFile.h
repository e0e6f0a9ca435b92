#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "runtime/Streams.h"

namespace meshlo::host {

/// Reads a WAV file with integer or 32-bit float samples, mono or stereo, in blocks.
class WavReader {
 public:
  /// Throws an Exception that explains what is wrong with the file.
  explicit WavReader(const std::string& path);

  int Rate() const { return rate_; }
  std::int64_t Frames() const { return frames_; }
  /// Returns the length of the recording before it was cut off, if the file contains that information. Otherwise the
  /// same as Frames().
  std::int64_t WholeFrames() const { return wholeFrames_; }
  /// Reads the next frames as interleaved stereo. After the end of the file, the rest is silence.
  void Read(std::span<float> samples);

 private:
  std::string path_;
  TFileStream file_;
  int rate_ = 0;
  std::size_t channels_ = 0;
  std::size_t width_ = 0;  // bytes per sample
  bool isFloat_ = false;
  std::int64_t frames_ = 0;
  std::int64_t wholeFrames_ = 0;
  std::int64_t remaining_ = 0;  // frames that remain to be read
  std::vector<std::byte> raw_;
};

/// Throws an Exception if a WAV file cannot contain so many frames. Must be called before there is work to lose.
void CheckWavLength(const std::string& path, std::int64_t frames);
/// Writes a WAV file and replaces an existing one once it is complete. `write` must write `frames` stereo frames of
/// floats.
void WriteWav(const std::string& path, int rate, std::int64_t frames, FunctionRef<void(TFileStream&)> write);

}  // namespace meshlo::host
