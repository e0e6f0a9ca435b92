/*
 * Renders a sample at a varying speed by interpolating around one fractional position, counted in
 * source frames as if the loop were unrolled. SetSource fixes the range and the loop and resets
 * position and speed, so a speed set before it is lost; until then, Process returns 0. Process
 * limits the count to what the range still yields and repeats RenderSome, which either copies
 * frames or fills the window through ReadFrames for the interpolator. SampleFrame maps unrolled
 * positions back to stored frames, and Move advances the position.
 */
#include "audio/Resampler.h"

#include <algorithm>
#include <cmath>

#include "audio/WAVSample.h"
#include "bindings/SignalLibrary.h"
#include "dsp/Kernels.h"

namespace meshlo {
namespace {

constexpr int WindowFrames = 4096;

}  // namespace

// One part each for left and right, and two for both channels interleaved, so there is room for
// mono or stereo.
TResampler::TResampler() : window_(4 * WindowFrames) { SetQuality(DefaultResampleQuality); }

void TResampler::SetSource(const TWAVSample& sample, bool loop, std::int64_t first, std::int64_t last,
                           std::int64_t loopFirst, std::int64_t loopLast) {
  // Shortens the range from `start` to `end` to the part between `from` and `to`, but to no less than one frame.
  const auto cut = [](std::int64_t from, std::int64_t to, std::int64_t& start, std::int64_t& end) {
    // `to` is inclusive, `end` exclusive. Within 0 to 100, a request for 90 to 200 ends at 100,
    // and one for 20 to 10 leaves only frame 20.
    start = std::clamp(from, start, end - 1);
    end = std::clamp(to, start, end - 1) + 1;
  };
  sample_ = &sample;
  looping_ = loop;
  rangeStart_ = 0;
  rangeEnd_ = sample.Length();
  if (!sample.IsEmpty()) cut(first, last < 0 ? sample.Length() - 1 : last, rangeStart_, rangeEnd_);
  loopStart_ = rangeStart_;
  loopEnd_ = rangeEnd_;
  if (loopFirst < 0) loopFirst = sample.Loop.Start;
  if (loopLast < 0) loopLast = sample.Loop.End;
  if (loop && loopFirst >= 0 && !sample.IsEmpty()) cut(loopFirst, loopLast, loopStart_, loopEnd_);
  position_ = static_cast<double>(rangeStart_);
  SetSpeed(1);
}

void TResampler::Move(double sourceFrames) {
  constexpr double furthest = 0x1p52;  // beyond this, a double cannot hold every frame
  position_ = std::clamp(position_ + sourceFrames, -furthest, furthest);
  if (!looping_) return;
  // Once no kernel reaches back to the frames before the loop, all repetitions of the loop are the same.
  const auto settled = static_cast<double>(loopStart_ + TSincKernel::MaxTaps);
  const auto length = static_cast<double>(loopEnd_ - loopStart_);
  // With `settled` at 200 and a loop of 50 frames, position 270 becomes 220. The fraction
  // survives, so the phase does not jump.
  if (position_ >= settled + length) position_ = settled + std::fmod(position_ - settled, length);
}

int TResampler::Process(float* dest, int count, bool expandMono) {
  if (rangeStart_ >= rangeEnd_) return 0;
  if (!looping_) {
    // Rounded up, because a frame is due wherever its position is still inside: 10 source frames
    // at speed 4 give 3, at 0, 4 and 8.
    const double left = std::ceil((static_cast<double>(rangeEnd_) - position_) / interpolator_.Speed());
    count = static_cast<int>(std::min<double>(count, std::max(0.0, left)));
  }
  sample_->SetPlayPosition(SampleFrame(static_cast<std::int64_t>(position_)));
  const int channels = sample_->Channels();
  for (int done = 0; done < count;) done += RenderSome(dest + std::ptrdiff_t{done} * channels, count - done);
  if (expandMono && channels == 1) MonoToStereoInPlace(dest, count);
  return std::max(count, 0);
}

int TResampler::RenderSome(float* dest, int count) {
  const double speed = interpolator_.Speed(), whole = std::floor(position_);
  const auto frame = static_cast<std::int64_t>(whole);
  if (speed == 1 && position_ == whole) {
    ReadFrames(frame, count, dest);
    Move(count);
    return count;
  }
  const int reach = interpolator_.Reach(), channels = sample_->Channels();
  // Keeps `size` within the window, and is at least 1, so that Process advances at any speed. With
  // a reach of 16 and speed 2, 2032 frames need at most 4094 source frames.
  count = static_cast<int>(std::min<double>(count, (WindowFrames - 2 * reach - 1) / speed + 1));
  const double position = position_ - whole + reach - 1;
  const int size = static_cast<int>(position + (count - 1) * speed) + reach + 1;

  float* const left = window_.data();
  float* const right = left + WindowFrames;
  float* split[] = {left, right};
  if (channels == 1) {
    ReadFrames(frame - (reach - 1), size, left);
  } else {
    float* const both = right + WindowFrames;
    ReadFrames(frame - (reach - 1), size, both);
    ippsDeinterleave_32f(both, channels, size, split);
  }
  interpolator_.Render(split, channels, position, dest, count);
  Move(count * speed);
  return count;
}

/// Returns the frame of the sample for a position that counts endless repetitions of the loop. Positions outside the
/// range get the first or the last frame.
std::int64_t TResampler::SampleFrame(std::int64_t frame) const {
  // In a loop from 100 to 150, frame 230 becomes 130.
  if (looping_ && frame >= loopEnd_) frame = loopStart_ + (frame - loopStart_) % (loopEnd_ - loopStart_);
  return std::clamp(frame, rangeStart_, rangeEnd_ - 1);
}

void TResampler::ReadFrames(std::int64_t first, int count, float* dest) const {
  const int channels = sample_->Channels();
  while (count > 0) {
    // A held frame is read in runs of one, since the next step needs the same frame again. Other
    // runs end where the loop or the range does.
    const bool held = first < rangeStart_ || (!looping_ && first >= rangeEnd_);
    const std::int64_t frame = SampleFrame(first);
    const std::int64_t end = held ? frame + 1 : looping_ ? loopEnd_ : rangeEnd_;
    const int run = static_cast<int>(std::min<std::int64_t>(count, end - frame));
    sample_->ReadFloats(frame, run, channels, dest);
    dest += std::ptrdiff_t{run} * channels;
    first += run;
    count -= run;
  }
}

}  // namespace meshlo
