/*
 * Reads WAV files as interleaved stereo floats, and writes stereo files of 32-bit floats. The
 * WavReader constructor walks the chunks up to the samples, rejects formats that Read cannot
 * convert, and leaves the file positioned at the first sample. Read then continues from there,
 * block by block, and counts down remaining_. WriteWav puts all sizes into the header before the
 * samples, so the number of frames must be known in advance.
 */
#include "host/WavFile.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "audio/WAVChunks.h"
#include "audio/WAVFrames.h"
#include "dsp/Kernels.h"

namespace meshlo::host {
namespace {

constexpr std::int64_t MaxHeaderBytes = 64;  // the most that is needed of any chunk before the samples

// Sizes in the files that are written. The header is everything between the file's first two fields and the samples.
constexpr std::uint32_t HeaderSize = 50;
constexpr std::uint32_t FrameSize = 2 * sizeof(float);

std::int64_t ReadLongDataSize(ByteReader chunk) {
  chunk.Skip(8);  // size of the RIFF form
  // The limit keeps a huge unsigned number from becoming negative in the cast.
  return static_cast<std::int64_t>(std::min<std::uint64_t>(chunk.Get<std::uint64_t>(), INT64_MAX));
}

/// Programs that write to a pipe do not know the size yet, and write roughly the largest 31-bit or 32-bit number.
bool IsPlaceholder(std::int64_t size) {
  constexpr std::uint64_t full = std::uint64_t(1) << 31, near = 1 << 16;
  // True from 65536 below a multiple of 2^31 up to the multiple itself. For 0xFFFFFFFF, the sum
  // modulo 2^31 is 65535, which is within the limit; for 1000 it is 66536, which is not.
  return (static_cast<std::uint64_t>(size) + near) % full <= near;
}

/// Returns one little-endian integer sample, scaled to -1..1. Samples of one byte are unsigned.
float IntegerSample(const std::byte* bytes, int width) {
  if (width == 1) return (static_cast<float>(bytes[0]) - 128.0f) / 128.0f;
  std::uint32_t value = 0;
  // Moves the sample to the top of the 32 bits, so that its sign bit is in place and one divisor
  // fits all widths. The two bytes 00 40 become 0x40000000, which is 0.5.
  for (int i = 0; i < width; ++i) value |= std::uint32_t(bytes[i]) << (8 * (4 - width + i));
  return static_cast<float>(static_cast<std::int32_t>(value) / 2147483648.0);
}

}  // namespace

WavReader::WavReader(const std::string& path) : path_(path), file_(ToUtf16(path), FileMode::Read) {
  const auto fail = [&path](const char* why) { throw Exception("\"" + path + "\" " + why); };
  // At the end of the file the word stays 0, so an empty file fails the test of the form below.
  const auto next = [this] {
    std::uint32_t word = 0;
    file_.Read(&word, sizeof word);
    return word;
  };
  const std::uint32_t form = next();
  const std::uint32_t formSize = next();
  if ((form != ChunkId("RIFF") && form != ChunkId("RF64")) || next() != ChunkId("WAVE")) fail("is not a WAV file.");

  std::optional<TWAVFormat> format;
  std::int64_t longSize = 0;  // size of the samples if 32 bits are not enough for it
  std::int64_t dataSize = -1, wholeSize = 0;
  while (dataSize < 0 && file_.Remaining() >= 8) {
    const std::uint32_t id = next();
    std::int64_t size = next();
    const std::int64_t start = file_.Position(), rest = file_.Remaining();
    if (id == ChunkId("data")) {
      size = WAVDataSize(size, longSize, formSize, start);
      // dataSize is what the file holds, wholeSize what its header promises. If 8000 bytes are
      // promised and 6000 are left, frames of 4 bytes give 1500 frames of 2000.
      dataSize = std::min(size, rest);
      wholeSize = IsPlaceholder(size) ? dataSize : size;
      break;
    }
    // The limit keeps a damaged size from causing a huge allocation.
    const std::vector<std::byte> body = file_.ReadRest(std::min(size, MaxHeaderBytes));
    if (id == ChunkId("fmt ")) format = ReadWAVFormat(body);
    if (id == ChunkId("ds64")) longSize = ReadLongDataSize(ByteReader(body));
    // Chunks start at even offsets, so one of 5 bytes takes up 6. The position is counted from
    // `start` because the body may have been read only in part.
    file_.SetPosition(start + std::min(size + size % 2, rest));
  }
  if (dataSize < 0 || !format) fail("contains no samples.");
  if (format->Channels < 1 || format->Channels > 2) fail("is neither mono nor stereo.");
  if (format->Rate < 1 || format->Rate > 1000000) fail("has no valid sample rate.");
  isFloat_ = format->Tag == WaveFloat && format->Bits == 32;
  const bool isInteger = format->Tag == WaveInteger && format->Bits >= 1 && format->Bits <= 32;
  channels_ = format->Channels;
  // Rounds up to whole bytes: 12 bits take 2, and 24 bits take 3.
  width_ = (format->Bits + 7u) / 8u;  // other bit counts use the upper bits of their bytes
  // Read expects samples without gaps. Stereo samples of 24 bits in 4 bytes each have frames of 8
  // bytes instead of 6, and would be misread.
  const bool isPadded = format->FrameSize > width_ * channels_;
  if (!(isFloat_ || isInteger) || isPadded)
    fail("has an unsupported sample format. Integers and 32-bit floats are supported.");

  rate_ = static_cast<int>(format->Rate);
  const auto frameSize = static_cast<std::int64_t>(width_ * channels_);
  // The checks above rule out 0 channels and 0 bits, so this cannot divide by zero. An incomplete
  // last frame is dropped.
  frames_ = remaining_ = dataSize / frameSize;
  wholeFrames_ = wholeSize / frameSize;
  if (frames_ == 0 && wholeFrames_ > 0) fail("was cut off before its first sample.");
}

// The length of `samples` must be even, because each frame fills two floats.
void WavReader::Read(std::span<float> samples) {
  const std::size_t frameSize = width_ * channels_;
  raw_.resize(frameSize * static_cast<std::size_t>(std::min(remaining_, std::ssize(samples) / 2)));
  // The request never exceeds what the constructor found in the file, so a short read is an error
  // and not the end.
  if (file_.Read(raw_.data(), std::ssize(raw_)) != std::ssize(raw_))
    throw Exception("\"" + path_ + "\" could not be read to the end.");  // for example because the disk was removed
  const std::size_t frames = raw_.size() / frameSize;
  remaining_ -= static_cast<std::int64_t>(frames);
  for (std::size_t i = 0; i < frames; ++i) {
    for (std::size_t channel = 0; channel < 2; ++channel) {
      // In a mono file, channel % 1 is 0 for both sides, so they get the same sample.
      const std::byte* sample = raw_.data() + i * frameSize + channel % channels_ * width_;
      float& target = samples[2 * i + channel];
      if (isFloat_) {
        // The bytes may not be aligned for a float.
        std::memcpy(&target, sample, sizeof target);
      } else {
        target = IntegerSample(sample, static_cast<int>(width_));
      }
    }
  }
  std::ranges::fill(samples.subspan(2 * frames), 0.0f);
  ZeroNonFinite(samples.data(), std::ssize(samples));
}

void CheckWavLength(const std::string& path, std::int64_t frames) {
  // The size in the RIFF field must fit into 32 bits. That allows 536870905 frames, about 3 hours
  // and 6 minutes at 48 kHz.
  if (frames > (UINT32_MAX - HeaderSize) / FrameSize)
    throw Exception("\"" + path + "\" would be too long for a WAV file.");
}

void WriteWav(const std::string& path, int rate, std::int64_t frames, FunctionRef<void(TFileStream&)> write) {
  CheckWavLength(path, frames);
  const auto bytes = static_cast<std::uint32_t>(frames * FrameSize);
  TMemoryStream header;
  header.Put(ChunkId("RIFF"));
  // Counts what follows this field: 4 bytes for WAVE, 26 for the format chunk, 12 for the fact
  // chunk, 8 for the head of the data chunk, and the samples. HeaderSize must change with these
  // chunks.
  header.Put(HeaderSize + bytes);
  header.Put(ChunkId("WAVE"));
  header.Put(ChunkId("fmt "));
  header.Put(std::uint32_t(18));
  header.Put(WaveFloat);
  header.Put(std::uint16_t(2));
  header.Put(static_cast<std::uint32_t>(rate));
  header.Put(static_cast<std::uint32_t>(rate) * FrameSize);
  header.Put(static_cast<std::uint16_t>(FrameSize));
  header.Put(std::uint16_t(32));
  header.Put(std::uint16_t(0));
  header.Put(ChunkId("fact"));
  header.Put(std::uint32_t(4));
  header.Put(static_cast<std::uint32_t>(frames));
  header.Put(ChunkId("data"));
  // Always a multiple of 8, so the chunk needs no padding byte.
  header.Put(bytes);
  const auto fill = [&](TFileStream& file) {
    file.Put(header.Bytes());
    write(file);
  };
  ReplaceFile(ToUtf16(path), fill, NameMatch::Exact);
}

}  // namespace meshlo::host
