/*
 * Computes and caches one color per channel for each short block of a sample, and looks colors up
 * by relative position. GetColour creates the cache on first use and lets Cover bring it up to
 * date before At reads it. Cover does work only when the sample's length has changed, and keeps
 * the colors of blocks that were already complete.
 */
#include "audio/WaveColors.h"

#include <cmath>

#include "audio/WAVSample.h"

namespace meshlo {

void TWaveColors::Cover(const TWAVSample& sample) {
  if (coveredLength_ == sample.Length()) return;
  constexpr double ms = 1.25;  // per color
  const std::int64_t step = std::max(std::llrint(sample.MsToFrames(ms)), 1LL);
  channels_ = sample.Channels();
  // At 44100 Hz a step is 55 frames. If 1000 were covered, 18 colors stay and the partial 19th is
  // computed again.
  colors_.resize(static_cast<std::size_t>(coveredLength_ / step));  // the last block may have grown
  coveredLength_ = sample.Length();
  const std::int64_t count = (sample.Length() + step - 1) / step, done = static_cast<std::int64_t>(colors_.size());
  colors_.resize(static_cast<std::size_t>(count));
  // The new colors are already 0 from the resizing.
  if (!analyzer_) return;

  const auto rate = static_cast<float>(sample.SampleRate());
  analyzer_->Initialise(rate);
  analyzer_->Reset();
  analyzer_->Prepare(rate);
  // The analyzer writes as many values as it reads.
  std::vector<float> input(static_cast<std::size_t>(step * channels_)), output(std::max<std::size_t>(input.size(), 2));
  constexpr std::int64_t runIn = 8;  // colors before the first new one, with which the analyzer settles
  for (std::int64_t i = std::max<std::int64_t>(done - runIn, 0); i < count; ++i) {
    const std::int64_t frames = std::min(step, sample.Length() - i * step);
    sample.ReadFloats(i * step, frames, channels_, input.data());
    analyzer_->Analyse(input.data(), output.data(), static_cast<std::int32_t>(frames), channels_ == 1);
    // Blocks of the run-in pass through the analyzer, but their colors stay as they are.
    for (std::size_t channel = 0; channel < 2 && i >= done; ++channel) {
      colors_[static_cast<std::size_t>(i)][channel] =
          static_cast<std::uint8_t>(std::lrint(std::clamp(output[channel], 0.0f, 1.0f) * 255));
    }
  }
}

std::uint8_t TWaveColors::At(double part, int channel) const {
  if (colors_.empty()) return 0;
  // With 5 colors, a part of 0.6 is place 2.4, which mixes 60% of color 2 with 40% of color 3.
  const double place = std::clamp(part, 0.0, 1.0) * static_cast<double>(colors_.size() - 1);
  const auto index = static_cast<std::size_t>(place);
  const Color &here = colors_[index], &next = colors_[std::min(index + 1, colors_.size() - 1)];
  const auto value = [&](std::size_t c) {
    return std::lerp(double(here[c]), double(next[c]), place - std::floor(place));
  };
  const bool all = channel < 0 && channels_ == 2;
  return static_cast<std::uint8_t>(std::lrint(all ? (value(0) + value(1)) / 2 : value(channel == 1 ? 1 : 0)));
}

std::uint8_t TWAVSample::GetColour(std::int64_t frame, int channel) {
  if (!caches_.Colors) caches_.Colors = std::make_shared<TWaveColors>();
  caches_.Colors->Cover(*this);
  // For an empty sample the quotient is not a number, but At returns 0 before it uses it.
  return caches_.Colors->At(static_cast<double>(frame) / static_cast<double>(Length()), channel);
}

}  // namespace meshlo
