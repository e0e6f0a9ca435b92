/*
 * Mixes up to 16 voices into a cleared stereo block. StartVoice takes a free slot and uses its
 * index as the handle for the later calls, including those about the echoed output voice. A
 * released voice fades out during rendering, and only then is it given back to the host. KillVoice
 * frees the slot at once.
 */
#include <array>
#include <cmath>
#include <numbers>
#include <utility>

#include "support/TestPlug.h"

// A generator that plays a sine, or one cycle of the module's sample, for each voice. While "Echo" is on, it repeats
// the notes through its voice output.

namespace {

using namespace meshlo;

constexpr std::array<TestPlug::Param, 3> Defaults{{
    {"Level", 0, 0, TestPlug::FloatBits(0.25f), true},
    {"Release", 0, 1000, 10},  // milliseconds
    {"Echo", 0, 1, 0},
}};

struct Voice {
  std::int64_t HostVoice = -1;  // -1 while free
  std::int64_t Echo = -1;       // the host's handle of the output voice
  // Read again in every block, so pitch and volume follow the host's changes; the host must keep
  // it valid while the voice sounds.
  const TVoiceParams* Params = nullptr;
  double Phase = 0;
  float Level = 1;
  bool Released = false;
};

class Tone final : public TestPlug {
 public:
  Tone(TVanticPlugHost* host, std::int64_t tag)
      : TestPlug(host, tag, "Tone", PlugFlag::Generator | PlugFlag::FloatVoiceLevels | PlugFlag::TakesSamples,
                 params_) {
    info_.OutputVoiceCount = 1;
    info_.DefaultPolyphony = static_cast<std::int32_t>(voices_.size());
  }

  std::int64_t HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) override {
    // A null value brings back the sine.
    if (id == PlugMessage::SampleData) sample_ = reinterpret_cast<const float*>(value);
    return TestPlug::HandleMessage(id, index, value);
  }

  void RenderGenerator(float* destination, std::int32_t& frames) override {
    std::fill_n(destination, frames * 2, 0.0f);
    // The level lost per frame after the release. At 44100 Hz and 10 ms this is 1000 / 441000, so
    // a full level fades in about 441 frames. A release of 0 counts as 1 ms, which avoids a
    // division by zero.
    const float fade = 1000.0f / static_cast<float>(sampleRate_ * std::max(Int(1), 1));
    for (Voice& voice : voices_) {
      if (voice.HostVoice == -1) continue;
      // A pitch of 900 gives 440 Hz, and 2100, an octave higher, gives 880 Hz.
      const double frequency = 440 * std::exp2((voice.Params->Final.Pitch - 900) / 1200.0);  // cents above middle C
      const double step = frequency * 2 * std::numbers::pi / sampleRate_;
      for (std::int32_t i = 0; i < frames && voice.Level > 0; ++i) {
        const float value = Wave(voice.Phase) * voice.Level * Float(0) * voice.Params->Final.Volume;
        destination[2 * i] += value;
        destination[2 * i + 1] += value;
        voice.Phase += step;
        if (voice.Released) voice.Level -= fade;
      }
      if (voice.Level <= 0) End(voice);
    }
  }

  std::int64_t StartVoice(TVoiceParams* params, std::int64_t hostVoice) override {
    for (std::size_t i = 0; i < voices_.size(); ++i) {
      if (voices_[i].HostVoice != -1) continue;
      voices_[i] = {hostVoice, -1, params};
      const auto handle = static_cast<std::int64_t>(i);
      // The slot is filled first, so an event that arrives during this call already finds the
      // host's voice.
      if (Int(2)) voices_[i].Echo = host_->CreateOutputVoice(params, 0, handle);
      return handle;
    }
    // All slots are taken, and the note is refused.
    return -1;
  }
  void ReleaseVoice(std::int64_t handle) override {
    Voice& voice = voices_[static_cast<std::size_t>(handle)];
    voice.Released = true;
    EndEcho(voice);
  }
  void KillVoice(std::int64_t handle) override {
    Voice& voice = voices_[static_cast<std::size_t>(handle)];
    EndEcho(voice);
    voice.HostVoice = -1;
  }

  std::int64_t OutputVoiceEvent(std::int64_t handle, std::int64_t event, std::int64_t value, std::int64_t) override {
    return host_->HostVoiceEvent(voices_[static_cast<std::size_t>(handle)].HostVoice, event, value, 0);
  }
  void KillOutputVoice(std::int64_t handle) override { voices_[static_cast<std::size_t>(handle)].Echo = -1; }

 private:
  float Wave(double phase) const {
    constexpr std::size_t frames = 16384;
    if (!sample_) return static_cast<float>(std::sin(phase));
    // Maps the phase to one of 16384 samples: a phase of pi reads index 8192. The remainder wraps
    // the phase, which keeps growing.
    return sample_[static_cast<std::size_t>(phase / (2 * std::numbers::pi) * frames) % frames];
  }
  void EndEcho(Voice& voice) {
    // The handle is cleared before the host is called, so an echo is released only once, even if a
    // release is followed by End or KillVoice.
    if (voice.Echo != -1) host_->ReleaseOutputVoice(std::exchange(voice.Echo, -1));
  }
  void End(Voice& voice) {
    EndEcho(voice);
    host_->DeleteVoice(std::exchange(voice.HostVoice, -1), 0);
  }

  std::array<TestPlug::Param, 3> params_ = Defaults;
  std::array<Voice, 16> voices_;
  const float* sample_ = nullptr;
};

}  // namespace

TEST_PLUGIN(Tone)
