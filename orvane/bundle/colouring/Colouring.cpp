/*
 * Rates each channel of a block from 0 for pure bass to 1 for pure treble. Prepare derives the
 * filter steps from the sample rate and must run before Analyse. The filters' state carries over
 * from block to block until Reset clears it.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <numbers>

#include "bindings/abi/WaveformColouring.h"
#include "bundle/Export.h"

namespace {

/// Splits the sound of each channel at two frequencies and compares the parts.
class Colouring final : public meshlo::IWaveformColouring {
 public:
  void Initialise(float rate) override { Prepare(rate); }

  void Prepare(float rate) override {
    const auto coefficient = [rate](double frequency) {
      return 1 - std::exp(-2 * std::numbers::pi * frequency / std::max(rate, 1.0f));
    };
    // At 48000 Hz this gives 1 - exp(-0.0262), about 0.026: the filter moves by that share towards
    // each new sample.
    bassStep_ = coefficient(200);
    middleStep_ = coefficient(2000);
  }

  void Reset() override { channels_ = {}; }

  void Analyse(const float* frames, float* output, std::int32_t count, bool mono) override {
    // For mono the loop fills only the first value, so the second is set here.
    output[1] = 0;
    const int channels = mono ? 1 : 2;
    for (int i = 0; i < channels; ++i) output[i] = Analyse(channels_[i], frames + i, channels, count);
  }

  void Reserved() override {}
  void Release() override { delete this; }

 private:
  /// The sound below each of the two frequencies, as the filters last returned it.
  struct Channel {
    double Bass = 0, Middle = 0;
  };

  float Analyse(Channel& channel, const float* values, int stride, std::int32_t count) const {
    double bass = 0, middle = 0, treble = 0;
    for (std::ptrdiff_t i = 0; i < count; ++i) {
      const double input = values[i * stride];
      channel.Bass += (input - channel.Bass) * bassStep_;
      channel.Middle += (input - channel.Middle) * middleStep_;
      bass += channel.Bass * channel.Bass;
      middle += (channel.Middle - channel.Bass) * (channel.Middle - channel.Bass);
      treble += (input - channel.Middle) * (input - channel.Middle);
    }
    const double all = bass + middle + treble;
    // Energies of 2, 4 and 2 give (4 / 2 + 2) / 8 = 0.5. Silence would divide by zero and returns
    // 0.
    return all > 0 ? static_cast<float>((middle / 2 + treble) / all) : 0;
  }

  double bassStep_ = 0, middleStep_ = 0;
  std::array<Channel, 2> channels_;
};

}  // namespace

MESHLO_EXPORT meshlo::IWaveformColouring* WaveformColouring_CreateInstance() { return new Colouring; }
