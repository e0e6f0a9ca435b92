/*
 * Decodes a whole sound file into memory and hands it to the caller as one array of floats per
 * channel. VorbixLoadFile runs Load, which takes block after block from a SoundFile, separates the
 * channels and reports progress until the sound ends or a limit is reached. The samples and texts
 * live in a Contents object that info keeps as its Owner, so they stay valid until VorbixFreeInfo
 * deletes it.
 */
#include <algorithm>
#include <cstdint>
#include <memory>
#include <new>
#include <string>
#include <vector>

#include "bindings/abi/OggLibrary.h"
#include "bundle/Export.h"
#include "bundle/sound/SoundFile.h"

namespace {

using namespace meshlo;

enum Result : std::int32_t { Loaded = 0, NotReadable = 2, OutOfMemory = 9 };

/// The data that a VorbixInfo points to.
struct Contents {
  std::vector<std::vector<float>> Channels;
  std::vector<float*> Samples;
  std::string Title, Comment;
};

const char* TextOrNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

/// Reports the progress in milliseconds, about a hundred times per file.
class Report {
 public:
  Report(VorbixProgress* progress, double seconds)
      : progress_(progress), maximum_(static_cast<std::int32_t>(std::min(seconds * 1000, 2e9))) {}

  // Calls back only if more than a hundredth of the length has passed since the last call: for 250
  // seconds, maximum_ is 250000 and the step 2500. If the length is unknown, maximum_ and position
  // are 0 and nothing is reported.
  void At(double seconds) {
    const auto position = static_cast<std::int32_t>(std::min(seconds * 1000, static_cast<double>(maximum_)));
    if (!progress_ || position - last_ <= maximum_ / 100) return;
    last_ = position;
    progress_(position, maximum_);
  }

 private:
  VorbixProgress* const progress_;
  const std::int32_t maximum_;
  std::int32_t last_ = 0;
};

Result Load(const char* fileName, VorbixInfo& info, VorbixProgress* progress) {
  const std::unique_ptr<SoundFile> sound(OpenSound("libSound_x64.dylib", fileName, false));
  if (!sound) return NotReadable;
  const auto channels = static_cast<std::size_t>(sound->Channels);
  const double maxFrames = info.MaxSeconds > 0 ? static_cast<double>(info.MaxSeconds) * sound->Rate : 9e18;
  const auto max = static_cast<std::size_t>(maxFrames);
  // With more channels or a higher rate, a file may not take more memory than MaxSeconds of stereo at 44.1 kHz.
  constexpr double usualValues = 2 * 44100;
  // For a MaxSeconds of 10 this is 882000 values, so a longer file with six channels at 48 kHz
  // ends with OutOfMemory after about 3 seconds.
  const double maxValues = info.MaxSeconds > 0 ? static_cast<double>(info.MaxSeconds) * usualValues : 9e18;

  auto contents = std::make_unique<Contents>();
  contents->Channels.resize(channels);
  std::size_t frames = 0;
  Report report(progress, sound->Seconds);
  while (frames < max) {
    const auto values = sound->Next();
    if (values.empty()) break;
    const std::size_t count = std::min(values.size() / channels, max - frames);
    for (std::size_t c = 0; c < channels; ++c) {
      contents->Channels[c].resize(frames + count);
      float* samples = contents->Channels[c].data() + frames;
      for (std::size_t i = 0; i < count; ++i) samples[i] = values[i * channels + c];
    }
    frames += count;
    if (static_cast<double>(frames * channels) > maxValues) return OutOfMemory;
    report.At(static_cast<double>(frames) / sound->Rate);
  }
  if (frames == 0) return NotReadable;

  // Resizing can move the samples, so their addresses are taken after the last block. The steps
  // that allocate come before the first write to info, which therefore stays unchanged if loading
  // fails.
  for (auto& channel : contents->Channels) contents->Samples.push_back(channel.data());
  contents->Title = sound->Title;
  contents->Comment = sound->Comment;
  info.SampleRate = sound->Rate;
  info.Channels = sound->Channels;
  info.Samples = contents->Samples.data();
  info.Title = TextOrNull(contents->Title);
  info.Comment = TextOrNull(contents->Comment);
  info.Frames = static_cast<std::int64_t>(frames);
  info.Owner = contents.release();
  return Loaded;
}

}  // namespace

MESHLO_EXPORT std::int32_t VorbixLoadFile(const char* fileName, VorbixInfo* info, VorbixProgress* progress) {
  try {
    return Load(fileName, *info, progress);
  } catch (const std::bad_alloc&) {
    return OutOfMemory;
  }
}

MESHLO_EXPORT void VorbixFreeInfo(VorbixInfo* info) {
  delete static_cast<Contents*>(info->Owner);
  *info = {};
}

// These entries are never used, but a program may refuse to load the library without them.
MESHLO_EXPORT std::int32_t VorbixUnsupported() { return NotReadable; }
#define MESHLO_ENTRY(name) MESHLO_EXPORT std::int32_t name() __attribute__((alias("VorbixUnsupported")));
MESHLO_VORBIX_UNUSED_ENTRIES(MESHLO_ENTRY)
MESHLO_ENTRY(VorbixSaveInit)
#undef MESHLO_ENTRY
