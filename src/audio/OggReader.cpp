#include "audio/OggReader.h"

#include "audio/WAVSample.h"
#include "bindings/OggLibrary.h"
#include "dsp/Kernels.h"
#include "platform/Files.h"

namespace meshlo {

static_assert(int{lrUnsupported} == OggWrongChannels && int{lrDamaged} == OggFailed &&
              int{lrNoDecoder} == OggNoLibrary);

TLoadResult LoadOggSample(TWAVSample& sample, StringView fileName) {
  sample.Clear();
  // The library limits the duration, but memory limits the number of frames. At a low rate, the same number of frames
  // lasts longer, so read one second to find out the rate. Small files never last so long.
  constexpr std::int64_t smallSize = 1 << 18;
  const std::int64_t size = FileSizeByName(fileName);
  std::int32_t rate = 44100;
  if (size > smallSize) {
    LoadOggFile(fileName, 1, [&](const OggSound& sound) {
      if (sound.Channels <= 2) rate = std::clamp(sound.SampleRate, 1, rate);
      return OggLoaded;
    });
  }
  const auto maxSeconds = static_cast<float>(MaxUnpackedFrames(size) / rate);
  const std::int32_t result = LoadOggFile(fileName, maxSeconds, [&](const OggSound& sound) -> std::int32_t {
    if (static_cast<double>(sound.Frames) >= double{maxSeconds} * sound.SampleRate - 1) return lrOutOfMemory;
    if (sound.Channels < 1 || sound.Channels > 2 || sound.SampleRate < 1) return OggWrongChannels;
    sample.SetFormat(sound.Channels, sfFloat);
    sample.SetLength(sound.Frames);
    sample.SetSampleRate(sound.SampleRate);
    for (int channel = 0; channel < sound.Channels; ++channel)
      sample.WriteChannel(channel, 0, sound.Frames, sound.Samples[channel]);
    const std::span<float> values = sample.EditFloats();
    ZeroNonFinite(values.data(), std::ssize(values));
    sample.Name = sound.Title;
    sample.Comment = sound.Comment;
    sample.FileName = fileName;
    return OggLoaded;
  });
  return static_cast<TLoadResult>(result);
}

}  // namespace meshlo
