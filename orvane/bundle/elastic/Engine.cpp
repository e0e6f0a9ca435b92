#include <rubberband/RubberBandStretcher.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "bindings/abi/ElasticEngine.h"
#include "bundle/Export.h"
#include "bundle/elastic/VoiceStretcher.h"
#include "dsp/Interpolation.h"

using namespace meshlo;
using RubberBand::RubberBandStretcher;

namespace {

/// Stretches all kinds of sound.
class SpectralStretcher final : public Stretcher {
 public:
  /// The length of the stretcher's windows depends on the rate.
  SpectralStretcher(std::size_t channels, float rate)
      : channels_(channels),
        rate_(static_cast<std::size_t>(rate)),
        window_(rate > 24000 ? 4096 : 2048),
        stretcher_(std::in_place, rate_, channels_, Options) {}

  void SetRatio(double ratio) override {
    // With long windows and a ratio below this one, the library reads beyond its memory.
    constexpr double shortest = 0.125;
    constexpr std::size_t shortWindows = 16000;
    const std::size_t rate = ratio < shortest ? std::min(rate_, shortWindows) : rate_;
    if (std::exchange(preparedRate_, rate) != rate) stretcher_.emplace(rate, channels_, Options);
    stretcher_->setTimeRatio(ratio);
  }
  void Reset() override { stretcher_->reset(); }
  int Window() const override { return window_; }

  void Process(const float* const* source, std::int32_t frames, Sound& dest) override {
    stretcher_->process(source, static_cast<std::size_t>(frames), false);
    const int count = stretcher_->available();
    if (count <= 0) return;
    std::vector<float*> output;
    for (auto& channel : dest) {
      channel.resize(channel.size() + static_cast<std::size_t>(count));
      output.push_back(channel.data() + channel.size() - count);
    }
    stretcher_->retrieve(output.data(), static_cast<std::size_t>(count));
  }

 private:
  /// The offline mode does not delay the sound or round its length. The library offers to study the whole file first,
  /// but the finer engine works well without that.
  static constexpr int Options = RubberBandStretcher::OptionProcessOffline | RubberBandStretcher::OptionEngineFiner |
                                 RubberBandStretcher::OptionThreadingNever;

  const std::size_t channels_, rate_;
  const int window_;
  std::size_t preparedRate_ = rate_;
  std::optional<RubberBandStretcher> stretcher_;
};

std::unique_ptr<Stretcher> MakeStretcher(std::size_t channels, std::int32_t mode, float rate) {
  const auto voice = [=](double ms) {
    return std::make_unique<VoiceStretcher>(channels, static_cast<int>(std::lrint(ms * rate / 1000)));
  };
  if (mode == emMono || mode == emMonoV3) return voice(25);
  if (mode == emSpeech) return voice(15);
  // The windows for high rates are slow, and the library's output can be damaged when a sound becomes much shorter.
  while (rate > 48000) rate /= 2;
  // A lower rate gives shorter windows, which blur attacks less but are less accurate in the bass.
  if (mode == emTransient) rate = std::max(rate / 2, 8000.0f);
  return std::make_unique<SpectralStretcher>(channels, rate);
}

/// Changes the speed of a sound that arrives in pieces. Rubber Band could do this, too, but needs a second to prepare.
class Resampler {
 public:
  Resampler(std::size_t channels, double speed) : sound_(channels) {
    interpolator_.SetQuality(32);
    interpolator_.SetSpeed(speed);
    // The interpolation also reads values before the first one: they are silence.
    for (auto& channel : sound_) channel.resize(static_cast<std::size_t>(Reach()));
    position_ = Reach();
  }
  int Reach() const { return interpolator_.Reach(); }

  /// Appends to `dest` everything that can be computed from the frames received so far.
  void Process(const Sound& source, Sound& dest) {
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
  Sound sound_;
  double position_;  // index in sound_ of the next output frame
};

class Engine final : public IElasticEngine {
 public:
  Engine(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate)
      : stretcher_(MakeStretcher(static_cast<std::size_t>(channels), mode, rate)),
        blockSize_(blockSize),
        stretched_(static_cast<std::size_t>(channels)),
        ready_(stretched_.size()),
        silence_(PieceSize) {}

  void SetRatio(float length, float pitch) override {
    length_ = length;
    stretcher_->SetRatio(double{length} * pitch);
    if (pitch == 1) {
      resampler_.reset();
    } else {
      resampler_.emplace(ready_.size(), pitch);
    }
    maxLatency_ = stretcher_->Window() * (length + 1.0 / pitch) + (resampler_ ? resampler_->Reach() / pitch + 1 : 0);
  }

  std::int32_t FramesNeeded() override {
    const double missing = delivered_ + blockSize_ + maxLatency_ - taken_ * length_;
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
    // Silence pushes out the frames that are held back. The number of tries is limited in case the stretcher fails.
    const std::vector<const float*> input(ready_.size(), silence_.data());
    for (int tries = 0; ready_[0].size() < static_cast<std::size_t>(frames) && tries < 1000; ++tries) {
      Feed(input.data(), PieceSize);
    }
    Deliver(channels, frames);
    return frames;
  }

  void Reset() override {
    stretcher_->Reset();
    for (auto& channel : ready_) channel.clear();
    taken_ = delivered_ = 0;
  }

  void Destroy() override { delete this; }

 private:
  static constexpr std::int32_t PieceSize = 512;

  void Feed(const float* const* input, std::int32_t frames) {
    if (!resampler_) return stretcher_->Process(input, frames, ready_);
    for (auto& channel : stretched_) channel.clear();
    stretcher_->Process(input, frames, stretched_);
    resampler_->Process(stretched_, ready_);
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

  const std::unique_ptr<Stretcher> stretcher_;
  const std::int32_t blockSize_;
  double length_ = 1;
  double maxLatency_ = 0;               // output frames that may still be inside the stretcher
  double taken_ = 0, delivered_ = 0;    // frames since the start
  std::optional<Resampler> resampler_;  // empty if the pitch does not change
  Sound stretched_, ready_;
  const std::vector<float> silence_;
};

IElasticEngine* Create(std::int32_t blockSize, std::int32_t channels, std::int32_t mode, float rate) {
  const bool possible = blockSize > 0 && channels > 0 && rate >= 1000 && rate <= 1e6f;
  return possible ? new Engine(blockSize, channels, mode, rate) : nullptr;
}

}  // namespace

MESHLO_EXPORT IElasticEngine* ElPro_CreateInstance(std::int32_t blockSize, std::int32_t channels, std::int32_t mode,
                                                   float rate) {
  return Create(blockSize, channels, mode, rate);
}

MESHLO_EXPORT IElasticEngine* ElProV3_CreateInstance(std::int32_t blockSize, std::int32_t channels, std::int32_t mode,
                                                     float rate, float) {
  return Create(blockSize, channels, mode, rate);
}

// The other engines are never used, but a program may refuse to load the library without their entries.
MESHLO_EXPORT void* ElProDirect_CreateInstance() { return nullptr; }
MESHLO_EXPORT void* ElProV3Direct_CreateInstance() { return nullptr; }
MESHLO_EXPORT void* ElResampleSource_CreateInstance() { return nullptr; }
