/*
 * Walks the chunks of a RIFF or RF64 stream once, fills a sample with the frames and collects what
 * the other chunks say about it. Chunks that stand alone are applied as they come. Text lists,
 * tempo and slices are kept as raw bytes until Finish, because they need regions, loop or tempo
 * from chunks that may follow later. LoadWAVStream and LoadWAVFile read frames and information,
 * while ReadWAVInfo applies only the information to a sample filled by another decoder.
 */
#include "audio/WAVReader.h"

#include <cmath>
#include <optional>
#include <set>
#include <unordered_map>

#include "audio/OggReader.h"
#include "audio/SampleReading.h"
#include "audio/WAVChunks.h"
#include "audio/WAVFrames.h"
#include "platform/BufferedFileStream.h"
#include "platform/WideText.h"

namespace meshlo {
namespace {

using Bytes = std::span<const std::byte>;

/// What to do with the frames in the "data" chunk.
enum class Frames {
  Load,
  // The frames are in the stream and are passed over by their size, so that the chunks behind them
  // are still found.
  Skip,
  Absent  // the chunk states their size, but the stream does not contain them
};

// Serves a single pass over one stream. The members collect state between chunks and are not
// reset, so each load constructs its own reader.
class Reader {
 public:
  /// `file`: the descriptor of the stream, for mapping its frames; -1 if there is none.
  Reader(TWAVSample& sample, TStream& stream, int file = -1) : sample_(sample), stream_(stream), file_(file) {}

  // Returns lrLoaded without frames if they were not asked for. When loading, the result stays
  // lrOtherFormat until a "data" chunk has been read after a "fmt " chunk, so a file that lacks
  // either is reported as another format.
  TLoadResult Read(Frames frames) {
    constexpr std::int64_t headerSize = 12;
    const std::int64_t fileSize = stream_.Size();
    if (fileSize < headerSize) return lrOtherFormat;
    stream_.SetPosition(0);
    const auto id = stream_.Get<std::uint32_t>();
    const auto size = stream_.Get<std::uint32_t>();
    if ((id != ChunkId("RIFF") && id != ChunkId("RF64")) || stream_.Get<std::uint32_t>() != ChunkId("WAVE"))
      return lrOtherFormat;

    TLoadResult result = frames == Frames::Load ? lrOtherFormat : lrLoaded;
    // A chunk needs at least its header of 8 bytes. Fewer bytes at the end of the file are
    // ignored.
    for (std::int64_t position = headerSize; position + 8 <= fileSize;) {
      stream_.SetPosition(position);
      const auto chunk = stream_.Get<std::uint32_t>();
      std::int64_t chunkSize = stream_.Get<std::uint32_t>();
      position += 8;
      if (chunk == ChunkId("data")) {
        // With absent frames the size counts as 0, so the next chunk is expected directly after
        // this header. Otherwise `dataSize_` matters only if "ds64" came before.
        chunkSize = frames == Frames::Absent ? 0 : WAVDataSize(chunkSize, dataSize_, size, position);
      }
      // Sizes can exceed the file: WAVDataSize returns INT64_MAX for frames that fill the rest,
      // and a truncated file states more than it has. The limit also keeps the addition to
      // `position` below from overflowing.
      chunkSize = std::min(chunkSize, fileSize - position);
      if (chunk != ChunkId("data")) {
        // Larger chunks are passed over without allocating memory for them.
        if (chunkSize <= LargestInfo) ReadChunk(chunk, ReadBody(chunkSize));
      } else if (frames == Frames::Load && format_ && result == lrOtherFormat) {
        if (!format_->Supported()) return lrUnsupported;
        ReadWAVFrames(sample_, *format_, stream_, file_, position, chunkSize);
        result = lrLoaded;
      }
      position += chunkSize;
      // Chunks start at even positions. A chunk of 5 bytes at position 20 ends at 25, and the next
      // header is at 26.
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

  void ReadChunk(std::uint32_t id, Bytes data) {
    switch (id) {
      case ChunkId("ds64"): {
        ByteReader reader(data);
        reader.Skip(8);
        dataSize_ = reader.Get<std::int64_t>();
        break;
      }
      case ChunkId("fmt "):
        // The first "fmt " chunk counts, as does the first "acid" chunk below; repeated ones are
        // ignored.
        if (!format_) format_ = ReadWAVFormat(data);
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
        // Labels can precede the cue points they name, so the lists wait for Finish.
        lists_.emplace_back(data.begin(), data.end());
        break;
    }
  }

  // Takes the root note, the fine tuning and the first loop. A chunk between 36 and 59 bytes still
  // gives the notes, but no loop.
  void ReadSampler(Bytes data) {
    constexpr std::size_t shortest = 36, withLoop = 60;
    if (data.size() < shortest) return;
    ByteReader reader(data);
    reader.Skip(12);
    const auto note = reader.Get<std::uint32_t>();
    sample_.RootNote = note <= 127 ? static_cast<std::int32_t>(note) : 60;
    // The field is a fraction of a semitone in units of 2^-32, and the result is in cents:
    // 0x80000000 gives 50.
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
    // Lets ReadListed give the loop its name and text by the same number that labels use for cue
    // points.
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
    // Nothing has been written to the sample yet, so a chunk that is too short changes nothing.
    if (reader.Failed()) return;
    // A fine tuning other than 0 comes from the more precise sampler chunk, so its note and tuning
    // are kept. The limits are taken in either case.
    if (sample_.FineTune == 0) {
      sample_.RootNote = std::min<std::int32_t>(note, 127);
      sample_.FineTune = cents;
    }
    sample_.LowNote = limits[0];
    sample_.HighNote = limits[1];
    sample_.LowVelocity = limits[2];
    sample_.HighVelocity = limits[3];
  }

  // Creates one region per cue point and indexes them by number in `cues_`. Slices read so far are
  // dropped, since ReadSlices would replace these regions.
  void ReadCues(Bytes data) {
    constexpr std::size_t cueSize = 24;
    ByteReader reader(data);
    // The stated number is limited to what the chunk can hold, so a wrong one cannot cause a huge
    // allocation.
    const auto count = std::min<std::size_t>(reader.Get<std::uint32_t>(), reader.Remaining() / cueSize);
    slices_.clear();
    sample_.Regions.assign(count, {});
    cues_.clear();
    for (std::size_t i = 0; i < count; ++i) {
      TWAVRegion& region = sample_.Regions[i];
      region.CueID = reader.Get<std::int32_t>();
      // The position refers to a playlist. Files without a playlist may leave it at 0.
      region.Start = reader.Get<std::int32_t>();
      reader.Skip(12);
      const auto offset = reader.Get<std::int32_t>();
      if (region.Start == 0) region.Start = offset;
      // If a number occurs twice, it keeps referring to the first region.
      cues_.emplace(region.CueID, i);
    }
  }

  // Returns null for an unknown cue point. The pointer is valid only until `Regions` changes its
  // size.
  TWAVRegion* FindRegion(std::int32_t cue) {
    const auto found = cues_.find(cue);
    return found == cues_.end() ? nullptr : &sample_.Regions[found->second];
  }

  void ReadTriggers(Bytes data) {
    ByteReader reader(data);
    reader.Skip(4);  // count
    while (reader.Remaining() >= TriggerEntrySize) {
      const auto id = reader.Get<std::uint32_t>();
      const auto index = reader.Get<std::uint32_t>();
      const auto kind = reader.Get<std::uint32_t>();
      reader.Skip(1);
      const auto note = reader.Get<std::uint8_t>(), status = reader.Get<std::uint8_t>();
      reader.Skip(1);
      const auto end = reader.Get<std::uint32_t>();
      // Entries can have extra data of variable length. It must be skipped before the test below,
      // or the next entry would be read from the wrong place after a `continue`.
      reader.Skip(reader.Get<std::uint32_t>());
      if (id != ChunkId("cue ") || kind != 1 || status != MidiNoteOn || end != 0) continue;
      if (TWAVRegion* region = FindRegion(static_cast<std::int32_t>(index + 1)))
        region->TriggerNote = std::min<std::int32_t>(note, 127);
    }
  }

  void ReadList(Bytes data) {
    ByteReader reader(data);
    reader.Skip(4);  // kind of the list
    while (reader.Remaining() >= 8) {
      const auto id = reader.Get<std::uint32_t>();
      const auto size = std::min<std::size_t>(reader.Get<std::uint32_t>(), reader.Remaining());
      ReadListed(id, reader.Take(size));
      if (size % 2 != 0) reader.Skip(1);
    }
  }

  // INAM and ICMT consist of text alone. The other entries start with the number of a cue point,
  // which is why four bytes are cut off before their text.
  void ReadListed(std::uint32_t id, Bytes data) {
    const auto text = [](Bytes bytes) {
      return AnsiBufToString(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    };
    if (id == ChunkId("INAM")) sample_.Name = text(data);
    if (id == ChunkId("ICMT")) sample_.Comment = text(data);
    ByteReader reader(data);
    const auto cue = reader.Get<std::int32_t>();
    if (reader.Failed()) return;
    TWAVRegion* const region = FindRegion(cue);
    if (id == ChunkId("labl") || id == ChunkId("note")) {
      const auto place = id == ChunkId("labl") ? &TWAVRegion::Name : &TWAVRegion::Text;
      const String content = text(data.subspan(4));
      // A loop and a region can share a number; both then get the text.
      if (sample_.HasLoop() && sample_.Loop.CueID == cue) sample_.Loop.*place = content;
      if (region) region->*place = content;
    } else if (id == ChunkId("ltxt") && region) {
      const auto length = reader.Get<std::uint32_t>();
      const auto purpose = std::ranges::find(RegionPurposes, reader.Get<std::uint32_t>());
      // The end is inclusive: a start of 500 and a length of 100 give 599. Length 0 leaves the
      // region a marker.
      if (length > 0) region->End = region->Start + length - 1;
      region->Kind = purpose == std::end(RegionPurposes) ? rkBeat : TRegionKind(purpose - RegionPurposes);
    }
  }

  /// Evaluates what depends on several chunks, which can be in any order.
  void Finish() {
    // The order matters: the lists need regions and loop, and ReadSlices needs the final tempo for
    // its grid.
    for (const auto& list : lists_) ReadList(list);
    if (!acid_.empty() && sample_.Tempo == 0) ReadTempo();
    // Written as a negation so that NaN is rejected too.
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
    // With one of these flags the stored tempo counts. With none of them, the tempo follows from
    // the number of beats.
    if (flags & (AcidOneShot | AcidStretch | AcidOther)) {
      sample_.Tempo = tempo;
    } else {
      sample_.SetBeats(beats);
    }
    sample_.IsLoop = !(flags & AcidOneShot);
  }

  // Replaces the regions with slices from three sources. AddSlice refuses positions close to
  // earlier ones, so the order sets the priority: slices by the user, then detected ones, then the
  // grid.
  void ReadSlices() {
    ByteReader reader(slices_);
    std::uint32_t header[SliceHeaderSize / 4];
    for (std::uint32_t& field : header) field = reader.Get<std::uint32_t>();
    const auto [headerSize, entryCount, unknown1, unknown2, unknown3, sensitivity, division] = header;
    if (reader.Failed() || headerSize < SliceHeaderSize) return;
    reader.Skip(headerSize - SliceHeaderSize);

    constexpr float thresholds[] = {100000, 100, 50, 25, 12, 6, 3, 2.5f};
    // A higher sensitivity lowers the strength that a detected slice must exceed: 0 demands
    // 100000, 7 demands 2.5, and 50 demands 2.1 - 0.5 = 1.6.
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
      if (type == UserSlice) AddSlice(position);
      if (type == DetectedSlice && strength > threshold) found.push_back(position);
    }
    for (const std::int64_t position : found) AddSlice(position);

    // Slices on a grid of whole notes, half notes, quarter notes ...
    if (sample_.Tempo > 0) {
      // At 44100 Hz and a tempo of 120, a whole note has 88200 frames, and division 2 gives
      // quarter notes of 22050. The limit of 64 keeps the exponent within the range of int.
      const double step =
          std::ldexp(4 * 60 * sample_.SampleRate() / sample_.Tempo, -static_cast<int>(std::min(division, 64u)));
      // A step below the gap yields no grid at all. This also keeps tiny steps from making the
      // loop practically endless.
      for (double position = 0; step >= SliceGap() && position < static_cast<double>(sample_.Length());
           position += step)
        AddSlice(sample_.FindZeroCrossing(std::llrint(position)));
    }
    sample_.Regions.clear();
    for (const std::int64_t position : slicePositions_) {
      TWAVRegion& region = sample_.Regions.emplace_back();
      region.Start = position;
    }
  }

  double SliceGap() const { return std::max(std::nearbyint(sample_.MsToFrames(10)), 1.0); }

  // Adds the position unless a slice is less than the gap away on either side. With a gap of 441
  // and a slice at 1000, 1440 is refused and 1441 is added.
  void AddSlice(std::int64_t position) {
    const auto gap = static_cast<std::int64_t>(SliceGap());
    const auto near = slicePositions_.upper_bound(position - gap);
    if (near == slicePositions_.end() || *near >= position + gap) slicePositions_.insert(position);
  }

  TWAVSample& sample_;
  TStream& stream_;
  const int file_;
  std::int64_t dataSize_ = 0;  // from "ds64"
  std::optional<TWAVFormat> format_;
  std::unordered_map<std::int32_t, std::size_t> cues_;  // region indices by cue point
  std::vector<std::vector<std::byte>> lists_;
  std::vector<std::byte> acid_, slices_;
  std::set<std::int64_t> slicePositions_;
};

}  // namespace

TLoadResult LoadWAVStream(TWAVSample& sample, TStream& stream, int file) {
  return ReadSample(sample, [&] { return Reader(sample, stream, file).Read(Frames::Load); });
}

TLoadResult LoadWAVFile(TWAVSample& sample, StringView fileName) {
  try {
    TBufferedFileStream file(fileName, FileMode::Read);
    TLoadResult result = LoadWAVStream(sample, file, file.Handle());
    if (result == lrUnsupported) {
      // The Ogg library can decode some of these files.
      result = LoadOggSample(sample, fileName);
      if (result == lrLoaded) ReadWAVInfo(sample, file);
    }
    sample.FileName = fileName;
    return result;
  } catch (const EFileOpenError&) {
    sample.Clear();
    return lrNoFile;
  }
}

// Writes directly to the sample, so what was read before an error stays in it when lrDamaged is
// returned.
TLoadResult ReadWAVInfo(TWAVSample& sample, TStream& stream, bool withoutFrames) {
  try {
    return Reader(sample, stream).Read(withoutFrames ? Frames::Absent : Frames::Skip);
  } catch (const EReadError&) {
    return lrDamaged;
  }
}

}  // namespace meshlo
