/*
 * Delays interleaved stereo in a ring buffer, then scales it. ParamChanged sizes the ring from the
 * latency under the processing lock and tells the host afterwards, while a reset clears the ring
 * but keeps its size and position. With a latency of 0 the ring is empty and rendering only
 * applies the gain.
 */
#include <array>
#include <vector>

#include "support/TestPlug.h"

// An effect with a gain, and with a delay that it reports as its latency.

namespace {

using namespace meshlo;

constexpr std::array<TestPlug::Param, 2> Defaults{{
    {"Gain", 0, 0, TestPlug::FloatBits(0.5f), true},  // 0 is silence, and 1 doubles the level
    {"Latency", 0, 4096, 0},                          // frames
}};

class Gain final : public TestPlug {
 public:
  Gain(TVanticPlugHost* host, std::int64_t tag) : TestPlug(host, tag, "Gain", 0, params_) {}

  std::int64_t HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) override {
    if (id == PlugMessage::Reset) {
      host_->LockProcessing();
      std::ranges::fill(delayed_, 0.0f);
      host_->UnlockProcessing();
    }
    if (id == PlugMessage::Message48) {  // changes the range of the latency, and sets it to the middle
      params_[1].Maximum = static_cast<std::int32_t>(index);
      host_->HandleMessage(HostTag, HostRequest::ParamCountChanged, 0, 0);
      host_->NotifyParamChanged(HostTag, 1, params_[1].Maximum / 2);
    }
    return TestPlug::HandleMessage(id, index, value);
  }

  void RenderEffect(const float* source, float* destination, std::int32_t frames) override {
    const float gain = Float(0) * 2;
    for (std::int32_t i = 0; i < frames * 2; ++i) {
      float value = source[i];
      if (!delayed_.empty()) {
        // The swap takes out the oldest sample and leaves the new one in its slot, so a sample
        // comes back after one full turn of the ring.
        std::swap(value, delayed_[position_]);
        position_ = (position_ + 1) % delayed_.size();
      }
      destination[i] = value * gain;
    }
  }

 private:
  void ParamChanged(std::int32_t index) override {
    if (index != 1) return;
    host_->LockProcessing();
    // Two samples per frame: a latency of 100 makes a ring of 200 floats.
    const std::size_t size = static_cast<std::size_t>(Int(1)) * 2;
    const bool changed = size != delayed_.size();
    if (changed) {
      delayed_.assign(size, 0);
      position_ = 0;
    }
    host_->UnlockProcessing();
    // Sent after the lock is released, and not at all if the size stayed the same.
    if (changed) host_->HandleMessage(HostTag, HostRequest::LatencyChanged, 0, Int(1));
  }

  std::array<TestPlug::Param, 2> params_ = Defaults;
  std::vector<float> delayed_;  // stereo frames
  std::size_t position_ = 0;
};

}  // namespace

TEST_PLUGIN(Gain)
