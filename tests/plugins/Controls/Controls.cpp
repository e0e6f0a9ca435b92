#include <array>

#include "plugins/support/SamplePlug.h"

// An effect whose parameters are controls: each sends its value through an output controller of its own.

namespace {

using namespace meshlo;

constexpr std::array<sample::Param, 2> Defaults{{{"X", 0, 0, 0, true}, {"Y", 0, 0, 0, true}}};

class Controls final : public sample::Plug {
 public:
  Controls(TVanticPlugHost* host, std::int64_t tag) : Plug(host, tag, "Controls", 0, params_) {
    info_.OutputControllerCount = static_cast<std::int32_t>(params_.size());
  }

  std::int64_t GetItemName(std::int32_t section, std::int32_t index, std::int32_t value, char* buffer) override {
    return Plug::GetItemName(section == ItemName::OutputController ? ItemName::Param : section, index, value, buffer);
  }
  /// A state may bring other controllers: it announces them.
  void SaveOrLoadState(IHostStream* stream, std::int32_t save) override {
    Plug::SaveOrLoadState(stream, save);
    if (!save) host_->HandleMessage(HostTag, HostRequest::OutputControllers, 0, info_.OutputControllerCount);
  }
  void RenderEffect(const float* source, float* destination, std::int32_t frames) override {
    std::copy_n(source, frames * 2, destination);
    for (std::size_t i = 0; i < params_.size(); ++i) {
      const double value = Float(i) * double(ParamAccess::FullScaleValue);
      host_->SendParamValueOut(HostTag, static_cast<std::int32_t>(i), static_cast<std::int32_t>(value));
    }
  }

 private:
  std::array<sample::Param, 2> params_ = Defaults;
};

}  // namespace

SAMPLE_PLUGIN(Controls)
