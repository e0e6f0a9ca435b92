#include <array>

#include "support/TestPlug.h"

// An effect that sends the value of each parameter through an output controller. One more controller, "Sum", has a name
// only while X is not 0. If Y is 1, the effect shows a message while it restores its state.

namespace {

using namespace meshlo;

constexpr std::array<TestPlug::Param, 2> Defaults{{{"X", 0, 0, 0, true}, {"Y", 0, 0, 0, true}}};

class Controls final : public TestPlug {
 public:
  Controls(TVanticPlugHost* host, std::int64_t tag) : TestPlug(host, tag, "Controls", 0, params_) {
    info_.OutputControllerCount = Sum + 1;
  }

  std::int64_t GetItemName(std::int32_t section, std::int32_t index, std::int32_t value, char* buffer) override {
    if (section != ItemName::OutputController) return TestPlug::GetItemName(section, index, value, buffer);
    if (index != Sum) return TestPlug::GetItemName(ItemName::Param, index, value, buffer);
    std::strcpy(buffer, Float(0) > 0 ? "Sum" : "");
    return 0;
  }
  /// Announces the output controllers after loading, because a state may change them.
  void SaveOrLoadState(IHostStream* stream, std::int32_t save) override {
    TestPlug::SaveOrLoadState(stream, save);
    if (save) return;
    host_->HandleMessage(HostTag, HostRequest::OutputControllers, 0, info_.OutputControllerCount);
    if (Float(1) == 1) host_->HandleMessage(HostTag, HostRequest::MessageBox, AddressOf("Hello"), 0);
  }
  void RenderEffect(const float* source, float* destination, std::int32_t frames) override {
    std::copy_n(source, frames * 2, destination);
    for (std::size_t i = 0; i < params_.size(); ++i) {
      const double value = Float(i) * double(ParamAccess::FullScaleValue);
      host_->SendParamValueOut(HostTag, static_cast<std::int32_t>(i), static_cast<std::int32_t>(value));
    }
  }

 protected:
  void ParamChanged(std::int32_t index) override {
    if (index == 0) host_->HandleMessage(HostTag, HostRequest::PluginChanged, 0, PluginChange::OutputControllers);
  }

 private:
  static constexpr std::int32_t Sum = 2;

  std::array<TestPlug::Param, 2> params_ = Defaults;
};

}  // namespace

TEST_PLUGIN(Controls)
