#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "runtime/Streams.h"

namespace meshlo::host {

/// A WAV file of integer or 32-bit float samples, mono or stereo, that is read piece by piece.
class WavReader {
 public:
  /// Raises an Exception that says what is wrong.
  explicit WavReader(const std::string& path);

  int Rate() const { return rate_; }
  std::int64_t Frames() const { return frames_; }
  /// What it held before it was cut off, as far as it says so; else as many.
  std::int64_t WholeFrames() const { return wholeFrames_; }
  /// The next stereo frames, left and right in turn. Silence follows the last.
  void Read(std::span<float> samples);

 private:
  std::string path_;
  TFileStream file_;
  int rate_ = 0;
  std::size_t channels_ = 0;
  std::size_t width_ = 0;  // bytes of a sample
  bool isFloat_ = false;
  std::int64_t frames_ = 0;
  std::int64_t wholeFrames_ = 0;
  std::int64_t left_ = 0;  // frames that were not read yet
  std::vector<std::byte> raw_;
};

/// Raises an Exception when a file cannot hold so many frames. To be asked before there is work to lose.
void CheckWavLength(const std::string& path, std::int64_t frames);
/// Replaces a file once it is whole. `write` puts as many stereo frames of floats into it as are said here.
void WriteWav(const std::string& path, int rate, std::int64_t frames, FunctionRef<void(TFileStream&)> write);

}  // namespace meshlo::host
