#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <span>
#include <string>

#include "support/Paths.h"
#include "support/RunProgram.h"

/// Writes a sound file at 44100 Hz, in the format of its file extension. It contains a tone of 441 Hz, at half level in
/// the first channel and at a quarter in the second. `start` is the time of the first frame.
inline void MakeSound(const std::string& file, int channels, int frames, const std::string& title = "", int start = 0) {
  const std::string command = Quoted(BinDir() + "/make-sound") + " " + Quoted(file) + " " + std::to_string(channels) +
                              " " + std::to_string(frames) + " " + Quoted(title) + " " + std::to_string(start);
  ASSERT_EQ(RunProgram(command).Code, 0) << file;
}

/// Returns the level of that tone in the first of several interleaved channels.
inline double ToneLevel(std::span<const float> values, std::size_t channels) {
  double sine = 0, cosine = 0;
  for (std::size_t i = 0; i < values.size(); i += channels) {
    const double angle = 2 * std::numbers::pi * 441 * static_cast<double>(i / channels) / 44100;
    sine += values[i] * std::sin(angle);
    cosine += values[i] * std::cos(angle);
  }
  return std::hypot(sine, cosine) * 2 * static_cast<double>(channels) / static_cast<double>(values.size());
}
