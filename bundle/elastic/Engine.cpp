#include <rubberband/RubberBandStretcher.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "bundle/Export.h"
#include "dsp/Interpolation.h"
#include "platform/abi/ElasticEngine.h"

using namespace meshlo;
using RubberBand::RubberBandStretcher;

namespace {

/// Rubber Band in the mode for whole files, which keeps the sound in its place and has no rounding of its length. It
/// would like to see a file twice, but the finer engine does well without.
constexpr int Options = RubberBandStretcher::OptionProcessOffline | RubberBandStretcher::OptionEngineFiner |
                        RubberBandStretcher::OptionThreadingNever;

/// The rate chooses the length of the stretcher's windows. Those for high rates take much time, and the library's
/// output can then be broken where a sound is shortened much.
float RateOfWindows(float rate) {
  while (rate > 48000) rate /= 2;
  return rate;
}

/// Plays a sound faster or slower that comes in pieces. Rubber Band could do it too, but takes a second to prepare.
class Resampler {
 public:
  Resampler(std::size_t channels, double speed) : sound_(channels) {
    interpolator_.SetQuality(32);
    interpolator_.SetSpeed(speed);
    // Before the start it is silent.
    for (auto& channel : sound_) channel.resize(static_cast<std::size_t>(Reach()));
    position_ = Reach();
  }
  int Reach() const { return interpolator_.Reach(); }

  /// Adds to `dest` what the frames so far suffice for.
  void Process(const std::vector<std::vector<float>>& source, std::vector<std::vector<float>>& dest) {
    for (std::size_t c = 0; c < sound_.size(); ++c) {
      sound_[c].insert(sound_[c].end(), source[c].begin(), source[c].end());
    }
    const double last = static_cast<double>(sound_[0].size()) - 1 - Reach() - position_;
    if (last < 0) return;
    const int count = static_cast<int>(last / interpolator_.Speed()) + 1;
    std::vector<float> values(static_cast<std::size_t>(count));
    for (std::size_t c = 0; c < sound_.size(); ++c) {
      const float* const frames = sound_[c].data();
      interpolator_.Render(&frames, 1, position_, values.data(), count);
      dest[c].insert(dest[c].end(), values.begin(), values.end());
    }
    position_ += count * interpolator_.Speed();
    const int done = static_cast<int>(position_) - Reach();
    for (auto& channel : sound_) channel.erase(channel.begin(), channel.begin() + done);
    position_ -= done;
  }

 private:
  TInterpolator interpolator_;
  std::vector<std::vector<float>> sound_;  // by channel
  double position_;                        // of the next value
};

class Engine final : public IElasticEngine {
 public:
  Engine(std::int32_t blockSize, std::int32_t channels, float rate)
      : stretcher_(static_cast<std::size_t>(RateOfWindows(rate)), static_cast<std::size_t>(channels), Options),
        blockSize_(blockSize),
        window_(RateOfWindows(rate) > 24000 ? 4096 : 2048),
        stretched_(static_cast<std::size_t>(channels)),
        ready_(stretched_.size()),
        silence_(PieceSize) {}

  void SetRatio(float length, float pitch) override {
    length_ = length;
    stretcher_.setTimeRatio(double{length} * pitch);
    resampler_.reset();
    if (pitch != 1) resampler_.emplace(ready_.size(), pitch);
    heldBack_ = window_ * (length + 1.0 / pitch) + (resampler_ ? resampler_->Reach() / pitch + 1 : 0);
  }

  std::int32_t FramesNeeded() override {
    const double missing = delivered_ + blockSize_ + heldBack_ - taken_ * length_;
    return std::max(0, static_cast<std::int32_t>(std::ceil(missing / length_)));
  }

  void Process(float* const* channels, std::int32_t frames) override {
    std::vector<const float*> input(channels, channels + ready_.size());
    for (std::int32_t done = 0; done < frames;) {
      const std::int32_t piece = std::min(frames - done, PieceSize);
      Feed(input.data(), piece);
      for (const float*& channel : input) channel += piece;
      done += piece;
    }
    taken_ += frames;
    Deliver(channels, blockSize_);
  }

  std::int32_t Flush(float* const* channels) override {
    const double left = std::round(taken_ * length_) - delivered_;
    const auto frames = static_cast<std::int32_t>(std::clamp<double>(left, 0, blockSize_));
    // Silence pushes out what is held back. A broken stretcher must not keep the caller.
    const std::vector<const float*> input(ready_.size(), silence_.data());
    for (int tries = 0; ready_[0].size() < static_cast<std::size_t>(frames) && tries < 1000; ++tries) {
      Feed(input.data(), PieceSize);
    }
    Deliver(channels, frames);
    return frames;
  }

  void Reset() override {
    stretcher_.reset();
    for (auto& channel : ready_) channel.clear();
    taken_ = delivered_ = 0;
  }

  void Destroy() override { delete this; }

 private:
  static constexpr std::int32_t PieceSize = 512;

  void Feed(const float* const* input, std::int32_t frames) {
    stretcher_.process(input, static_cast<std::size_t>(frames), false);
    const int count = stretcher_.available();
    if (count <= 0) return;
    std::vector<float*> output;
    for (auto& channel : stretched_) {
      channel.resize(static_cast<std::size_t>(count));
      output.push_back(channel.data());
    }
    stretcher_.retrieve(output.data(), static_cast<std::size_t>(count));
    if (resampler_) return resampler_->Process(stretched_, ready_);
    for (std::size_t c = 0; c < ready_.size(); ++c) {
      ready_[c].insert(ready_[c].end(), stretched_[c].begin(), stretched_[c].end());
    }
  }

  void Deliver(float* const* channels, std::int32_t frames) {
    for (std::size_t c = 0; c < ready_.size(); ++c) {
      const auto count = std::min(static_cast<std::size_t>(frames), ready_[c].size());
      const auto end = std::copy_n(ready_[c].begin(), count, channels[c]);
      std::fill(end, channels[c] + frames, 0.0f);
      ready_[c].erase(ready_[c].begin(), ready_[c].begin() + static_cast<std::ptrdiff_t>(count));
    }
    delivered_ += frames;
  }

  RubberBandStretcher stretcher_;
  const std::int32_t blockSize_;
  const double window_;
  double length_ = 1;
  double heldBack_ = 0;                                // most frames that are on their way through the stretcher
  double taken_ = 0, delivered_ = 0;                   // frames since the start
  std::optional<Resampler> resampler_;                 // for another pitch
  std::vector<std::vector<float>> stretched_, ready_;  // by channel
  const std::vector<float> silence_;
};

IElasticEngine* Create(std::int32_t blockSize, std::int32_t channels, float rate) {
  const bool possible = blockSize > 0 && channels > 0 && rate >= 1000 && rate <= 1e6f;
  return possible ? new Engine(blockSize, channels, rate) : nullptr;
}

}  // namespace

MESHLO_EXPORT IElasticEngine* ElPro_CreateInstance(std::int32_t blockSize, std::int32_t channels, std::int32_t,
                                                   float rate) {
  return Create(blockSize, channels, rate);
}

MESHLO_EXPORT IElasticEngine* ElProV3_CreateInstance(std::int32_t blockSize, std::int32_t channels, std::int32_t,
                                                     float rate, float) {
  return Create(blockSize, channels, rate);
}

// Nothing uses the other engines, but a program may insist on their presence.
MESHLO_EXPORT void* ElProDirect_CreateInstance() { return nullptr; }
MESHLO_EXPORT void* ElProV3Direct_CreateInstance() { return nullptr; }
MESHLO_EXPORT void* ElResampleSource_CreateInstance() { return nullptr; }
