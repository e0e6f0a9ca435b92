/*
 * Walks through the chunks of a RIFF or RF64 file and fills a sample with its frames, loop,
 * regions, notes, tempo and texts. Reader::Read hands small chunks to ReadChunk, which parses some
 * at once and keeps others as bytes. The frames come from the first "data" chunk that follows a
 * format, and are mapped, copied or converted. Finish then works through what was kept, since
 * texts need the cues, and tempo and slices need the length and rate. The loading functions wrap
 * this: one falls back on the Ogg library for formats not supported here, another reads everything
 * but the frames.
 */
#include "audio/WAVReader.h"

#include <array>
#include <cmath>
#include <optional>
#include <set>
#include <unordered_map>

#include "audio/OggReader.h"
#include "audio/SampleReading.h"
#include "audio/WAVChunks.h"
#include "dsp/Kernels.h"
#include "platform/BufferedFileStream.h"
#include "platform/MappedFile.h"
#include "platform/WideText.h"

namespace meshlo {
namespace {

using Bytes = std::span<const std::byte>;

struct TFileFormat {
  std::uint16_t Tag = 0;
  std::uint16_t Channels = 0;
  std::uint32_t Rate = 0;
  std::uint16_t FrameSize = 0;
  std::uint16_t Bits = 0;
  bool IsExtensible = false;  // then the tag can be trusted

  // Samples fill whole bytes, so 20 bits take 3 of them and a stereo frame of 20 bits must have 6.
  bool Supported() const {
    if (Channels < 1 || Channels > 2 || Rate == 0 || FrameSize != Channels * ((Bits + 7) / 8)) return false;
    if (Tag == WaveFloat) return Bits == 32;
    return Tag == WaveInteger && (Bits == 8 || Bits == 16 || Bits == 20 || Bits == 24 || Bits == 32);
  }
  // Such frames can be mapped without conversion; the other integer formats are widened to 16 bits
  // or to floats.
  bool IsAsInMemory() const { return Bits == 16 || Tag == WaveFloat; }
};

TFileFormat ReadFormat(Bytes data) {
  ByteReader reader(data);
  TFileFormat format;
  format.Tag = reader.Get<std::uint16_t>();
  format.Channels = reader.Get<std::uint16_t>();
  format.Rate = reader.Get<std::uint32_t>();
  reader.Skip(4);  // bytes per second
  format.FrameSize = reader.Get<std::uint16_t>();
  format.Bits = reader.Get<std::uint16_t>();
  format.IsExtensible = format.Tag == WaveExtensible;
  if (format.IsExtensible) {
    // An identifier that holds one of the other tags, and is the same for all of them but for that.
    constexpr std::array<std::uint8_t, 14> family{0, 0, 0, 0, 0x10, 0, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71};
    reader.Skip(8);
    format.Tag = reader.Get<std::uint16_t>();
    // An identifier of another family gives tag 0, which Supported refuses.
    if (!std::ranges::equal(reader.Take(family.size()), std::as_bytes(std::span(family)))) format.Tag = 0;
  }
  return format;
}

/// Some programs write floats of the range of 16 bits and call them integers. Integers taken for floats give themselves
/// away: the small negative ones are no numbers or huge.
bool AreFloatsOf16Bits(Bytes memory) {
  // Four times full scale, which leaves room for floats that go beyond it.
  constexpr float largest = 131072;
  for (std::size_t at = 0; at < memory.size(); at += sizeof(float)) {
    float value;
    std::memcpy(&value, memory.data() + at, sizeof value);
    // Written as a negation so that NaN fails as well. The integer -1, for instance, has all bits
    // set and is a NaN when seen as a float.
    if (!(std::abs(value) <= largest)) return false;
  }
  return true;
}

// Serves a single pass over one stream. The members gather what the chunks say, and Finish uses it
// up, so a second Read would need a new Reader.
class Reader {
 public:
  /// `file`: of the stream, to be mapped on request; -1 for none.
  Reader(TWAVSample& sample, TStream& stream, int file = -1) : sample_(sample), stream_(stream), file_(file) {}

  // Without `withFrames` the result starts as lrLoaded and "data" chunks are stepped over.
  // `withoutFrames` says that their bytes are absent, so that the next chunk header follows at
  // once, whatever size the chunk states.
  TLoadResult Read(bool withFrames, bool withoutFrames) {
    constexpr std::int64_t headerSize = 12;
    const std::int64_t fileSize = stream_.Size();
    if (fileSize < headerSize) return lrOtherFormat;
    stream_.SetPosition(0);
    const auto id = stream_.Get<std::uint32_t>();
    const auto size = stream_.Get<std::uint32_t>();
    if ((id != ChunkId("RIFF") && id != ChunkId("RF64")) || stream_.Get<std::uint32_t>() != ChunkId("WAVE"))
      return lrOtherFormat;
    // Who writes into a pipe cannot tell the sizes, and a recorder that was cut off never came back to fill them in.
    const bool sized = id == ChunkId("RIFF") && size != 0 && size != SizeElsewhere;
    // The stated size leaves out the first 8 bytes. What lies behind the stated end is not looked
    // at.
    const std::int64_t end = sized ? std::min(fileSize, std::int64_t{size} + 8) : fileSize;

    TLoadResult result = withFrames ? lrOtherFormat : lrLoaded;
    for (std::int64_t position = headerSize; position + 8 <= end;) {
      stream_.SetPosition(position);
      const auto chunk = stream_.Get<std::uint32_t>();
      std::int64_t chunkSize = stream_.Get<std::uint32_t>();
      position += 8;
      if (chunk == ChunkId("data")) {
        // The size from "ds64" is used if that chunk came before; otherwise the frames reach to
        // the end. A size of 0 in a file that states its own size really means no frames.
        if (chunkSize == SizeElsewhere || (chunkSize == 0 && size == 0))
          chunkSize = dataSize_ > 0 ? dataSize_ : end - position;
        if (withoutFrames) chunkSize = 0;
      }
      // A chunk that claims more than is left is cut, so a truncated file still gives the frames
      // it has.
      chunkSize = std::min(chunkSize, end - position);
      if (chunk != ChunkId("data")) {
        if (chunkSize <= LargestInfo) ReadChunk(chunk, ReadBody(chunkSize));
      } else if (withFrames && format_ && result == lrOtherFormat) {
        // Leaves without Finish; LoadWAVFile takes this answer as the sign to try the Ogg library.
        if (!format_->Supported()) return lrUnsupported;
        ReadFrames(position, chunkSize);
        result = lrLoaded;
      }
      position += chunkSize;
      // Chunks begin at even places: one that ends at 25 is followed by one at 26.
      position += position % 2;
    }
    Finish();
    return result;
  }

 private:
  std::vector<std::byte> ReadBody(std::int64_t size) {
    std::vector<std::byte> body(static_cast<std::size_t>(size));
    stream_.ReadBuffer(body.data(), size);
    return body;
  }

  void ReadFrames(std::int64_t position, std::int64_t size) {
    const TFileFormat& format = *format_;
    // The division drops an incomplete frame at the end.
    const std::int64_t frames = size / format.FrameSize;
    sample_.SetFormat(format.Channels, format.Bits <= 16 ? sfInt16 : sfFloat);
    sample_.SetSampleRate(format.Rate);
    // Mapped values are used where they lie, so their place in the file must be a multiple of
    // their size. If any condition fails, the frames are read into memory instead.
    if (format.IsAsInMemory() && sample_.Requests.StreamFromDisk && file_ >= 0 && position % (format.Bits / 8) == 0)
      return sample_.MapFrames(MapFile(position + size), position, frames);
    const std::span<std::byte> memory = sample_.NewFrames(frames);
    stream_.SetPosition(position);
    if (format.Tag == WaveFloat) return file_ >= 0 ? CopyFloats(memory, position) : ReadFloats(memory);
    const std::int64_t rawSize = frames * format.FrameSize;
    // The raw bytes go to the end of the memory, so that Convert can widen them in place from the
    // front. For 100 mono frames of 24 bits, 300 bytes are put behind 100 free ones. With 16 bits
    // both sizes agree and nothing is left to convert.
    stream_.ReadBuffer(memory.data() + memory.size() - rawSize, rawSize);
    Convert(memory);
  }

  std::shared_ptr<TMappedFile> MapFile(std::int64_t leastSize) const {
    auto file = std::make_shared<TMappedFile>(file_);
    // Reading a mapping behind the file's end would fault, so the length is checked before anyone
    // touches it.
    if (static_cast<std::int64_t>(file->Bytes().size()) < leastSize) throw EReadError("The file was cut short");
    return file;
  }

  void ReadFloats(std::span<std::byte> memory) {
    FillWithFloats(memory, [&](std::span<std::byte> block) {
      stream_.ReadBuffer(block.data(), static_cast<std::int64_t>(block.size()));
    });
  }

  /// The same from the mapped file, which is quicker.
  void CopyFloats(std::span<std::byte> memory, std::int64_t position) const {
    const auto file = MapFile(position + static_cast<std::int64_t>(memory.size()));
    const std::byte* source = file->Bytes().data() + position;
    // A file that shrinks or a disk that fails shows up as a fault in the middle of the copy. The
    // guard turns it into a result, and that becomes the same exception a failed stream read
    // raises.
    const bool copied = TryGuardedCall([&] {
      FillWithFloats(memory, [&](std::span<std::byte> block) {
        std::memcpy(block.data(), source, block.size());
        source += block.size();
      });
    });
    if (!copied) throw EReadError("The file cannot be read");
  }

  /// No infinity may get into anyone's ears, or filters. What was just filled is still at hand to be looked through.
  template <class Fill>
  static void FillWithFloats(std::span<std::byte> memory, Fill fill) {
    constexpr std::size_t blockSize = 1 << 17;
    while (!memory.empty()) {
      const std::span<std::byte> block = memory.first(std::min(blockSize, memory.size()));
      fill(block);
      ZeroNonFinite(reinterpret_cast<float*>(block.data()), static_cast<int>(block.size() / sizeof(float)));
      memory = memory.subspan(block.size());
    }
  }

  // Expects the raw bytes at the end of `memory`, as ReadFrames puts them. 16 bits match no case
  // and stay as they are.
  void Convert(std::span<std::byte> memory) const {
    if (format_->Bits == 8) {
      // The raw byte stands at the top of the 32 bits, and 8-bit samples are unsigned: 128 becomes
      // 32768 - 32768 = 0, and 0 becomes -32768.
      Widen<1, std::int16_t>(memory, [](std::uint32_t raw) { return static_cast<std::int16_t>((raw >> 16) - 32768); });
    } else if (format_->Bits == 20 || format_->Bits == 24) {
      Widen<3, float>(memory, IntegerToFloat);
    } else if (format_->Bits == 32 && !format_->IsExtensible && AreFloatsOf16Bits(memory)) {
      Widen<4, float>(memory, [](std::uint32_t raw) { return std::bit_cast<float>(raw) / 32768; });
    } else if (format_->Bits == 32) {
      Widen<4, float>(memory, IntegerToFloat);
    }
  }

  void ReadChunk(std::uint32_t id, Bytes data) {
    switch (id) {
      case ChunkId("ds64"): {
        ByteReader reader(data);
        reader.Skip(8);
        dataSize_ = reader.Get<std::int64_t>();
        break;
      }
      case ChunkId("fmt "):
        // The first format counts; later ones are ignored.
        if (!format_) format_ = ReadFormat(data);
        break;
      case ChunkId("smpl"):
        ReadSampler(data);
        break;
      case ChunkId("inst"):
        ReadInstrument(data);
        break;
      case ChunkId("acid"):
        if (acid_.empty()) acid_.assign(data.begin(), data.end());
        break;
      case ChunkId("strc"):
        if (sample_.Requests.ReadSlices) slices_.assign(data.begin(), data.end());
        break;
      case ChunkId("cue "):
        if (sample_.Requests.ReadRegions) ReadCues(data);
        break;
      case ChunkId("tlst"):
        ReadTriggers(data);
        break;
      case ChunkId("LIST"):
        // Kept for Finish, because the texts name cues that may stand further on in the file.
        lists_.emplace_back(data.begin(), data.end());
        break;
    }
  }

  void ReadSampler(Bytes data) {
    constexpr std::size_t shortest = 36, withLoop = 60;
    if (data.size() < shortest) return;
    ByteReader reader(data);
    reader.Skip(12);
    const auto note = reader.Get<std::uint32_t>();
    sample_.RootNote = note <= 127 ? static_cast<std::int32_t>(note) : 60;
    // The field is a fraction of a semitone in units of 2^-32: 0x80000000 gives 0.5 * 100 = 50
    // cents.
    sample_.FineTune = reader.Get<std::uint32_t>() * 0x1p-32 * 100;
    reader.Skip(8);
    const auto loops = reader.Get<std::uint32_t>();
    reader.Skip(4);
    if (loops == 0 || data.size() < withLoop) return;
    const auto cue = reader.Get<std::int32_t>();
    const auto type = reader.Get<std::uint32_t>();
    const auto start = reader.Get<std::int32_t>(), end = reader.Get<std::int32_t>();
    if (start > end) return;
    sample_.SetLoop(start, end);
    // Lets ReadListed give the loop the texts that are meant for this cue.
    sample_.Loop.CueID = cue;
    sample_.LoopMode = type == 1 ? lmAlternating : lmForward;
  }

  void ReadInstrument(Bytes data) {
    ByteReader reader(data);
    const auto note = reader.Get<std::uint8_t>();
    const auto cents = reader.Get<std::int8_t>();
    reader.Skip(1);
    std::uint8_t limits[4];
    for (std::uint8_t& limit : limits) limit = std::min<std::uint8_t>(reader.Get<std::uint8_t>(), 127);
    if (reader.Failed()) return;
    // Note and cents here are whole numbers. A fine tune that is already known, as from "smpl", is
    // more exact and keeps its root note too.
    if (sample_.FineTune == 0) {
      sample_.RootNote = std::min<std::int32_t>(note, 127);
      sample_.FineTune = cents;
    }
    sample_.LowNote = limits[0];
    sample_.HighNote = limits[1];
    sample_.LowVelocity = limits[2];
    sample_.HighVelocity = limits[3];
  }

  void ReadCues(Bytes data) {
    constexpr std::size_t cueSize = 24;
    ByteReader reader(data);
    // The count in the file is not believed beyond what the bytes can hold: 52 bytes give 2 cues
    // at most, whatever it says.
    const auto count = std::min<std::size_t>(reader.Get<std::uint32_t>(), reader.Remaining() / cueSize);
    // Cues take the place of slices read before them, which would otherwise replace these regions
    // in Finish.
    slices_.clear();
    sample_.Regions.assign(count, {});
    cues_.clear();
    for (std::size_t i = 0; i < count; ++i) {
      TWAVRegion& region = sample_.Regions[i];
      region.CueID = reader.Get<std::int32_t>();
      // The position counts in the order of a playlist. Files without one may leave it at 0.
      region.Start = reader.Get<std::int32_t>();
      reader.Skip(12);
      const auto offset = reader.Get<std::int32_t>();
      if (region.Start == 0) region.Start = offset;
      // When an ID occurs twice, the first region keeps it.
      cues_.emplace(region.CueID, i);
    }
  }

  // The indices hold only while Regions keeps its order and size, so look-ups must be over before
  // ReadSlices or Validate runs. Null for an unknown cue.
  TWAVRegion* FindRegion(std::int32_t cue) {
    const auto found = cues_.find(cue);
    return found == cues_.end() ? nullptr : &sample_.Regions[found->second];
  }

  void ReadTriggers(Bytes data) {
    ByteReader reader(data);
    reader.Skip(4);  // how many
    while (reader.Remaining() >= TriggerEntrySize) {
      const auto id = reader.Get<std::uint32_t>();
      const auto index = reader.Get<std::uint32_t>();
      const auto kind = reader.Get<std::uint32_t>();
      reader.Skip(1);
      const auto note = reader.Get<std::uint8_t>(), status = reader.Get<std::uint8_t>();
      reader.Skip(1);
      const auto end = reader.Get<std::uint32_t>();
      // Skips the variable part before the entry is judged, so that the next one is found even if
      // this one is passed over.
      reader.Skip(reader.Get<std::uint32_t>());
      if (id != ChunkId("cue ") || kind != 1 || status != MidiNoteOn || end != 0) continue;
      // The index counts from 0 and the cue IDs from 1, so index 0 means cue 1.
      if (TWAVRegion* region = FindRegion(static_cast<std::int32_t>(index + 1)))
        region->TriggerNote = std::min<std::int32_t>(note, 127);
    }
  }

  void ReadList(Bytes data) {
    ByteReader reader(data);
    reader.Skip(4);  // its kind
    while (reader.Remaining() >= 8) {
      const auto id = reader.Get<std::uint32_t>();
      const auto size = std::min<std::size_t>(reader.Get<std::uint32_t>(), reader.Remaining());
      ReadListed(id, reader.Take(size));
      if (size % 2 != 0) reader.Skip(1);
    }
  }

  void ReadListed(std::uint32_t id, Bytes data) {
    const auto text = [](Bytes bytes) {
      return AnsiBufToString(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    };
    if (id == ChunkId("INAM")) sample_.Name = text(data);
    if (id == ChunkId("ICMT")) sample_.Comment = text(data);
    // The two texts above carry no cue and may be shorter than one, so they are stored before this
    // check can end the method.
    ByteReader reader(data);
    const auto cue = reader.Get<std::int32_t>();
    if (reader.Failed()) return;
    TWAVRegion* const region = FindRegion(cue);
    if (id == ChunkId("labl") || id == ChunkId("note")) {
      const auto place = id == ChunkId("labl") ? &TWAVRegion::Name : &TWAVRegion::Text;
      const String content = text(data.subspan(4));
      // Loop and region may share a cue; then both get the text.
      if (sample_.HasLoop() && sample_.Loop.CueID == cue) sample_.Loop.*place = content;
      if (region) region->*place = content;
    } else if (id == ChunkId("ltxt") && region) {
      const auto length = reader.Get<std::uint32_t>();
      const auto purpose = std::ranges::find(RegionPurposes, reader.Get<std::uint32_t>());
      // End names the last frame: a start of 100 and a length of 50 give 149. With length 0 the
      // region stays a marker.
      if (length > 0) region->End = region->Start + length - 1;
      // The place in the table is the kind, so RegionPurposes must keep the order of TRegionKind.
      region->Kind = purpose == std::end(RegionPurposes) ? rkBeat : TRegionKind(purpose - RegionPurposes);
    }
  }

  /// What depends on other chunks, wherever in the file they stand.
  void Finish() {
    // Comes first, while the indices in `cues_` still fit the regions.
    for (const auto& list : lists_) ReadList(list);
    // A tempo that the sample already has is kept.
    if (!acid_.empty() && sample_.Tempo == 0) ReadTempo();
    // The negation also catches NaN, so that ReadSlices can divide by any tempo above 0.
    if (!(sample_.Tempo > 0 && std::isfinite(sample_.Tempo))) {
      sample_.Tempo = 0;
      sample_.IsLoop = false;
    }
    if (!slices_.empty()) ReadSlices();
    sample_.Validate(TWAVSample::vaNoDuplicates);
  }

  void ReadTempo() {
    ByteReader reader(acid_);
    const auto flags = reader.Get<std::uint32_t>();
    reader.Skip(8);
    const auto beats = reader.Get<std::uint32_t>();
    reader.Skip(4);
    const auto tempo = reader.Get<float>();
    if (reader.Failed()) return;
    if (flags & (AcidOneShot | AcidStretch | AcidOther)) {
      sample_.Tempo = tempo;
    } else {
      // The tempo follows from the length, so the frames must be there already: 4 beats in 88200
      // frames at 44100 Hz are 120 beats per minute.
      sample_.SetBeats(beats);
    }
    sample_.IsLoop = !(flags & AcidOneShot);
  }

  void ReadSlices() {
    ByteReader reader(slices_);
    std::uint32_t header[SliceHeaderSize / 4];
    for (std::uint32_t& field : header) field = reader.Get<std::uint32_t>();
    const auto [headerSize, entryCount, unknown1, unknown2, unknown3, sensitivity, division] = header;
    if (reader.Failed() || headerSize < SliceHeaderSize) return;
    // A longer header is accepted, and its additional fields are passed over.
    reader.Skip(headerSize - SliceHeaderSize);

    constexpr float thresholds[] = {100000, 100, 50, 25, 12, 6, 3, 2.5f};
    // A higher sensitivity lowers the bar and lets more slices in: 3 asks for a strength above 25,
    // 10 for one above 2.0.
    const float threshold =
        sensitivity < std::size(thresholds) ? thresholds[sensitivity] : 2.1f - static_cast<float>(sensitivity) / 100;
    std::vector<std::int64_t> found;
    const auto count = std::min<std::size_t>(entryCount, reader.Remaining() / SliceEntrySize);
    for (std::size_t i = 0; i < count; ++i) {
      const auto type = reader.Get<std::uint32_t>();
      reader.Skip(4);
      const std::int64_t position = reader.Get<std::int32_t>();
      reader.Skip(12);
      const auto strength = reader.Get<float>();
      reader.Skip(4);
      // The user's slices are added at once and the found ones after the loop. AddSlice refuses
      // what is too near to an earlier slice, so the user's win.
      if (type == SliceOfUser) AddSlice(position);
      if (type == SliceFound && strength > threshold) found.push_back(position);
    }
    for (const std::int64_t position : found) AddSlice(position);

    // A grid of whole notes, or of their halves, quarters ...
    if (sample_.Tempo > 0) {
      // At 120 beats per minute and 44100 Hz a whole note is 88200 frames, and division 2 makes
      // steps of 22050.
      const double step =
          std::ldexp(4 * 60 * sample_.SampleRate() / sample_.Tempo, -static_cast<int>(std::min(division, 64u)));
      // Steps shorter than the gap give no grid at all. As the gap is at least 1, the loop also
      // comes to an end for large divisions.
      for (double position = 0; step >= SliceGap() && position < static_cast<double>(sample_.Length());
           position += step)
        AddSlice(sample_.FindZeroCrossing(std::llrint(position)));
    }
    sample_.Regions.clear();
    // The set is sorted, so the regions come out in the order of their starts.
    for (const std::int64_t position : slicePositions_) {
      TWAVRegion& region = sample_.Regions.emplace_back();
      region.Start = position;
    }
  }

  // 10 ms, or 441 frames at 44100 Hz, but never less than one frame.
  double SliceGap() const { return std::max(std::nearbyint(sample_.MsToFrames(10)), 1.0); }

  void AddSlice(std::int64_t position) {
    const auto gap = static_cast<std::int64_t>(SliceGap());
    // Finds the first slice above position - gap; if it lies below position + gap, the new one is
    // dropped. With a gap of 441 and a slice at 1000, 1440 is refused and 1441 accepted.
    const auto near = slicePositions_.upper_bound(position - gap);
    if (near == slicePositions_.end() || *near >= position + gap) slicePositions_.insert(position);
  }

  TWAVSample& sample_;
  TStream& stream_;
  const int file_;
  std::int64_t dataSize_ = 0;  // from "ds64"
  std::optional<TFileFormat> format_;
  std::unordered_map<std::int32_t, std::size_t> cues_;  // the regions' indices
  std::vector<std::vector<std::byte>> lists_;
  std::vector<std::byte> acid_, slices_;
  std::set<std::int64_t> slicePositions_;
};

}  // namespace

TLoadResult LoadWAVStream(TWAVSample& sample, TStream& stream, int file) {
  return ReadSample(sample, [&] { return Reader(sample, stream, file).Read(true, false); });
}

TLoadResult LoadWAVFile(TWAVSample& sample, StringView fileName) {
  try {
    TBufferedFileStream file(fileName, FileMode::Read);
    TLoadResult result = LoadWAVStream(sample, file, file.Handle());
    if (result == lrUnsupported) {
      // Such files may hold what the Ogg library decodes.
      result = LoadOggSample(sample, fileName);
      // The decoder supplied the frames; the other chunks are read from the same stream, which
      // Read sets back to its start.
      if (result == lrLoaded) ReadWAVInfo(sample, file);
    }
    sample.FileName = fileName;
    return result;
  } catch (const EFileOpenError&) {
    sample.Clear();
    return lrNoFile;
  }
}

TLoadResult ReadWAVInfo(TWAVSample& sample, TStream& stream, bool withoutFrames) {
  try {
    return Reader(sample, stream).Read(false, withoutFrames);
  } catch (const EReadError&) {
    // What was read before the failure stays in the sample.
    return lrDamaged;
  }
}

}  // namespace meshlo
