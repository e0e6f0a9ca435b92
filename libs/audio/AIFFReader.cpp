/*
 * Loads AIFF files, and AIFC files with little-endian integers, into a sample with its loop, notes
 * and regions. One Reader serves one load: it walks the chunks and gathers their values in its
 * fields, converts the frames, and then applies what needs the finished sample, such as loop ends
 * given as markers. Chunks may come in any order, so nothing that depends on two of them is worked
 * out during the walk. Numbers are read with the big-endian Get, chunk identifiers with the
 * readers' own.
 */
#include "audio/AIFFReader.h"

#include <cmath>
#include <optional>

#include "audio/SampleReading.h"
#include "audio/WAVChunks.h"
#include "platform/BufferedFileStream.h"
#include "platform/FloatingPoint.h"
#include "platform/WideText.h"

namespace meshlo {
namespace {

/// Reads a big-endian number.
template <class T>
T Get(ByteReader& reader) {
  using Bits = std::make_unsigned_t<T>;
  // Shifts in an unsigned type and converts at the end, so that negative numbers come out right:
  // 01 02 gives 258, FF FE as a signed 16-bit number gives -2.
  Bits value = 0;
  for (const std::byte byte : reader.Take(sizeof(T)))
    value = static_cast<Bits>(value << 8 | std::to_integer<Bits>(byte));
  return static_cast<T>(value);
}

double GetExtended(ByteReader& reader) {
  std::uint8_t value[10] = {};
  const auto bytes = reader.Take(sizeof value);
  // The file has the 80-bit number with its highest byte first, and the conversion is given the
  // lowest first. A rate of 44100 is stored as 40 0E AC 44 and six zeros.
  std::ranges::reverse_copy(bytes, reinterpret_cast<std::byte*>(value));
  return ExtendedToDouble(value);
}

struct TMarker {
  std::uint16_t Id;
  std::int64_t Position;
  String Name;
};

class Reader {
 public:
  Reader(TWAVSample& sample, TStream& stream) : sample_(sample), stream_(stream) {}

  TLoadResult Read() {
    constexpr std::int64_t headerSize = 12;
    const std::int64_t end = stream_.Size();
    if (end < headerSize) return lrOtherFormat;
    stream_.SetPosition(0);
    if (stream_.Get<std::uint32_t>() != ChunkId("FORM")) return lrOtherFormat;
    // The size of the form is passed over; the length of the stream bounds the walk.
    stream_.Get<std::uint32_t>();
    const auto form = stream_.Get<std::uint32_t>();
    if (form != ChunkId("AIFF") && form != ChunkId("AIFC")) return lrOtherFormat;

    for (std::int64_t position = headerSize; position + 8 <= end;) {
      std::byte header[8];
      stream_.SetPosition(position);
      stream_.ReadBuffer(header, sizeof header);
      ByteReader reader(header);
      const auto id = reader.Get<std::uint32_t>();
      std::int64_t size = Get<std::uint32_t>(reader);
      position += 8;
      // Only the place of the sound is noted, as the format may follow later. Its size is cut to
      // the end of the stream, so a truncated recording can still be loaded. The first such chunk
      // counts.
      if (id == ChunkId("SSND") && !soundStart_) {
        size = std::min(size, end - position);
        soundStart_ = position;
        soundSize_ = size;
      } else if (size > end - position) {
        // Any other chunk that runs past the end stops the walk, but what was gathered before it
        // is still used.
        break;
      } else if (size <= LargestInfo) {
        std::vector<std::byte> body(static_cast<std::size_t>(size));
        stream_.ReadBuffer(body.data(), size);
        ReadChunk(id, ByteReader(body));
      }
      // Chunks are filled up to an even length: after one of 5 bytes the next starts 6 bytes on.
      position += size + size % 2;
    }
    if (!hasFormat_ || !soundStart_) return lrOtherFormat;
    if (form == ChunkId("AIFC") && packing_ != ChunkId("sowt")) return lrUnsupported;
    const TLoadResult result = ReadFrames();
    if (result == lrLoaded) Finish();
    return result;
  }

 private:
  void ReadChunk(std::uint32_t id, ByteReader reader) {
    switch (id) {
      case ChunkId("COMM"):
        channels_ = Get<std::uint16_t>(reader);
        frames_ = Get<std::uint32_t>(reader);
        bits_ = Get<std::uint16_t>(reader);
        rate_ = std::nearbyint(GetExtended(reader));
        // Asked before the packing is read, since the chunk of a plain AIFF file ends after the
        // rate and the next read would fail.
        hasFormat_ = !reader.Failed();
        packing_ = reader.Get<std::uint32_t>();
        break;
      case ChunkId("NAME"):
        sample_.Name = Text(reader, reader.Remaining());
        break;
      case ChunkId("INST"):
        ReadInstrument(reader);
        break;
      case ChunkId("MARK"):
        ReadMarkers(reader);
        break;
      case ChunkId("basc"):
        reader.Skip(4);
        beats_ = Get<std::uint32_t>(reader);
        reader.Skip(8);
        // The value 2 marks a sound that is no loop. Finish also wants a number of beats above 0.
        isLoop_ = Get<std::uint16_t>(reader) != 2;
        break;
      case ChunkId("trns"):
        if (sample_.Requests.ReadSlices) ReadTransients(reader);
        break;
    }
  }

  static String Text(ByteReader& reader, std::size_t size) {
    const std::span<const std::byte> text = reader.Take(size);
    return AnsiBufToString(reinterpret_cast<const char*>(text.data()), text.size());
  }

  void ReadInstrument(ByteReader& reader) {
    std::int8_t values[6];
    for (std::int8_t& value : values) value = reader.Get<std::int8_t>();
    reader.Skip(2);  // gain
    const auto loopMode = Get<std::uint16_t>(reader), begin = Get<std::uint16_t>(reader),
               end = Get<std::uint16_t>(reader);
    // Nothing is taken from a chunk that is too short, so the sample never gets half an
    // instrument.
    if (reader.Failed()) return;
    const auto midi = [](std::int8_t value) { return std::max<std::int32_t>(value, 0); };
    sample_.RootNote = midi(values[0]);
    sample_.FineTune = values[1];
    sample_.LowNote = midi(values[2]);
    sample_.HighNote = midi(values[3]);
    sample_.LowVelocity = midi(values[4]);
    sample_.HighVelocity = midi(values[5]);
    // These are identifiers of markers, not positions. They are looked up in Finish, because the
    // markers may come later in the file.
    if (loopMode != 0) loop_ = {begin, end};
    sample_.LoopMode = loopMode == 2 ? lmAlternating : lmForward;
  }

  void ReadMarkers(ByteReader& reader) {
    // Identifier 2, position 4, length byte 1 and a filling byte: a marker with an empty name. A
    // count that claims more than the chunk holds ends the loop early.
    constexpr std::size_t shortest = 8;
    for (auto count = Get<std::uint16_t>(reader); count > 0 && reader.Remaining() >= shortest; --count) {
      TMarker marker{Get<std::uint16_t>(reader), Get<std::uint32_t>(reader), {}};
      const auto length = reader.Get<std::uint8_t>();
      marker.Name = Text(reader, length);
      // The length byte and the text together fill an even number of bytes. A name of 4 letters
      // takes 5 and is followed by a filling byte; one of 3 takes 4 and is not.
      if (length % 2 == 0) reader.Skip(1);
      markers_.push_back(std::move(marker));
    }
  }

  void ReadTransients(ByteReader& reader) {
    constexpr std::size_t headerSize = 74, entrySize = 24;
    reader.Skip(headerSize);
    for (auto count = Get<std::uint16_t>(reader); count > 0 && reader.Remaining() >= entrySize; --count) {
      reader.Skip(4);
      // The position stands 4 bytes into an entry, and the remaining 16 are passed over.
      transients_.push_back(Get<std::uint32_t>(reader));
      reader.Skip(entrySize - 8);
    }
  }

  TLoadResult ReadFrames() {
    const int width = (bits_ + 7) / 8;
    // The condition on the rate is negated as a whole so that it also refuses a rate that is not a
    // number.
    if (channels_ < 1 || channels_ > 2 || width < 1 || width > 4 || !(rate_ >= 1 && rate_ <= 0x1p32))
      return lrUnsupported;
    if (frames_ == 0) return lrNoFrames;
    stream_.SetPosition(*soundStart_);
    std::byte header[4] = {};
    stream_.Read(header, sizeof header);
    ByteReader reader(header);
    // The sound chunk starts with two words, the offset of the first frame and a block size, and
    // the offset counts from behind them. With 16-bit stereo, a chunk of 1008 bytes and offset 0,
    // (1008 - 8) / 4 leaves 250 frames.
    const std::int64_t offset = 8 + std::int64_t{Get<std::uint32_t>(reader)};
    // A truncated file has fewer frames than it claims.
    const std::int64_t frameSize = width * channels_, frames = std::min(frames_, (soundSize_ - offset) / frameSize);
    if (frames <= 0) return lrNoFrames;

    // Has to agree with the types that ReadIntegers writes: 16-bit samples stay integers, all
    // other widths become floats. The format is set before NewFrames is asked for memory.
    sample_.SetFormat(channels_, width == 2 ? sfInt16 : sfFloat);
    sample_.SetSampleRate(rate_);
    const std::span<std::byte> memory = sample_.NewFrames(frames);
    stream_.SetPosition(*soundStart_ + offset);
    if (packing_ == ChunkId("sowt")) {
      ReadIntegers<std::endian::little>(memory, width);
    } else {
      ReadIntegers<std::endian::big>(memory, width);
    }
    return lrLoaded;
  }

  template <std::endian Order>
  void ReadIntegers(std::span<std::byte> memory, int width) {
    if (width == 1) {
      ReadValues<1, float>(stream_, memory, [](std::uint32_t raw) {
        // The sample arrives in the top byte, and the signed shift brings it down with its sign.
        // Dividing by 127 makes the largest value exactly 1, while -128 comes out slightly below
        // -1.
        return static_cast<float>(static_cast<std::int32_t>(raw) >> 24) / 127;
      });
    }
    if (width == 2) {
      ReadValues<2, std::int16_t, Order>(stream_, memory,
                                         [](std::uint32_t raw) { return static_cast<std::int16_t>(raw >> 16); });
    }
    if (width == 3) ReadValues<3, float, Order>(stream_, memory, IntegerToFloat);
    if (width == 4) ReadValues<4, float, Order>(stream_, memory, IntegerToFloat);
  }

  const TMarker* FindMarker(std::uint16_t id) const {
    const auto found = std::ranges::find(markers_, id, &TMarker::Id);
    return found == markers_.end() ? nullptr : &*found;
  }

  void Finish() {
    if (beats_ > 0) sample_.SetBeats(beats_);
    sample_.IsLoop = beats_ > 0 && isLoop_;
    sample_.LoopToEnd = loop_.has_value();
    if (loop_) {
      // Markers are positions between frames. The one at the end follows the last frame of the loop.
      const TMarker *begin = FindMarker(loop_->first), *end = FindMarker(loop_->second);
      // The last frame is one before the end marker: markers at 100 and 200 loop frames 100 to
      // 199. A missing marker is replaced by the start or the end of the sample, whose length is
      // known only after ReadFrames.
      sample_.SetLoop(begin ? begin->Position : 0, (end ? end->Position : sample_.Length()) - 1);
    }
    if (sample_.Requests.ReadRegions) {
      for (const TMarker& marker : markers_) {
        // The markers at the loop's ends have done their work and do not become regions.
        if (loop_ && (marker.Id == loop_->first || marker.Id == loop_->second)) continue;
        AddMarker(marker.Name, marker.Position);
      }
      for (const std::int64_t position : transients_) AddMarker({}, position);
    }
    // Comes last, when the loop and all regions are in place.
    sample_.Validate(TWAVSample::vaNoDuplicates);
  }

  /// Validate sorts the regions later.
  void AddMarker(StringView name, std::int64_t position) {
    TWAVRegion& region = sample_.Regions.emplace_back();
    region.Start = position;
    region.Name = name;
  }

  TWAVSample& sample_;
  TStream& stream_;
  bool hasFormat_ = false;
  int channels_ = 0, bits_ = 0;
  std::int64_t frames_ = 0;
  double rate_ = 0;
  std::uint32_t packing_ = 0;
  // Where the body of the sound chunk starts in the stream; empty until one is found.
  std::optional<std::int64_t> soundStart_;
  std::int64_t soundSize_ = 0;
  std::optional<std::pair<std::uint16_t, std::uint16_t>> loop_;  // identifiers of the markers at its ends
  std::vector<TMarker> markers_;
  std::vector<std::int64_t> transients_;
  std::uint32_t beats_ = 0;
  bool isLoop_ = false;
};

}  // namespace

TLoadResult LoadAIFFStream(TWAVSample& sample, TStream& stream) {
  return ReadSample(sample, [&] { return Reader(sample, stream).Read(); });
}

TLoadResult LoadAIFFFile(TWAVSample& sample, StringView fileName) {
  return ReadSample(sample, [&] {
    // Opened inside the callable, so that a file that does not open reaches ReadSample in the same
    // way as an error while reading.
    TBufferedFileStream file(fileName, FileMode::Read);
    const TLoadResult result = Reader(sample, file).Read();
    sample.FileName = fileName;
    return result;
  });
}

}  // namespace meshlo
