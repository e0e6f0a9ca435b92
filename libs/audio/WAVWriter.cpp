/*
 * Writes a range of a sample, with its loop, regions, tempo and texts, as a WAV file or as bare
 * chunks. The information chunks are first built in memory, because the file header in front of
 * the frames contains the total size; then header, format, frames and information go to the stream
 * in this order. The options switch parts off, and DataOffset predicts the size of what precedes
 * the frames. The clipboard function writes to memory and falls back to a temporary file.
 */
#include "audio/WAVWriter.h"

#include <cmath>
#include <limits>
#include <string>

#include "audio/WAVChunks.h"
#include "audio/WAVSample.h"
#include "bindings/Clipboard.h"
#include "bindings/SignalLibrary.h"
#include "platform/Files.h"
#include "runtime/Streams.h"

namespace meshlo {
namespace {

/// The number of the loop's cue point. Those of regions start at 1.
constexpr std::uint32_t LoopCue = 0x20000;

// Each value is written in the width of its own type, so the argument types define the layout of
// the file. An argument of another width would shift everything behind it.
template <class... T>
void PutAll(TStream& stream, T... values) {
  (stream.Put(values), ...);
}

// The stored size leaves out the padding byte that keeps chunks at even offsets: 5 bytes of data
// give a size of 5, but 14 bytes in the stream.
void PutChunk(TStream& stream, std::uint32_t id, const TMemoryStream& data) {
  PutAll(stream, id, static_cast<std::uint32_t>(data.Bytes().size()));
  stream.Put(data.Bytes());
  if (data.Bytes().size() % 2 != 0) stream.Put(std::uint8_t{0});
}

/// Writes nothing if the text is empty.
void PutText(TStream& stream, std::uint32_t id, StringView text, std::uint32_t cue = 0) {
  if (text.empty()) return;
  const std::string utf8 = ToUtf8(text);
  TMemoryStream data;
  // Texts that belong to a cue point begin with its number. 0 stands for no cue, so it cannot be
  // used as a number.
  if (cue != 0) data.Put(cue);
  // The terminating zero is part of the data: "Kick" with a cue takes 4 + 5 = 9 bytes, and
  // PutChunk adds one.
  data.WriteBuffer(utf8.c_str(), static_cast<std::int64_t>(utf8.size()) + 1);
  PutChunk(stream, id, data);
}

class Writer {
 public:
  // Limits the range to the sample. A range that ends before it begins is allowed and counts as 0
  // frames. The sample is held by reference and must outlive the writer.
  Writer(const TWAVSample& sample, std::int64_t first, std::int64_t last, unsigned options)
      : sample_(sample),
        first_(std::max<std::int64_t>(first, 0)),
        last_(std::min(last, sample.Length() - 1)),
        options_(options) {}

  void Write(TStream& stream) const {
    const std::int64_t dataSize = HasFrames() ? Frames() * BytesPerFrame() : 0;
    const std::int64_t padding = dataSize % 2;
    TMemoryStream info;
    if (!(options_ & woOnlyFrames)) PutInfo(info);

    // Everything before the frames has a fixed size.
    const std::int64_t size = DataOffset() - (HasFileHeader() ? 8 : 0) + dataSize + padding + info.Size();
    // Sizes from this value on do not go into the 32-bit fields, which then hold SizeElsewhere,
    // while the real ones are in the ds64 chunk. The size leaves out the 8 bytes of the file's own
    // chunk header. A 16-bit stereo range of 1000 frames has 80 - 8 + 4000 bytes plus the
    // information.
    const bool large = size >= SizeElsewhere;
    TMemoryStream head;
    if (HasFileHeader()) PutFileHeader(head, size, dataSize, large);
    if (HasFrames()) PutFormat(head, dataSize, large);
    const std::int64_t start = stream.Position();
    stream.Put(head.Bytes());

    if (HasFrames() && options_ & woHeaderOnly) {
      // Leaves a gap for the caller's frames. If nothing follows them, the stream stays at the
      // first frame.
      if (padding + info.Size() > 0) stream.SetPosition(start + DataOffset() + dataSize);
    } else if (HasFrames()) {
      PutFrames(stream);
    }
    // The padding is not part of the data size. Three mono frames of 24 bits are 9 bytes and need
    // one more.
    if (padding != 0) stream.Put(std::uint8_t{0});
    stream.Put(info.Bytes());
  }

  // Must match what PutFileHeader and PutFormat write, byte for byte. With a file header this is
  // 48 + 32 = 80 for integers and 92 for floats, which have an additional fact chunk.
  std::int64_t DataOffset() const {
    const std::int64_t header = HasFileHeader() ? 12 + ChunkHeader + SizesSize : 0;
    const std::int64_t fact = IsFloat() ? ChunkHeader + 4 : 0;
    return header + (HasFrames() ? ChunkHeader + FormatSize + fact + ChunkHeader : 0);
  }

 private:
  // SizesSize covers the three 64-bit values and one 32-bit value at the end of PutFileHeader: 3 *
  // 8 + 4 = 28.
  static constexpr std::int64_t ChunkHeader = 8, SizesSize = 28, FormatSize = 16;

  bool HasFileHeader() const { return !(options_ & woNoFileHeader); }
  bool HasFrames() const { return !(options_ & woNoFrames); }
  // With wo24Bit even a float sample is written as integers, which changes both the format tag and
  // the data offset.
  bool IsFloat() const { return sample_.Format() == sfFloat && !(options_ & wo24Bit); }
  static std::uint32_t Size32(std::int64_t size, bool large) {
    return large ? SizeElsewhere : static_cast<std::uint32_t>(size);
  }

  /// Room for large sizes is always reserved, as recording programs expect.
  static void PutFileHeader(TStream& stream, std::int64_t size, std::int64_t dataSize, bool large) {
    PutAll(stream, large ? ChunkId("RF64") : ChunkId("RIFF"), Size32(size, large), ChunkId("WAVE"));
    PutAll(stream, large ? ChunkId("ds64") : ChunkId("JUNK"), std::uint32_t{SizesSize});
    // A small file gets the same 28 bytes as zeros in a JUNK chunk, so the offset of the frames
    // does not depend on the size.
    PutAll(stream, large ? size : 0, large ? dataSize : 0, std::int64_t{0}, std::uint32_t{0});
  }

  /// Writes everything up to the first frame.
  void PutFormat(TStream& stream, std::int64_t dataSize, bool large) const {
    const auto rate = static_cast<std::uint32_t>(std::lrint(std::clamp(sample_.SampleRate(), 0.0, 4e9)));
    const auto frameSize = static_cast<std::uint16_t>(BytesPerFrame());
    const auto channels = static_cast<std::uint16_t>(sample_.Channels());
    // The last two products are bytes per second and bits per value. For 24-bit stereo at 44100 Hz
    // the frame size is 6, which gives 264600 bytes and 8 * 6 / 2 = 24 bits.
    PutAll(stream, ChunkId("fmt "), std::uint32_t{FormatSize}, IsFloat() ? WaveFloat : WaveInteger, channels, rate,
           rate * frameSize, frameSize, static_cast<std::uint16_t>(8 * frameSize / channels));
    if (IsFloat()) PutAll(stream, ChunkId("fact"), std::uint32_t{4}, Size32(Frames(), large));
    PutAll(stream, ChunkId("data"), Size32(dataSize, large));
  }

  void PutFrames(TStream& stream) const {
    if (options_ & wo24Bit) {
      PutAs24Bit(stream);
    } else {
      sample_.WriteData(stream, first_, last_);
    }
  }

  std::int64_t Frames() const { return std::max<std::int64_t>(last_ - first_ + 1, 0); }
  int BytesPerFrame() const { return options_ & wo24Bit ? 3 * sample_.Channels() : sample_.FrameSize(); }
  /// Returns whether the frame is in the range, at a position that fits into the signed 32 bits of the file.
  bool Contains(std::int64_t frame) const {
    return frame >= first_ && frame <= last_ && frame - first_ <= std::numeric_limits<std::int32_t>::max();
  }
  std::uint32_t Position(std::int64_t frame) const { return static_cast<std::uint32_t>(frame - first_); }
  bool HasCue(const TWAVRegion& region) const { return !(options_ & woNoRegions) && Contains(region.Start); }
  // Both ends must lie in the range. A loop that the range cuts is left out, not shortened.
  bool WritesLoop() const {
    return !(options_ & woNoLoop) && sample_.HasLoop() && Contains(sample_.Loop.Start) && Contains(sample_.Loop.End);
  }
  /// Calls op(region, cue) for all regions that begin in the range.
  template <class Op>
  void ForEachRegion(Op op) const {
    // Skipped regions are counted too, so a region has the same number in the cue, label and
    // trigger chunks. If the second of three regions is outside the range, the cues are 1 and 3.
    std::uint32_t cue = 0;
    for (const TWAVRegion& region : sample_.Regions) {
      ++cue;
      if (HasCue(region)) op(region, cue);
    }
  }

  void PutAs24Bit(TStream& stream) const {
    constexpr std::int64_t blockFrames = 65536;
    const int channels = sample_.Channels();
    // Has room for two channels at most. A full stereo block is 131072 values, or 393216 bytes
    // after the conversion.
    std::vector<float> values(blockFrames * 2);
    std::vector<std::uint8_t> bytes(values.size() * 3);
    for (std::int64_t frame = first_; frame <= last_; frame += blockFrames) {
      const int count = static_cast<int>(std::min(blockFrames, last_ - frame + 1)) * channels;
      sample_.ReadFloats(frame, count / channels, channels, values.data());
      // Scales the largest 16-bit value to the largest 24-bit value.
      if (sample_.Format() == sfInt16) IppsScaleFloats(values.data(), count, 32768.0f / 32767);
      // The scale factor of -23 multiplies by 2^23, so 0.5 becomes 4194304. The function
      // saturates, so 1.0 becomes 8388607 and does not wrap around.
      ippsConvert_32f24s_Sfs(values.data(), bytes.data(), count, -23);
      stream.WriteBuffer(bytes.data(), std::int64_t{3} * count);
    }
  }

  void PutInfo(TStream& stream) const {
    PutSampler(stream);
    PutInstrument(stream);
    PutTempo(stream);
    // Looks at the regions of the whole sample. If none of them begins in the range, PutCues
    // writes a count of 0 and PutSlices writes nothing.
    if (!sample_.Regions.empty()) {
      if (!(options_ & woNoSlices)) PutSlices(stream);
      PutCues(stream);
    }
    PutLabels(stream);
    PutTriggers(stream);

    TMemoryStream texts;
    texts.Put(ChunkId("INFO"));
    PutText(texts, ChunkId("INAM"), sample_.Name);
    PutText(texts, ChunkId("ICMT"), sample_.Comment);
    PutChunk(stream, ChunkId("LIST"), texts);
  }

  /// Returns the root note, corrected by the whole semitones of the fine tuning.
  std::int32_t RootNote(double semitones) const {
    return static_cast<std::int32_t>(std::clamp(sample_.RootNote - semitones, 0.0, 127.0));
  }

  void PutSampler(TStream& stream) const {
    constexpr double perCent = 0x1p32 / 100;
    // Rounds down because the fraction is stored unsigned. A fine tuning of 170 cents and a root
    // note of 60 give note 59 and 70 cents; -30 cents give note 61 and also 70 cents.
    const double semitones = std::floor(sample_.FineTune / 100);
    // A full semitone is 2^32, so 70 cents become 3006477107. Rounding can reach 2^32 itself,
    // which is why the value is limited when it is written.
    const double fraction = std::nearbyint((sample_.FineTune - 100 * semitones) * perCent);
    // The duration of a frame in nanoseconds: 22676 at 44100 Hz. For rates up to 1 Hz, including
    // 0, the fixed value avoids a division by zero and fits into 32 bits.
    const double period = sample_.SampleRate() > 1 ? std::nearbyint(1e9 / sample_.SampleRate()) : 1e9;
    const bool loop = WritesLoop();
    constexpr std::uint32_t zero = 0;
    TMemoryStream data;
    PutAll(data, zero, zero, static_cast<std::uint32_t>(period), RootNote(semitones),
           static_cast<std::uint32_t>(std::min(fraction, 0x1p32 - 1)), zero, zero, std::uint32_t{loop}, zero);
    if (loop) {
      // PutLabels uses the same number to attach the loop's name and text.
      PutAll(data, LoopCue, std::uint32_t{sample_.LoopMode}, Position(sample_.Loop.Start), Position(sample_.Loop.End),
             zero, zero);
    }
    PutChunk(stream, ChunkId("smpl"), data);
  }

  void PutInstrument(TStream& stream) const {
    // Rounds to the nearest semitone, unlike PutSampler, because the cents are signed here. 170
    // cents and a root note of 60 give note 58 and -30 cents, which stays within 8 bits.
    const double semitones = std::nearbyint(sample_.FineTune / 100);
    const auto cents = static_cast<std::int8_t>(std::nearbyint(sample_.FineTune - 100 * semitones));
    constexpr std::int8_t gain = 0;
    TMemoryStream data;
    PutAll(data, static_cast<std::uint8_t>(RootNote(semitones)), cents, gain,
           static_cast<std::uint8_t>(sample_.LowNote), static_cast<std::uint8_t>(sample_.HighNote),
           static_cast<std::uint8_t>(sample_.LowVelocity), static_cast<std::uint8_t>(sample_.HighVelocity));
    PutChunk(stream, ChunkId("inst"), data);
  }

  void PutTempo(TStream& stream) const {
    const auto frames = static_cast<double>(Frames());
    // The substitute keeps the divisions below valid if no tempo is set. The chunk still gets the
    // sample's own value.
    const double tempo = sample_.Tempo > 0 ? sample_.Tempo : 120;
    const double beats = std::clamp(std::nearbyint(sample_.BeatsOf(frames, tempo)), 0.0, 0x1p31);
    // The rounded number of beats alone would give other programs a length that is some frames off.
    const bool uneven = std::abs(std::nearbyint(beats * sample_.SampleRate() * 60 / tempo) - frames) > 2;
    std::uint32_t flags = sample_.IsLoop ? 0 : AcidOneShot;
    // An estimated tempo neither sets this flag nor is written; the tempo field is 0 then.
    if (uneven && !sample_.TempoEstimated) flags |= AcidStretch;
    constexpr std::uint16_t rootNote = 60, unknown = 128, meter = 4;
    TMemoryStream data;
    PutAll(data, flags, rootNote, unknown, 0.0f, static_cast<std::uint32_t>(beats), meter, meter,
           sample_.TempoEstimated ? 0.0f : static_cast<float>(sample_.Tempo));
    PutChunk(stream, ChunkId("acid"), data);
  }

  void PutSlices(TStream& stream) const {
    TMemoryStream entries;
    std::uint32_t count = 0;
    const auto put = [&](std::uint32_t type, std::int64_t position) {
      // An entry has 32 bytes. The position must be passed as 64 bits, which the lambda's
      // parameter type ensures.
      PutAll(entries, type, std::uint32_t{0}, position, std::int64_t{0}, 0.0f, std::uint32_t{0});
      ++count;
    };
    // The start of the range is a slice of its own, so the regions only add the cuts after it.
    put(DetectedSlice, 0);
    ForEachRegion([&](const TWAVRegion& region, std::uint32_t) { put(UserSlice, region.Start - first_); });
    // Only the slice at the start exists, so there is nothing to divide.
    if (count < 2) return;
    TMemoryStream data;
    for (const std::uint32_t value : {SliceHeaderSize, count, 0u, 0u, 1u, 10u, 0u}) data.Put(value);
    data.Put(entries.Bytes());
    PutChunk(stream, ChunkId("strc"), data);
  }

  void PutCues(TStream& stream) const {
    // The entries are collected separately because their count, which precedes them, is known only
    // after the loop.
    TMemoryStream cues;
    std::uint32_t count = 0;
    ForEachRegion([&](const TWAVRegion& region, std::uint32_t cue) {
      const std::uint32_t position = Position(region.Start);
      // The position is relative to the first written frame, not to the sample: a region at 1500
      // in a range from 1000 on gets 500.
      PutAll(cues, cue, position, ChunkId("data"), std::uint32_t{0}, std::uint32_t{0}, position);
      ++count;
    });
    TMemoryStream data;
    data.Put(count);
    data.Put(cues.Bytes());
    PutChunk(stream, ChunkId("cue "), data);
  }

  void PutLabels(TStream& stream) const {
    TMemoryStream list;
    list.Put(ChunkId("adtl"));
    const auto putTexts = [&list](const TWAVRegion& region, std::uint32_t cue) {
      PutText(list, ChunkId("labl"), region.Name, cue);
      PutText(list, ChunkId("note"), region.Text, cue);
    };
    if (WritesLoop()) putTexts(sample_.Loop, LoopCue);
    ForEachRegion([&](const TWAVRegion& region, std::uint32_t cue) {
      putTexts(region, cue);
      // Beat markers keep their texts but get no length and purpose.
      if (region.IsMarker() && region.Kind == rkBeat) return;
      // End is inclusive and is cut at the end of the range. A region from 100 to 299 in a range
      // that ends at 199 has a length of 100.
      const std::int64_t length = region.IsMarker() ? 0 : std::min(region.End, last_) - region.Start + 1;
      constexpr std::uint16_t zero = 0;  // country, language, dialect, code page
      TMemoryStream data;
      PutAll(data, cue, static_cast<std::uint32_t>(length), RegionPurposes[region.Kind], zero, zero, zero, zero);
      PutChunk(list, ChunkId("ltxt"), data);
    });
    PutChunk(stream, ChunkId("LIST"), list);
  }

  void PutTriggers(TStream& stream) const {
    TMemoryStream triggers;
    std::uint32_t count = 0;
    ForEachRegion([&](const TWAVRegion& region, std::uint32_t cue) {
      // A negative note means that the region has no trigger.
      if (region.TriggerNote < 0) return;
      constexpr std::uint8_t all = 255, end = 0;
      // The cue is counted from 0 here, so cue 3 is stored as 2.
      PutAll(triggers, ChunkId("cue "), cue - 1, std::uint32_t{1}, all, static_cast<std::uint8_t>(region.TriggerNote),
             MidiNoteOn, end, std::uint32_t{0}, std::uint32_t{0});
      ++count;
    });
    if (count == 0) return;
    TMemoryStream data;
    data.Put(count);
    data.Put(triggers.Bytes());
    PutChunk(stream, ChunkId("tlst"), data);
  }

  const TWAVSample& sample_;
  const std::int64_t first_, last_;
  const unsigned options_;
};

}  // namespace

void WriteWAV(const TWAVSample& sample, TStream& stream, std::int64_t first, std::int64_t last, unsigned options) {
  Writer(sample, first, last, options).Write(stream);
}

void SaveWAVToFile(const TWAVSample& sample, StringView fileName, std::int64_t first, std::int64_t last,
                   unsigned options) {
  ReplaceFile(fileName, [&](TFileStream& file) { WriteWAV(sample, file, first, last, options); });
}

std::int64_t WAVDataOffset(const TWAVSample& sample, unsigned options) {
  // The range does not matter, because the offset depends only on the options and the sample's
  // format.
  return Writer(sample, 0, 0, options).DataOffset();
}

bool CopyToClipboard(const TWAVSample& sample, std::int64_t first, std::int64_t last, unsigned options) {
  TMemoryStream file;
  WriteWAV(sample, file, first, last, options);
  if (PutClipboardData(CF_WAVE, file)) return true;

  constexpr std::size_t recordSize = 1032, pathAt = 4;
  // The name is fixed, so each copy that gets here replaces the file of the previous one.
  const String path = GetTempFolder() + u"Audio clipboard.wav";
  const std::string name = ToUtf8(path);
  // The record must keep at least one zero byte behind the name, which can therefore have up to
  // 1027 bytes.
  if (name.size() >= recordSize - pathAt) return false;
  try {
    ReplaceFile(path, file.Bytes());
  } catch (const Exception&) {
    return false;
  }
  // Starts as zeros, which also terminate the name and fill the 4 bytes before it.
  std::vector<std::byte> record(recordSize);
  std::memcpy(&record[pathAt], name.data(), name.size());
  TMemoryStream reference(std::move(record));
  return PutClipboardData(RegisterClipboardFormat(u"Audio file reference"), reference);
}

}  // namespace meshlo
