/*
 * Describes a block of sound by two numbers: where its energy lies, from 0 for bass to 1 for
 * treble, and its loudness, at most 1. Two low-pass filters run on from block to block, so Reset
 * belongs before an unrelated sound, and Prepare before the first Analyse.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "bundle/Export.h"
#include "platform/abi/WaveformColouring.h"

namespace {

/// Splits the sound at two frequencies and compares the parts.
class Colouring final : public meshlo::IWaveformColouring {
 public:
  void Initialise(float rate) override { Prepare(rate); }

  void Prepare(float rate) override {
    // The share of the distance to the input that a filter covers per frame: at 44100 Hz about
    // 0.028 for 200 Hz and 0.25 for 2000 Hz.
    const auto coefficient = [rate](double frequency) {
      return 1 - std::exp(-2 * std::numbers::pi * frequency / std::max(rate, 1.0f));
    };
    bassStep_ = coefficient(200);
    middleStep_ = coefficient(2000);
  }

  void Reset() override { bass_ = middle_ = 0; }

  void Analyse(const float* frames, float* output, std::int32_t count, bool mono) override {
    double bass = 0, middle = 0, treble = 0;
    for (std::int32_t i = 0; i < count; ++i) {
      const double input = mono ? frames[i] : 0.5 * (frames[2 * i] + frames[2 * i + 1]);
      bass_ += (input - bass_) * bassStep_;
      middle_ += (input - middle_) * middleStep_;
      bass += bass_ * bass_;
      // The three parts add up to the input again.
      middle += (middle_ - bass_) * (middle_ - bass_);
      treble += (input - middle_) * (input - middle_);
    }
    const double all = bass + middle + treble;
    // Energies of 1, 2 and 1 give (1 + 1) / 4 = 0.5. Silence gives 0 instead of a division by
    // zero.
    output[0] = all > 0 ? static_cast<float>((middle / 2 + treble) / all) : 0;
    output[1] = count > 0 ? static_cast<float>(std::min(std::sqrt(all / count), 1.0)) : 0;
  }

  void Reserved() override {}
  void Release() override { delete this; }

 private:
  double bassStep_ = 0, middleStep_ = 0;
  double bass_ = 0, middle_ = 0;  // what has passed so far, below each of the frequencies
};

}  // namespace

MESHLO_EXPORT meshlo::IWaveformColouring* WaveformColouring_CreateInstance() { return new Colouring; }
