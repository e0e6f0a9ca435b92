#include "audio/MediaReader.h"

#include <atomic>
#include <chrono>
#include <thread>

#include "audio/SampleReading.h"
#include "bindings/VideoLibrary.h"
#include "dsp/Kernels.h"
#include "platform/Files.h"
#include "runtime/DiskName.h"

namespace meshlo {
namespace {

/// Collects the frames on the decoder's thread, in blocks that never move.
class TSink {
 public:
  explicit TSink(std::int64_t maxFrames) : maxFrames_(maxFrames) {}

  void Add(const float* frames, std::int32_t count) {
    if (full_ || count <= 0) return;
    try {
      if (frames_ + count > maxFrames_) throw std::bad_alloc();
      for (std::span<const float> values(frames, std::size_t{2} * static_cast<std::size_t>(count)); !values.empty();) {
        if (blocks_.empty() || blocks_.back().size() == BlockSize) blocks_.emplace_back().reserve(BlockSize);
        std::vector<float>& block = blocks_.back();
        const auto part = values.first(std::min(values.size(), BlockSize - block.size()));
        block.insert(block.end(), part.begin(), part.end());
        values = values.subspan(part.size());
      }
      frames_ += count;
    } catch (const std::bad_alloc&) {
      full_ = true;
    }
  }

  bool IsFull() const { return full_; }
  std::int64_t Frames() const { return frames_; }

  /// Must not be called before the decoder has finished.
  void MoveTo(TWAVSample& sample) {
    auto* dest = reinterpret_cast<float*>(sample.NewFrames(frames_).data());
    for (std::vector<float>& block : blocks_) {
      std::ranges::copy(block, dest);
      ZeroNonFinite(dest, static_cast<int>(block.size()));
      dest += block.size();
      block = {};
    }
  }

 private:
  static constexpr std::size_t BlockSize = 1 << 18;  // values

  const std::int64_t maxFrames_;
  std::vector<std::vector<float>> blocks_;
  std::atomic<std::int64_t> frames_ = 0;
  std::atomic<bool> full_ = false;
};

/// Waits until the decoder reports its end, because the duration may only be an estimate. Returns false if the sink is
/// full, or if a damaged file keeps the decoder busy without any result. Some versions of the library keep running at
/// the end of a file; this counts as success.
bool WaitForEnd(CVVideoDecoder* decoder, const TSink& sink, double duration) {
  using std::chrono::steady_clock;
  constexpr std::chrono::milliseconds step(5), patience(10000);
  std::int64_t frames = 0;
  for (auto since = steady_clock::now(); CVVideo_isDecoderRunning(decoder) == 1 && !sink.IsFull();) {
    std::this_thread::sleep_for(step);
    if (const std::int64_t now = sink.Frames(); std::exchange(frames, now) != now) since = steady_clock::now();
    if (steady_clock::now() - since > patience) return CVVideo_getPlaybackPosition(decoder) >= duration;
  }
  return !sink.IsFull();
}

bool Decode(const std::string& path, TSink& sink, std::int32_t& rate) {
  CVVideoDecoder* const decoder = CVVideo_createDecoder();
  if (!decoder) return false;
  CVVideoInfo info{};
  CVVideoRequest request;
  request.FileName = path.c_str();
  request.UserData = &sink;
  request.Audio = [](void* userData, const float* frames, std::int32_t count) {
    static_cast<TSink*>(userData)->Add(frames, count);
  };
  bool decoded = CVVideo_openFile(decoder, &info, request) == 0 && info.SampleRate > 0;
  if (decoded) {
    CVVideo_startDecoder(decoder);
    decoded = WaitForEnd(decoder, sink, info.Duration);
  }
  // The decoder's thread may run until the file is closed.
  CVVideo_closeFile(decoder);
  CVVideo_destroyDecoder(decoder);
  rate = info.SampleRate;
  return decoded;
}

}  // namespace

TLoadResult DecodeWithVideoLibrary(TWAVSample& sample, StringView fileName) {
  return ReadSample(sample, [&] {
    if (!LoadCVVideoLibrary()) return lrNoDecoder;
    TSink sink(MaxUnpackedFrames(FileSizeByName(fileName)));
    const std::string path = DiskName(fileName);
    std::int32_t rate = 0;
    bool decoded = false;
    const bool worked = TryGuardedCall([&] { decoded = Decode(path, sink, rate); });
    if (sink.IsFull()) return lrOutOfMemory;
    if (!worked || !decoded) return lrUnknown;
    if (sink.Frames() == 0) return lrNoFrames;
    sample.SetFormat(2, sfFloat);
    sample.SetSampleRate(rate);
    sink.MoveTo(sample);
    sample.FileName = fileName;
    return lrLoaded;
  });
}

}  // namespace meshlo
