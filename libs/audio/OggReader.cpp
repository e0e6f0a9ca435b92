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
  const auto maxFrames = static_cast<double>(MaxUnpackedFrames(FileSizeByName(fileName)));
  constexpr std::int32_t usualRate = 44100;
  std::int32_t rate = usualRate;
  const auto load = [&] {
    const auto maxSeconds = static_cast<float>(maxFrames / rate);
    return LoadOggFile(fileName, maxSeconds, [&](const OggSound& sound) -> std::int32_t {
      if (sound.Channels < 1 || sound.Channels > 2 || sound.SampleRate < 1) return OggWrongChannels;
      rate = sound.SampleRate;
      if (static_cast<double>(sound.Frames) >= double{maxSeconds} * rate - 1) return lrOutOfMemory;
      sample.SetFormat(sound.Channels, sfFloat);
      sample.SetLength(sound.Frames);
      sample.SetSampleRate(rate);
      for (int channel = 0; channel < sound.Channels; ++channel)
        sample.WriteChannel(channel, 0, sound.Frames, sound.Samples[channel]);
      const std::span<float> values = sample.EditFloats();
      ZeroNonFinite(values.data(), std::ssize(values));
      sample.Name = sound.Title;
      sample.Comment = sound.Comment;
      sample.FileName = fileName;
      return OggLoaded;
    });
  };
  std::int32_t result = load();
  // The library limits the duration, but memory limits the number of frames. At a low rate, the same number of frames
  // lasts longer, so load a file that exceeds the limit again with the limit for its own rate.
  if (result == lrOutOfMemory && rate < usualRate) result = load();
  return static_cast<TLoadResult>(result);
}

}  // namespace meshlo
