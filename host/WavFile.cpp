/*
 * Reads WAV files into stereo floats and writes such floats back as 32-bit float WAV files.
 * ReadWav walks the chunks up to the samples, settles on one of two sample kinds and converts
 * frame by frame, doubling a mono channel. WriteWav builds the whole header first, which it can do
 * because the length is known, and lets ReplaceFile put header and samples in place.
 */
#include "host/WavFile.h"

#include <cstdint>

#include "runtime/Streams.h"

namespace meshlo::host {
namespace {

constexpr std::uint16_t FormatInteger = 1;
constexpr std::uint16_t FormatFloat = 3;
constexpr std::uint16_t FormatExtensible = 0xFFFE;

// Of the files that are written.
constexpr std::uint32_t HeaderSize = 50;  // after the first two words: form type, format and fact chunk, data header
constexpr std::uint32_t FrameSize = 2 * sizeof(float);

// The first letter lands in the lowest byte, so the result equals the four letters read as a
// little-endian number: "RIFF" is 0x46464952.
constexpr std::uint32_t IdOf(const char (&text)[5]) {
  return std::uint32_t(text[0]) | std::uint32_t(text[1]) << 8 | std::uint32_t(text[2]) << 16 |
         std::uint32_t(text[3]) << 24;
}

struct Format {
  std::uint16_t Tag = 0;
  std::uint16_t Channels = 0;
  std::uint32_t Rate = 0;
  std::uint16_t Bits = 0;
};

Format ReadFormat(ByteReader chunk) {
  Format format;
  format.Tag = chunk.Get<std::uint16_t>();
  format.Channels = chunk.Get<std::uint16_t>();
  format.Rate = chunk.Get<std::uint32_t>();
  chunk.Skip(6);  // bytes per second, bytes per frame
  format.Bits = chunk.Get<std::uint16_t>();
  // The real kind stands in the first two bytes of the sub-format identifier. Taking it over here
  // means that later checks only have to know integer and float.
  if (format.Tag == FormatExtensible) {
    chunk.Skip(8);  // size of the extension, valid bits, speaker mask
    format.Tag = chunk.Get<std::uint16_t>();
  }
  return format;
}

/// The value of one little-endian integer sample, scaled to -1..1. Samples of one byte are unsigned.
float IntegerSample(const std::byte* bytes, int width) {
  if (width == 1) return (static_cast<float>(bytes[0]) - 128.0f) / 128.0f;
  std::uint32_t value = 0;
  // Puts the bytes at the upper end of the word, so that the sign bit is in place for every width.
  // The two bytes 00 40 are shifted by 16 and 24 to 0x40000000, which gives 0.5.
  for (int i = 0; i < width; ++i) value |= std::uint32_t(bytes[i]) << (8 * (4 - width + i));
  return static_cast<float>(static_cast<std::int32_t>(value) / 2147483648.0);
}

}  // namespace

Sound ReadWav(const std::string& path) {
  const auto fail = [&path](const char* why) { throw Exception("\"" + path + "\" " + why); };
  TFileStream file(ToUtf16(path), FileMode::Read);
  std::uint32_t mark = 0;
  file.Read(&mark, sizeof mark);
  if (mark != IdOf("RIFF")) fail("is no WAV file.");  // nor is it read into memory
  const std::vector<std::byte> rest = file.ReadRest();
  ByteReader reader(rest);
  // Positions count from behind the first word, and the form's size counts from behind the size
  // itself, hence the 4. A size that was left at 0 gives 4, which lies before any chunk; that is
  // how an unfinished file is told from one with a truly empty data chunk in front of others.
  const std::uint64_t formEnd = sizeof mark + std::uint64_t(reader.Get<std::uint32_t>());
  if (reader.Get<std::uint32_t>() != IdOf("WAVE")) fail("is no WAV file.");

  Format format;
  std::span<const std::byte> data;
  bool found = false;
  while (!found && reader.Remaining() >= 8) {
    const auto id = reader.Get<std::uint32_t>();
    std::uint64_t size = reader.Get<std::uint32_t>();
    // A recorder that was cut off never came back to fill in the sizes.
    if (id == IdOf("data") && size == 0 && formEnd <= reader.Position()) size = reader.Remaining();
    // A chunk that claims more than the file has is cut to what is there.
    const auto body = reader.Take(std::min<std::uint64_t>(size, reader.Remaining()));
    // Chunks start at even offsets, and the filling byte is not part of the size.
    if (size % 2 == 1 && !reader.AtEnd()) reader.Skip(1);
    if (id == IdOf("fmt ")) format = ReadFormat(ByteReader(body));
    if (id == IdOf("data")) {
      data = body;
      // Ends the walk, so the format chunk has to come before the samples. Without one the tag is
      // still 0.
      found = true;
    }
  }
  if (!found || format.Tag == 0) fail("holds no samples.");
  if (format.Channels < 1 || format.Channels > 2) fail("is neither mono nor stereo.");
  if (format.Rate < 1 || format.Rate > 1000000) fail("has no valid sample rate.");
  const bool isFloat = format.Tag == FormatFloat && format.Bits == 32;
  const bool isInteger = format.Tag == FormatInteger && format.Bits >= 1 && format.Bits <= 32;
  if (!isFloat && !isInteger) fail("holds samples of a kind that is not read (integers and 32-bit floats are).");

  const std::size_t width = (format.Bits + 7u) / 8u;  // fewer bits stand at the upper end of their bytes
  // An incomplete last frame is dropped: 1000 bytes of 24-bit stereo, 6 to a frame, make 166
  // frames. Channels and width are at least 1 after the checks above.
  const std::size_t frames = data.size() / (width * format.Channels);
  Sound sound;
  sound.Rate = static_cast<int>(format.Rate);
  sound.Samples.resize(2 * frames);
  for (std::size_t i = 0; i < frames; ++i) {
    for (std::size_t channel = 0; channel < 2; ++channel) {
      // For mono the remainder is 0 both times, so left and right get the same sample.
      const std::byte* sample = data.data() + (i * format.Channels + channel % format.Channels) * width;
      float& target = sound.Samples[2 * i + channel];
      if (isFloat) {
        std::memcpy(&target, sample, sizeof target);
      } else {
        target = IntegerSample(sample, static_cast<int>(width));
      }
    }
  }
  return sound;
}

void CheckWavLength(const std::string& path, std::uint64_t frames) {
  // Divides the limit instead of multiplying the frames, which could overflow. The most that
  // passes is 536870905 frames, so the 32-bit sizes in WriteWav hold.
  if (frames > (UINT32_MAX - HeaderSize) / FrameSize)
    throw Exception("\"" + path + "\" would be longer than a WAV file can be.");
}

void WriteWav(const std::string& path, const Sound& sound) {
  CheckWavLength(path, sound.Frames());
  const std::uint64_t bytes = sound.Frames() * FrameSize;
  TMemoryStream header;
  header.Put(IdOf("RIFF"));
  header.Put(static_cast<std::uint32_t>(HeaderSize + bytes));
  header.Put(IdOf("WAVE"));
  header.Put(IdOf("fmt "));
  // 16 bytes of plain format and 2 for the size of an extension, which is 0 below. A change to
  // these chunks has to be matched in HeaderSize.
  header.Put(std::uint32_t(18));
  header.Put(FormatFloat);
  header.Put(std::uint16_t(2));
  header.Put(static_cast<std::uint32_t>(sound.Rate));
  header.Put(static_cast<std::uint32_t>(sound.Rate) * FrameSize);
  header.Put(static_cast<std::uint16_t>(FrameSize));
  header.Put(std::uint16_t(32));
  header.Put(std::uint16_t(0));
  header.Put(IdOf("fact"));
  header.Put(std::uint32_t(4));
  header.Put(static_cast<std::uint32_t>(sound.Frames()));
  header.Put(IdOf("data"));
  header.Put(static_cast<std::uint32_t>(bytes));
  const auto write = [&](TFileStream& file) {
    file.Put(header.Bytes());
    file.Put(std::as_bytes(std::span(sound.Samples)));
  };
  ReplaceFile(ToUtf16(path), write, NameMatch::Exact);
}

}  // namespace meshlo::host
