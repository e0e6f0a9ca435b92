/*
 * Feeds tones of 50, 600 and 9000 Hz to the colouring and expects a clearly higher value for each
 * higher tone, but at most 1.
 */
#include "bindings/WaveformColouring.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

using namespace meshlo;

TEST(WaveformColouring, DistinguishesBassFromTreble) {
  IWaveformColouring* const colouring = CreateWaveformColouring();
  ASSERT_NE(colouring, nullptr);
  colouring->Initialise(44100);
  float last = -1;
  for (const double frequency : {50, 600, 9000}) {
    // These are 4410 frames of two channels, a tenth of a second.
    std::vector<float> frames(8820), output(frames.size());
    for (std::size_t i = 0; i < frames.size(); i += 2) {  // the right channel is silent
      frames[i] =
          static_cast<float>(0.5 * std::sin(2 * std::numbers::pi * frequency * static_cast<double>(i / 2) / 44100));
    }
    // The same object serves all tones, so each starts from a reset state.
    colouring->Reset();
    colouring->Prepare(44100);
    colouring->Analyse(frames.data(), output.data(), 4410, false);
    EXPECT_GT(output[0], last + 0.2f) << frequency;
    EXPECT_EQ(output[1], 0) << frequency;
    last = output[0];
  }
  EXPECT_LE(last, 1);
  colouring->Release();
}
