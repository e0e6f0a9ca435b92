/*
 * Decodes the sound of a video file and hands it to the program; no pictures are delivered here. A
 * program opens a file, which also reports duration and sample rate, and then starts a thread that
 * passes each block to the request's Audio callback. Position, Running and Stop are atomic because
 * they are shared with that thread. Closing, reopening and destroying all wait for it to end.
 */
#include <atomic>
#include <memory>
#include <thread>

#include "bindings/abi/VideoLibrary.h"
#include "bundle/Export.h"
#include "bundle/sound/SoundFile.h"

using namespace meshlo;

struct meshlo::CVVideoDecoder {
  ~CVVideoDecoder() { Close(); }

  bool Open(const CVVideoRequest& request) {
    Close();
    Sound.reset(OpenSound("../../libSound_x64.dylib", request.FileName, true));
    Request = request;
    Position = 0;
    return Sound != nullptr;
  }

  void Start() {
    // A finished thread stays joinable until Close, so a file plays only once per Open.
    if (!Sound || Thread.joinable()) return;
    // Set before the thread exists, so that a caller that asks right after Start does not see
    // false.
    Running = true;
    Thread = std::thread([this] {
      try {
        Decode();
      } catch (...) {  // the sound decoded so far is kept
      }
      Running = false;
    });
  }

  void Close() {
    // Stop is checked between blocks, so this waits for a running callback, which must not call
    // Close itself. Sound is freed only after the join, as Decode uses it.
    Stop = true;
    if (Thread.joinable()) Thread.join();
    Stop = false;
    Sound.reset();
  }

  void Decode() {
    std::int64_t done = 0;
    while (!Stop) {
      const auto values = Sound->Next();
      if (values.empty()) break;
      // A frame is a pair of values: 2048 values are 1024 frames.
      const auto frames = static_cast<std::int32_t>(values.size() / 2);
      Request.Audio(Request.UserData, values.data(), frames);
      // The position changes last, so that a caller that waits for the end by the position has received all frames.
      done += frames;
      Position = static_cast<double>(done) / Sound->Rate;
    }
  }

  std::unique_ptr<SoundFile> Sound;
  CVVideoRequest Request{};
  std::thread Thread;
  std::atomic<bool> Running = false, Stop = false;
  std::atomic<double> Position = 0;  // seconds
};

MESHLO_EXPORT CVVideoDecoder* CVVideo_createDecoder() { return new CVVideoDecoder; }

MESHLO_EXPORT void CVVideo_destroyDecoder(CVVideoDecoder* decoder) { delete decoder; }

MESHLO_EXPORT std::int32_t CVVideo_openFile(CVVideoDecoder* decoder, CVVideoInfo* info, CVVideoRequest request) {
  // On failure `info` is left unchanged.
  if (!decoder->Open(request)) return 1;
  *info = {};
  info->Duration = static_cast<float>(decoder->Sound->Seconds);
  info->SampleRate = decoder->Sound->Rate;
  return 0;
}

MESHLO_EXPORT void CVVideo_closeFile(CVVideoDecoder* decoder) { decoder->Close(); }

MESHLO_EXPORT void CVVideo_startDecoder(CVVideoDecoder* decoder) { decoder->Start(); }

MESHLO_EXPORT double CVVideo_getPlaybackPosition(CVVideoDecoder* decoder) { return decoder->Position; }

MESHLO_EXPORT std::int32_t CVVideo_isDecoderRunning(CVVideoDecoder* decoder) { return decoder->Running; }

// The other entries are never called, but a program may refuse to load the library without them.
MESHLO_EXPORT std::int64_t CVVideo_Unsupported() { return 0; }
#define MESHLO_ENTRY(name) MESHLO_EXPORT std::int64_t name() __attribute__((alias("CVVideo_Unsupported")));
MESHLO_VIDEO_UNUSED_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
