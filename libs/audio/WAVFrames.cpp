#include "audio/WAVFrames.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "audio/SampleReading.h"
#include "audio/WAVChunks.h"
#include "dsp/Kernels.h"
#include "platform/MappedFile.h"

namespace meshlo {
namespace {

using Bytes = std::span<const std::byte>;

/// Returns whether the next `count` values are floats in the range of 16 bits, which some programs write and label as
/// integers. Real integers are easy to tell apart: read as floats, small negative ones are NaNs, and others are huge.
bool AreFloatsOf16Bits(TStream& stream, std::size_t count) {
  constexpr float largest = 131072;
  std::vector<float> block(4096);
  for (; count > 0; count -= block.size()) {
    block.resize(std::min(count, block.size()));
    stream.ReadBuffer(block.data(), static_cast<std::int64_t>(block.size() * sizeof(float)));
    if (!std::ranges::all_of(block, [](float value) { return std::abs(value) <= largest; })) return false;
  }
  return true;
}

std::shared_ptr<TMappedFile> MapFile(int file, std::int64_t minSize) {
  auto mapped = std::make_shared<TMappedFile>(file);
  if (static_cast<std::int64_t>(mapped->Bytes().size()) < minSize) throw EReadError("The file was cut short");
  return mapped;
}

/// Reads floats. Infinities and NaNs become 0, so that they never reach filters or loudspeakers.
void ReadFloats(std::span<std::byte> memory, TStream& stream) {
  constexpr std::size_t blockSize = 1 << 17;
  while (!memory.empty()) {
    const std::span<std::byte> block = memory.first(std::min(blockSize, memory.size()));
    stream.ReadBuffer(block.data(), static_cast<std::int64_t>(block.size()));
    ZeroNonFinite(reinterpret_cast<float*>(block.data()), static_cast<int>(block.size() / sizeof(float)));
    memory = memory.subspan(block.size());
  }
}

void ReadIntegers(std::span<std::byte> memory, const TWAVFormat& format, TStream& stream, std::int64_t position) {
  const bool areFloats =
      format.Bits == 32 && !format.IsExtensible && AreFloatsOf16Bits(stream, memory.size() / sizeof(float));
  stream.SetPosition(position);
  if (format.Bits == 8) {
    ReadValues<1, std::int16_t>(stream, memory,
                                [](std::uint32_t raw) { return static_cast<std::int16_t>((raw >> 16) - 32768); });
  } else if (format.Bits == 16) {
    stream.ReadBuffer(memory.data(), static_cast<std::int64_t>(memory.size()));
  } else if (format.Bits < 32) {
    ReadValues<3, float>(stream, memory, IntegerToFloat);
  } else if (areFloats) {
    ReadValues<4, float>(stream, memory, [](std::uint32_t raw) { return std::bit_cast<float>(raw) / 32768; });
  } else {
    ReadValues<4, float>(stream, memory, IntegerToFloat);
  }
}

}  // namespace

bool TWAVFormat::Supported() const {
  if (Channels < 1 || Channels > 2 || Rate == 0 || FrameSize != Channels * ((Bits + 7) / 8)) return false;
  if (Tag == WaveFloat) return Bits == 32;
  return Tag == WaveInteger && (Bits == 8 || Bits == 16 || Bits == 20 || Bits == 24 || Bits == 32);
}

TWAVFormat ReadWAVFormat(Bytes data) {
  ByteReader reader(data);
  TWAVFormat format;
  format.Tag = reader.Get<std::uint16_t>();
  format.Channels = reader.Get<std::uint16_t>();
  format.Rate = reader.Get<std::uint32_t>();
  reader.Skip(4);  // bytes per second
  format.FrameSize = reader.Get<std::uint16_t>();
  format.Bits = reader.Get<std::uint16_t>();
  format.IsExtensible = format.Tag == WaveExtensible;
  if (format.IsExtensible) {
    // An identifier that begins with one of the other tags. All such identifiers continue with the same bytes.
    constexpr std::array<std::uint8_t, 14> family{0, 0, 0, 0, 0x10, 0, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71};
    reader.Skip(8);
    format.Tag = reader.Get<std::uint16_t>();
    if (!std::ranges::equal(reader.Take(family.size()), std::as_bytes(std::span(family)))) format.Tag = 0;
  }
  return format;
}

std::int64_t WAVDataSize(std::int64_t stated, std::int64_t longSize, std::uint32_t formSize, std::int64_t start) {
  if (stated == SizeElsewhere) return longSize > 0 ? longSize : INT64_MAX;
  // Recorders write the sizes when they stop. After an interruption, the data size is still 0, and the size of the file
  // is unknown or that of the header alone. Otherwise the data is really empty, and other chunks follow.
  const bool isInterrupted = stated == 0 && (formSize == SizeElsewhere || std::int64_t{formSize} + 8 <= start);
  return isInterrupted ? INT64_MAX : stated;
}

void ReadWAVFrames(TWAVSample& sample, const TWAVFormat& format, TStream& stream, int file, std::int64_t position,
                   std::int64_t size) {
  const std::int64_t frames = size / format.FrameSize;
  sample.SetFormat(format.Channels, format.Bits <= 16 ? sfInt16 : sfFloat);
  sample.SetSampleRate(format.Rate);
  const bool isAsInMemory = format.Bits == 16 || format.Tag == WaveFloat;
  if (isAsInMemory && sample.Requests.StreamFromDisk && file >= 0 && position % (format.Bits / 8) == 0)
    return sample.MapFrames(MapFile(file, position + size), position, frames);
  const std::span<std::byte> memory = sample.NewFrames(frames);
  stream.SetPosition(position);
  if (format.Tag == WaveFloat) return ReadFloats(memory, stream);
  ReadIntegers(memory, format, stream, position);
}

}  // namespace meshlo
