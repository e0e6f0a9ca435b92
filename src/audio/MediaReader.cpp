/*
 * Unpacks the sound of a media file through the host's video library. The library's thread hands
 * stereo frames to a TSink, which appends them to the sample, while the calling thread waits and
 * watches the sink's two atomics. The sample itself may be touched by the caller only before the
 * decoder starts and after the file is closed.
 */
#include "audio/MediaReader.h"

#include <atomic>
#include <chrono>
#include <thread>

#include "audio/WAVSample.h"
#include "bindings/VideoLibrary.h"
#include "dsp/Kernels.h"
#include "platform/Files.h"
#include "runtime/DiskName.h"
#include "runtime/Scope.h"

namespace meshlo {
namespace {

/// Takes the frames on the decoder's thread.
struct TSink {
  TWAVSample& Sample;
  const std::int64_t MostFrames;
  std::atomic<std::int64_t> Frames = 0;
  std::atomic<bool> Full = false;

  void Add(const float* frames, std::int32_t count) {
    if (Full || count <= 0) return;
    const std::int64_t before = Sample.Length();
    try {
      // Going over the limit takes the same way out as a failed allocation. The exception is
      // caught here because it must not pass through the library that called. Once Full is set,
      // further frames are dropped and the wait ends.
      if (before + count > MostFrames) throw std::bad_alloc();
      Sample.ResizeAt(before, count);
    } catch (const std::bad_alloc&) {
      Full = true;
      return;
    }
    float* const dest = Sample.EditFloats(before, before + count - 1).data();
    std::copy_n(frames, std::ptrdiff_t{2} * count, dest);
    ZeroNonFinite(dest, 2 * count);
    Frames = before + count;
  }
};

/// Some versions of the library run on at the end, and a damaged file may keep any of them busy for ever.
void WaitForEnd(CVVideoDecoder* decoder, const TSink& sink, double duration) {
  using std::chrono::steady_clock;
  constexpr std::chrono::milliseconds step(5), patience(50), longPatience(10000);
  std::int64_t frames = 0;
  for (auto since = steady_clock::now(); CVVideo_isDecoderRunning(decoder) == 1 && !sink.Full;) {
    std::this_thread::sleep_for(step);
    // Each new frame restarts the clock. Without any, the wait lasts 50 ms once the position has
    // reached the duration, and ten seconds before that.
    if (std::exchange(frames, sink.Frames.load()) != frames) since = steady_clock::now();
    const bool atEnd = CVVideo_getPlaybackPosition(decoder) >= duration;
    if (steady_clock::now() - since > (atEnd ? patience : longPatience)) break;
  }
}

bool Decode(const std::string& path, TSink& sink) {
  CVVideoDecoder* const decoder = CVVideo_createDecoder();
  if (!decoder) return false;
  CVVideoInfo info{};
  CVVideoRequest request;
  request.FileName = path.c_str();
  request.UserData = &sink;
  request.Audio = [](void* userData, const float* frames, std::int32_t count) {
    static_cast<TSink*>(userData)->Add(frames, count);
  };
  const bool opened = CVVideo_openFile(decoder, &info, request) == 0 && info.SampleRate > 0;
  if (opened) {
    CVVideo_startDecoder(decoder);
    WaitForEnd(decoder, sink, info.Duration);
  }
  // Only then is its thread done.
  CVVideo_closeFile(decoder);
  CVVideo_destroyDecoder(decoder);
  if (opened) sink.Sample.SetSampleRate(info.SampleRate);
  return opened;
}

}  // namespace

TLoadResult DecodeWithVideoLibrary(TWAVSample& sample, StringView fileName) {
  sample.Clear();
  if (!LoadCVVideoLibrary()) return lrNoDecoder;
  sample.SetFormat(2, sfFloat);
  // A file of 1000 bytes may give at most 4194304 + 512000 = 4706304 frames.
  TSink sink{.Sample = sample, .MostFrames = MostUnpackedFrames(FileSizeByName(fileName))};
  const std::string path = DiskName(fileName);
  bool opened = false;
  const bool worked = TryGuardedCall([&] { opened = Decode(path, sink); });
  if (worked && opened && !sink.Full) {
    sample.FileName = fileName;
    return lrLoaded;
  }
  // Frames that arrived before a failure are dropped too, so a failed load leaves no partial
  // sound.
  sample.Clear();
  return sink.Full ? lrOutOfMemory : lrUnknown;
}

}  // namespace meshlo
