/*
 * Builds small WAV files byte by byte, reads them back through the WAV reader and compares the
 * samples. MakeWav supplies a plain header of 44 bytes, and several tests then patch or cut it at
 * fixed offsets, so its layout must not change without them. Other tests cover the writer, the
 * length limit and damaged input.
 */
#include "host/WavFile.h"

#include <gtest/gtest.h>

#include "runtime/Streams.h"
#include "support/Fuzz.h"
#include "support/TemporaryFolder.h"
#include "support/WavSamples.h"

using namespace meshlo;
using namespace meshlo::host;

namespace {

/// Returns a WAV file with one format chunk and one data chunk.
std::vector<std::byte> MakeWav(std::uint16_t tag, std::uint16_t channels, std::uint16_t bits,
                               std::initializer_list<std::uint8_t> data) {
  TMemoryStream file;
  const auto put = [&file](std::string_view text) { file.WriteBuffer(text.data(), std::int64_t(text.size())); };
  put("RIFF");
  // The RIFF size counts all that follows it: 4 bytes for WAVE, 24 for the format chunk and 8 for
  // the data header make 36, plus the samples.
  file.Put(std::uint32_t(36 + data.size()));
  put("WAVEfmt ");
  file.Put(std::uint32_t(16));
  file.Put(tag);
  file.Put(channels);
  file.Put(std::uint32_t(48000));
  file.Put(std::uint32_t(0));
  // Bits are rounded up to whole bytes, so a 12-bit mono frame takes (12 + 7) / 8 = 2 bytes.
  file.Put(std::uint16_t(channels * ((bits + 7) / 8)));
  file.Put(bits);
  put("data");
  file.Put(std::uint32_t(data.size()));
  for (const std::uint8_t byte : data) file.Put(byte);
  return file.Take();
}

}  // namespace

TEST(WavFile, ReadsIntegersOfAllWidths) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  // Mono files yield each value twice, once for each output channel. 8-bit samples are unsigned
  // around 128, so 192 becomes 64 / 128 = 0.5. Wider ones are signed and little-endian: 0x4000 /
  // 32768 = 0.5. The 12 bits sit at the top of their two bytes, which therefore read like 16 bits.
  const struct {
    std::uint16_t Channels, Bits;
    std::initializer_list<std::uint8_t> Data;
    std::vector<float> Expected;
  } cases[] = {
      {1, 8, {0, 192}, {-1, -1, 0.5f, 0.5f}},
      {2, 16, {0, 0x40, 0, 0xC0}, {0.5f, -0.5f}},
      {2, 24, {0, 0, 0x40, 0, 0, 0xC0}, {0.5f, -0.5f}},
      {1, 32, {0, 0, 0, 0x80}, {-1, -1}},
      {1, 12, {0, 0x40}, {0.5f, 0.5f}},
  };
  for (const auto& one : cases) {
    ReplaceFile(path, MakeWav(1, one.Channels, one.Bits, one.Data));
    EXPECT_EQ(ReadSamples(path), one.Expected) << one.Bits;
    EXPECT_EQ(WavReader(ToUtf8(path)).Rate(), 48000);
  }
}

TEST(WavFile, ReplacesInfinities) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  // The two floats are 0x3F800000, which is 1, and 0x7F800000, which is infinity and must become
  // 0.
  ReplaceFile(path, MakeWav(3, 1, 32, {0, 0, 0x80, 0x3F, 0, 0, 0x80, 0x7F}));
  EXPECT_EQ(ReadSamples(path), (std::vector<float>{1, 1, 0, 0}));
}

TEST(WavFile, ReportsTheFullLengthOfATruncatedRecording) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  constexpr std::size_t riffSize = 4, dataSize = 40;
  std::vector<std::byte> file = MakeWav(1, 2, 16, {0, 0x40, 0, 0xC0});
  // Only the data size becomes 0 here. The RIFF size is still set, so the header counts as
  // finished and the chunk as empty.
  std::memset(&file[dataSize], 0, 4);
  ReplaceFile(path, file);
  EXPECT_EQ(WavReader(ToUtf8(path)).Frames(), 0) << "other chunks follow";
  const struct {
    std::uint32_t Size;
    // A frame has 4 bytes, so a size of 12 promises 3 frames although the file holds one. Sizes
    // that cannot be meant as a length fall back to the one frame that is there.
    std::int64_t WholeFrames;
  } cases[] = {{12, 3},
               {0x10000000, 0x4000000},
               // The size is 0 after a crash of the recorder. Programs that write to a pipe, such as FFmpeg, SoX and
               // arecord, write a very large number.
               {0, 1},
               {0xFFFFFFFF, 1},
               {0x7FFFF000, 1},
               {0x80000000, 1}};
  for (const auto& one : cases) {
    std::memset(&file[riffSize], 0, 4);
    std::memcpy(&file[dataSize], &one.Size, 4);
    ReplaceFile(path, file);
    EXPECT_EQ(ReadSamples(path), (std::vector<float>{0.5f, -0.5f}));
    EXPECT_EQ(WavReader(ToUtf8(path)).WholeFrames(), one.WholeFrames) << one.Size;
  }
}

TEST(WavFile, ReadsFilesWithLongSizes) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  TMemoryStream file;
  file.Put(std::as_bytes(std::span("RF64\xFF\xFF\xFF\xFFWAVEds64\x10\0\0\0", 20)));
  file.Put(std::int64_t(0));
  file.Put(std::int64_t(4));  // bytes of samples
  const std::vector<std::byte> rest = MakeWav(1, 2, 16, {0, 0x40, 0, 0xC0});
  // Bytes 12 to 39 of the plain file run from the format chunk to the data tag. The 32-bit size
  // after them is only a filler for the 64-bit one above.
  file.Put(std::span(rest).subspan(12, 28));
  file.Put(UINT32_MAX);
  file.Put(std::span(rest).subspan(44));
  // These 8 bytes would appear as two more frames if the reader went on to the end of the file.
  file.Put(std::int64_t(1));  // another chunk
  ReplaceFile(path, file.Bytes());
  EXPECT_EQ(ReadSamples(path), (std::vector<float>{0.5f, -0.5f}));
}

TEST(WavFile, ReadsWhatItWrites) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  const std::vector<float> samples = {1, -1, 0.25f, 2};
  WriteWav(ToUtf8(path), 96000, 2, [&](TFileStream& file) { file.Put(std::as_bytes(std::span(samples))); });
  EXPECT_EQ(ReadSamples(path), samples);
  EXPECT_EQ(WavReader(ToUtf8(path)).Rate(), 96000);
}

TEST(WavFile, RejectsOtherFormats) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  std::vector<std::byte> wide = MakeWav(1, 1, 24, {0, 0, 0, 64});
  // A 24-bit mono frame should take 3 bytes, so this header contradicts itself.
  wide[32] = std::byte{4};  // bytes per frame
  const std::vector<std::vector<std::byte>> files = {
      {}, MakeWav(1, 6, 16, {}), MakeWav(2, 1, 4, {}), wide, std::vector<std::byte>(100)};
  for (const auto& file : files) {
    ReplaceFile(path, file);
    EXPECT_THROW(WavReader(ToUtf8(path)), Exception);
  }
}

TEST(WavFile, IsLimitedToFourGigabytes) {
  // With two floats, a frame takes 8 bytes, and 2^29 frames make 2^32 bytes, one more than a
  // 32-bit size can express.
  EXPECT_NO_THROW(CheckWavLength("a.wav", (std::int64_t(1) << 29) - 100));
  EXPECT_THROW(CheckWavLength("a.wav", std::int64_t(1) << 29), Exception);
}

TEST(WavFile, SurvivesDamage) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  const std::vector<Bytes> samples = {MakeWav(1, 2, 24, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}),
                                      MakeWav(3, 1, 32, {0, 0, 128, 63, 0, 0, 128, 63})};
  Fuzz(samples, [&](const Bytes& bytes) {
    ReplaceFile(path, bytes);
    // The densest format is 8-bit mono, where one byte gives two output samples. More than that
    // would mean that a damaged size was believed.
    EXPECT_LE(ReadSamples(path).size(), 2 * bytes.size());
  });
}
