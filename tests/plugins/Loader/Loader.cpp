#include <array>
#include <chrono>
#include <fstream>
#include <thread>

#include "support/TestPlug.h"

// A sampler that loads a file in the background after its first block, and again after each reset. From then on, its
// output is the number of notes that it has received, plus its parameter. Like some plug-ins that restore their state
// in the background, it resets the parameter a moment after it was created.

namespace {

using namespace meshlo;

class Loader final : public TestPlug {
 public:
  Loader(TVanticPlugHost* host, std::int64_t tag) : TestPlug(host, tag, "Loader", PlugFlag::Generator, params_) {}

  std::int64_t HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) override {
    if (id == PlugMessage::Reset) {
      isLoaded_ = false;
      loader_ = std::jthread([this] { Load(); });
    }
    return TestPlug::HandleMessage(id, index, value);
  }
  void RenderGenerator(float* destination, std::int32_t& frames) override {
    std::fill_n(destination, frames * 2, isLoaded_ ? notes_ + static_cast<float>(Int(0)) : 0.0f);
    if (!loader_.joinable()) loader_ = std::jthread([this] { Load(); });
  }
  std::int64_t StartVoice(TVoiceParams*, std::int64_t) override {
    ++notes_;
    return 0;
  }

 private:
  void Load() {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    std::array<char, 10000> file;
    isLoaded_ = !!std::ifstream("/proc/self/exe").read(file.data(), file.size());
  }

  std::array<Param, 1> params_{{{"Offset", 0, 8, 0}}};
  float notes_ = 0;
  std::atomic<bool> isLoaded_ = false;
  std::jthread loader_;
  std::jthread restorer_{[this] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    AccessParam(0, 0, ParamAccess::Set);
  }};
};

}  // namespace

TEST_PLUGIN(Loader)
