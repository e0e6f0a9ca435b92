/*
 * Loads a sliced loop through the REX library and lays its slices end to end in the sample.
 * LoadREXFile opens the file as a library object, and Reader goes over it twice: first to list the
 * slices and add up their lengths, then to render each into its place. The regions made in the
 * first pass tell the second where to write.
 */
#include "audio/REXReader.h"

#include "audio/SampleReading.h"
#include "bindings/REXLibrary.h"
#include "dsp/Kernels.h"
#include "platform/WideText.h"
#include "runtime/Scope.h"
#include "settings/Translation.h"

namespace meshlo {
namespace {

/// Calls the library. Returns false if the call crashes or does not report success.
template <class Call>
bool Succeeds(Call call) {
  std::int32_t result = 0;
  return TryGuardedCall([&] { result = call(); }) && result == REXSuccess;
}

String CreatorText(const TREXCreatorInfo& info) {
  // Takes a reference to the array, so that sizeof gives 256 and not the size of a pointer. The
  // last byte is left out.
  const auto line = [](StringView format, const char(&text)[256]) {
    return FormatText(TranslateText(format), {AnsiBufToString(text, sizeof text - 1)}) + u"\r\n";
  };
  return line(u"Created by: %s", info.Name) + line(u"Copyright: %s", info.Copyright) + line(u"URL: %s", info.URL) +
         line(u"Email: %s", info.Email) + u"\r\n" + AnsiBufToString(info.Text, sizeof info.Text - 1);
}

class Reader {
 public:
  Reader(TWAVSample& sample, REXObject* loop, std::int64_t fileSize)
      : sample_(sample), loop_(loop), maxFrames_(MaxUnpackedFrames(fileSize)) {}

  TLoadResult Read() {
    TREXInfo info{};
    if (!Succeeds([&] { return REXGetInfo(loop_, sizeof info, &info); }) || info.SampleRate < 1) return lrRefused;
    constexpr std::int32_t maxSlices = 1 << 16;
    if (info.SliceCount > maxSlices) return lrRefused;
    ListSlices(info.SliceCount);
    sample_.SetFormat(info.Channels < 2 ? 1 : 2, sfFloat);
    sample_.SetSampleRate(info.SampleRate);
    sample_.SetLength(length_);
    RenderSlices();

    // The loop's length is in ticks, whereas that of a slice is in frames.
    sample_.SetBeats(info.Length / REXTicksPerBeat);
    sample_.IsLoop = true;
    // RenderSlices reads the start of each slice from its region, so unwanted regions can go only
    // now.
    if (!sample_.Requests.ReadRegions) sample_.Regions.clear();
    sample_.Validate();
    TREXCreatorInfo creator{};
    if (Succeeds([&] { return REXGetCreatorInfo(loop_, sizeof creator, &creator); })) {
      sample_.Comment = CreatorText(creator);
    }
    return lrLoaded;
  }

 private:
  // An unknown slice still gets a region and a length of 0, so that both lists share their
  // indexes. Lengths of 1000, unknown and 500 give the starts 0, 1000 and 1000, and 1500 frames in
  // all.
  void ListSlices(std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i) {
      TWAVRegion& region = sample_.Regions.emplace_back();
      region.Start = length_;
      region.Text = u"REX slice #" + IntToText(i + 1);
      TREXSliceInfo info{};
      const bool known = Succeeds([&] { return REXGetSliceInfo(loop_, i, sizeof info, &info); }) && info.Length >= 0;
      lengths_.push_back(known ? info.Length : 0);
      if (!known) continue;
      region.BeatPosition = info.Position / REXTicksPerBeat;
      length_ += info.Length;
      // Stops before the sample gets its length. A file of 1000 bytes may yield 4706304 frames.
      if (length_ > maxFrames_) throw std::bad_alloc();
    }
  }

  void RenderSlices() {
    std::vector<float> buffers[2];
    for (std::size_t i = 0; i < lengths_.size(); ++i) {
      const std::int32_t length = lengths_[i];
      if (length == 0) continue;
      float* channels[2] = {};
      for (int channel = 0; channel < sample_.Channels(); ++channel) {
        // Also clears what the previous slice left in the buffer.
        buffers[channel].assign(static_cast<std::size_t>(length), 0);
        channels[channel] = buffers[channel].data();
      }
      // A slice that cannot be rendered stays silent.
      if (!Succeeds([&] { return REXRenderSlice(loop_, static_cast<std::int32_t>(i), length, channels); })) continue;
      for (int channel = 0; channel < sample_.Channels(); ++channel) {
        ZeroNonFinite(channels[channel], length);
        sample_.WriteChannel(channel, sample_.Regions[i].Start, length, channels[channel]);
      }
    }
  }

  TWAVSample& sample_;
  REXObject* const loop_;
  const std::int64_t maxFrames_;
  std::int64_t length_ = 0;
  std::vector<std::int32_t> lengths_;  // frames in each slice
};

}  // namespace

TLoadResult LoadREXFile(TWAVSample& sample, StringView fileName) {
  return ReadSample(sample, [&] {
    if (!InitREX()) return lrRefused;
    const std::vector<std::byte> file = ReadFile(fileName);
    REXObject* loop = nullptr;
    // The library takes a 32-bit size, so of a larger file only the first INT32_MAX bytes count.
    const auto size = static_cast<std::int32_t>(std::min<std::size_t>(file.size(), INT32_MAX));
    if (!Succeeds([&] { return REXCreate(&loop, file.data(), size, nullptr, nullptr); })) return lrRefused;
    // Declared after `file`, so the loop is deleted while the bytes still exist, even if Read
    // throws.
    const AtExit release([&] { TryGuardedCall([&] { REXDelete(&loop); }); });
    const TLoadResult result = Reader(sample, loop, size).Read();
    sample.FileName = fileName;
    return result;
  });
}

}  // namespace meshlo
