#include <array>
#include <chrono>
#include <fstream>
#include <thread>

#include "support/TestPlug.h"

// A sampler that loads a file in the background after its first block. From then on, its output is the number of notes
// that it has received.

namespace {

using namespace meshlo;

class Loader final : public TestPlug {
 public:
  Loader(TVanticPlugHost* host, std::int64_t tag) : TestPlug(host, tag, "Loader", PlugFlag::Generator, {}) {}

  void RenderGenerator(float* destination, std::int32_t& frames) override {
    std::fill_n(destination, frames * 2, isLoaded_ ? notes_ : 0.0f);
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

  float notes_ = 0;
  std::atomic<bool> isLoaded_ = false;
  std::jthread loader_;
};

}  // namespace

TEST_PLUGIN(Loader)
