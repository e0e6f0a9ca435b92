/*
 * Sums stereo sources, each with its gain, into one interleaved buffer. Flush mixes the sources
 * waiting in pending_ in a single pass, while parts, ramps and constant frames first call Finish
 * and then add to the buffer directly. The flag written_ tells whether sum_ already holds samples
 * of this mix, which saves clearing it beforehand.
 */
#include "graph/InputMix.h"

#include <algorithm>

#include "dsp/KernelLoops.h"
#include "dsp/Kernels.h"

namespace meshlo {

/// Without `add`, the previous content of the sum is overwritten.
template <std::size_t Count>
MESHLO_INLINE void MixSources(const auto& sources, bool add, float* sum, Index samples) {
  std::array<const float*, Count> source;
  std::array<float, Count> gain;
  for (std::size_t k = 0; k < Count; ++k) source[k] = sources[k].Samples, gain[k] = sources[k].Gain;
  const auto addOthers = [=](float value, Index i) {
    for (std::size_t k = 1; k < Count; ++k) value += source[k][i] * gain[k];
    return value;
  };
  if (add) {
    ForEach(samples, [=](Index i) { sum[i] = addOthers(sum[i] + source[0][i] * gain[0], i); });
  } else {
    ForEach(samples, [=](Index i) { sum[i] = addOthers(source[0][i] * gain[0], i); });
  }
}

// The first sources overwrite sum_ and later ones are added to it. With nothing pending, sum_ and
// written_ stay as they are.
MESHLO_VECTORIZED void InputMix::Flush() {
  const Index samples = 2 * Index{frames_};
  switch (count_) {
    case 1:
      MixSources<1>(pending_, written_, sum_, samples);
      break;
    case 2:
      MixSources<2>(pending_, written_, sum_, samples);
      break;
    case 3:
      MixSources<3>(pending_, written_, sum_, samples);
      break;
    case 4:
      MixSources<4>(pending_, written_, sum_, samples);
      break;
  }
  written_ = written_ || count_ > 0;
  count_ = 0;
}

void InputMix::AddPart(std::uint32_t first, std::span<const float> source, GainRamp gain) {
  if (gain.Step == 0 && source.size() == 2 * std::size_t{frames_}) return Add(source.data(), gain);
  Finish();
  written_ = true;
  // The ramp counts from frame 0 of the block: with Start 0.5 and Step 0.01, a part at frame 10
  // begins at 0.6.
  const float start = gain.Start + static_cast<float>(first) * gain.Step;
  AddStereoGainRamp(source.data(), sum_ + 2 * first, static_cast<int>(source.size() / 2), start, gain.Step);
}

void InputMix::AddFrame(std::array<float, 2> frame, GainRamp gain) {
  Finish();
  written_ = true;
  for (std::uint32_t i = 0; i < frames_; ++i) {
    const float now = gain.Start + static_cast<float>(i) * gain.Step;
    sum_[2 * i] += frame[0] * now;
    sum_[2 * i + 1] += frame[1] * now;
  }
}

void InputMix::Finish() {
  Flush();
  if (!written_) std::fill_n(sum_, 2 * frames_, 0.0f);
}

}  // namespace meshlo
