/*
 * Checks the WAV reader and writer against files that are assembled byte by byte, against each
 * other and against another decoder. Chunk, Riff, Format and Extensible build input as strings,
 * which Load passes to LoadWAVStream through a memory stream. Write returns what WriteWAV
 * produces, and Find and FieldAt pick single chunks and numbers from it. WithInfo supplies a
 * sample in which nearly everything that a file can store is set. Tests that need a path, a
 * mapping or the Ogg library work in a temporary folder instead.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "audio/OggReader.h"
#include "audio/SampleImport.h"
#include "audio/Samples.h"
#include "audio/WAVReader.h"
#include "audio/WAVWriter.h"
#include "bindings/Clipboard.h"
#include "bindings/CocoaBridge.h"
#include "bindings/SignalLibrary.h"
#include "platform/MappedFile.h"
#include "runtime/Streams.h"
#include "support/Fuzz.h"
#include "support/MakeSound.h"
#include "support/StateBuilder.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;
using state::Number;
using state::Numbers;
using state::Zeros;
using testing::ElementsAre;

namespace {

constexpr std::int64_t Marker = TWAVRegion::Marker;

class WAVFile : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
  static void TearDownTestSuite() { EndSignalLibrary(); }

  TLoadResult Load(std::string_view file) { return Load(std::as_bytes(std::span(file))); }
  // Each test has a new fixture, but loads within one test share Sample. Its Requests therefore
  // stay in force, and a failed load has to clear what the one before it left.
  TLoadResult Load(std::span<const std::byte> file) {
    TMemoryStream stream(file);
    return LoadWAVStream(Sample, stream);
  }

  TWAVSample Sample;
};

// The replacement for the clipboard function has no captures, so it needs a variable outside the
// test for its result.
TWAVSample pasted;  // loaded from a file whose name the clipboard has received

std::string Chunk(std::string_view id, std::string_view data) {
  // The size excludes the padding to an even length. Data of "123" gives a size of 3 but a chunk
  // of 12 bytes.
  return std::string(id) + Number(std::uint32_t(data.size())) + std::string(data) + Zeros(data.size() % 2);
}
std::string Riff(std::string_view chunks) {
  // The size counts "WAVE" and the chunks, which is 8 bytes less than the file.
  return "RIFF" + Number(std::uint32_t(4 + chunks.size())) + "WAVE" + std::string(chunks);
}
std::string Format(int tag, int channels, int bits, int rate = 44100) {
  // The bytes per second are left at 0, so the tests also show that the reader does without them.
  // The bytes per frame are rounded up to whole bytes per value: 20 bits take 3.
  return Chunk("fmt ", Numbers(std::uint16_t(tag), std::uint16_t(channels), std::uint32_t(rate), std::uint32_t(0),
                               std::uint16_t(channels * ((bits + 7) / 8)), std::uint16_t(bits)));
}
std::string Extensible(int tag, int channels, int bits) {
  // Dropping the first 8 bytes removes the inner chunk's id and size. The real tag is in the first
  // two bytes of the 16 that identify the format. The constant after it contains zeros, so it
  // needs an explicit length.
  return Chunk("fmt ", Format(0xFFFE, channels, bits).substr(8) + Numbers(std::uint16_t(22), std::uint16_t(bits), 3) +
                           Number(std::uint16_t(tag)) + std::string("\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71", 14));
}
/// Returns a data chunk with silence in 8 bits.
std::string Silence(int seconds) { return Chunk("data", std::string(std::size_t(44100 * seconds), '\x80')); }

Bytes Write(const TWAVSample& sample, std::int64_t first, std::int64_t last, unsigned options = 0) {
  TMemoryStream stream;
  WriteWAV(sample, stream, first, last, options);
  return stream.Take();
}

/// Returns the data of a chunk, which may be inside a LIST, as text.
std::string Find(const Bytes& file, std::string_view id) {
  const std::string text(reinterpret_cast<const char*>(file.data()), file.size());
  // The search skips the file header and takes the first match, whether or not a chunk begins
  // there. The id must therefore not occur earlier by chance, for example among the frames.
  const std::size_t at = text.find(id, 12);
  if (at == std::string::npos) return "missing";
  std::uint32_t size;
  std::memcpy(&size, &text[at + 4], sizeof size);
  return text.substr(at + 8, size);
}
template <class T>
T FieldAt(const std::string& data, std::size_t at) {
  // Fields can be at any address, so the bytes are copied rather than read through a cast pointer.
  // The data must reach at least to the end of the field.
  T value{};
  std::memcpy(&value, data.data() + at, sizeof value);
  return value;
}

TWAVSample WithInfo() {
  TWAVSample sample(2, sfInt16, 1000);
  // Even frames have sound on the left only and odd ones on the right only, so swapped or mixed
  // channels are noticed.
  for (int i = 0; i < 1000; ++i) sample.SetValue(i, i % 2, static_cast<float>(i) / 1000);
  sample.Name = u"Größe";
  sample.Comment = u"odd";
  sample.SetLoop(100, 899);
  sample.Loop.Name = u"round";
  sample.FineTune = 30;
  sample.RootNote = 50;
  sample.LowNote = 10, sample.HighNote = 90;
  sample.LowVelocity = 1, sample.HighVelocity = 100;
  sample.Tempo = 123.5;
  sample.IsLoop = true;
  sample.AddRegion(u"marker", 10, Marker);
  sample.AddRegion(u"", 20, 29);
  sample.AddRegion(u"", 500, Marker);
  sample.Regions[0].TriggerNote = 64;
  sample.Regions[0].Text = u"a note";
  sample.Regions[1].Kind = rkTrack;
  sample.Regions[2].Kind = rkDownbeat;
  return sample;
}

auto Shown(const TWAVRegion& region) {
  return std::tuple(region.Start, region.End, int(region.Kind), region.TriggerNote, ToUtf8(region.Name + region.Text));
}

}  // namespace

TEST_F(WAVFile, WritesTheExpectedChunks) {
  // The last frame of 99 is beyond the end and is limited to the three frames that exist. The JUNK
  // chunk is as large as the ds64 chunk that takes its place in files beyond 4 GB, so the frames
  // begin at the same offset in both.
  const Bytes file = Write(Integers(2, {1, 2, 3, 4, 5, 6}), 0, 99, woOnlyFrames);
  const std::string expected =
      "RIFF" + Number(84) + "WAVEJUNK" + Number(28) + Zeros(28) + "fmt " + Number(16) +
      Numbers(std::uint16_t(1), std::uint16_t(2), 44100, 176400, std::uint16_t(4), std::uint16_t(16)) + "data" +
      Number(12) +
      Numbers(std::uint16_t(1), std::uint16_t(2), std::uint16_t(3), std::uint16_t(4), std::uint16_t(5),
              std::uint16_t(6));
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(file.data()), file.size()), expected);

  // Floats keep values above 1, and the fact chunk gives the number of frames written, not that of
  // the whole sample.
  const Bytes floats = Write(Floats(1, {0.5f, 1, 2}), 1, 2);
  EXPECT_EQ(Find(floats, "fact"), Number(2));
  EXPECT_EQ(Find(floats, "data"), Numbers(1.0f, 2.0f));
  // In 24 bits the 2 is limited to the greatest value, and 0x1p-23 is the smallest step. The nine
  // bytes of data need one byte of padding.
  const Bytes packed = Write(Floats(1, {-1, 2, 0x1p-23f}), 0, 2, wo24Bit);
  EXPECT_EQ(Find(packed, "data"), std::string("\0\0\x80\xFF\xFF\x7F\1\0\0", 9));
  EXPECT_EQ(Find(packed, "smpl").size(), 36u) << "found after the padding";
  // Full scale stays full scale. Merely appending a zero byte to 32767 would give 00 FF 7F.
  EXPECT_EQ(Find(Write(Integers(1, {32767}), 0, 0, wo24Bit), "data"), "\xFF\xFF\x7F");
  for (const Bytes& one : {floats, packed}) {
    EXPECT_EQ(FieldAt<std::uint32_t>(std::string(reinterpret_cast<const char*>(one.data()), 8), 4), one.size() - 8);
  }
}

TEST_F(WAVFile, WritesInformationForOtherPrograms) {
  TWAVSample sample = WithInfo();
  // Positions in the file count from the first frame written, so the loop from 100 to 899 becomes
  // 50 to 849. Of the regions at 10, 20 and 500 only the last remains.
  const Bytes file = Write(sample, 50, 949);
  EXPECT_EQ(Find(file, "smpl").substr(36), Numbers(0x20000, 0, 50, 849, 0, 0));
  EXPECT_EQ(Find(file, "cue ").size(), 4u + 24) << "one region begins in the range";
  // The header has 28 bytes and each slice 32, with the position 8 bytes into it. This is the
  // second slice, at 500 - 50.
  EXPECT_EQ(FieldAt<std::int64_t>(Find(file, "strc"), 28 + 32 + 8), 450);
  EXPECT_EQ(Find(file, "tlst"), "missing");
  EXPECT_EQ(Find(Write(sample, 150, 999), "smpl").size(), 36u) << "the loop begins before the range";
  EXPECT_EQ(Find(Write(sample, 0, 999, woNoLoop), "smpl").size(), 36u);
  EXPECT_EQ(Find(Write(sample, 0, 999, woNoSlices), "strc"), "missing");
  EXPECT_EQ(Find(Write(sample, 0, 999, woNoRegions), "cue "), Number(0));

  // The sampler chunk only has cents upwards from 0, so -30 is written as 70 with a note one
  // higher. The instrument chunk has signed cents up to 50, so 80 becomes -20 with a note one
  // lower. Whole semitones go into the note: 250 gives note 58 and 50 cents in both.
  const struct {
    double FineTune;
    std::int32_t SamplerNote;
    double SamplerCents;
    std::string Instrument;
  } tunings[] = {
      {30, 60, 30, "\x3C\x1E"}, {-30, 61, 70, "\x3C\xE2"}, {80, 60, 80, "\x3B\xEC"}, {250, 58, 50, "\x3A\x32"}};
  sample.RootNote = 60;
  for (const auto& one : tunings) {
    sample.FineTune = one.FineTune;
    const Bytes tuned = Write(sample, 0, 999);
    EXPECT_EQ(FieldAt<std::int32_t>(Find(tuned, "smpl"), 12), one.SamplerNote);
    // The cents are stored as a fraction of a semitone in 32 bits, so one cent is 2^32 / 100.
    EXPECT_EQ(FieldAt<std::uint32_t>(Find(tuned, "smpl"), 16), std::nearbyint(one.SamplerCents * 42949672.96));
    EXPECT_EQ(Find(tuned, "inst").substr(0, 2), one.Instrument) << one.FineTune;
  }

  sample = TWAVSample(1, sfInt16, 4 * 44100);
  // The fields are the flags, the number of beats and the tempo. Flag 1 marks a sound that is not
  // a loop, and flag 4 says that the tempo is valid.
  const auto tempo = [&] {
    const std::string acid = Find(Write(sample, 0, 4 * 44100), "acid");
    return std::tuple(FieldAt<int>(acid, 0), FieldAt<int>(acid, 12), FieldAt<float>(acid, 20));
  };
  // Without a tempo, the four seconds count as 8 beats, which is 120 beats per minute.
  EXPECT_EQ(tempo(), std::tuple(1, 8, 0.0f));
  sample.Tempo = 100;
  EXPECT_EQ(tempo(), std::tuple(5, 7, 100.0f)) << "there are 6.67 beats";
  sample.TempoEstimated = sample.IsLoop = true;
  // An estimated tempo is not passed on as a fact, although the number of beats still follows from
  // it.
  EXPECT_EQ(tempo(), std::tuple(0, 7, 0.0f));
  sample.TempoEstimated = false;
  // Sets the tempo at which eight beats end at this frame. If that is close enough to the end of
  // the sample, a reader can derive the tempo from the length and the beats, so it need not be
  // stored.
  const auto endOfBeats = [&](double frame) { sample.Tempo = 8 * 60 * 44100 / frame; };
  endOfBeats(4 * 44100 + 2.4);
  EXPECT_EQ(std::get<0>(tempo()), 0) << "two frames are inaudible";
  endOfBeats(4 * 44100 + 2.6);
  EXPECT_EQ(std::get<0>(tempo()), 4);
}

TEST_F(WAVFile, WritesPartsOfAFile) {
  const TWAVSample sample = WithInfo();
  const Bytes whole = Write(sample, 0, 999);
  const auto from = [&](std::size_t at) { return Bytes(whole.begin() + static_cast<std::ptrdiff_t>(at), whole.end()); };
  const auto dataAt = static_cast<std::size_t>(WAVDataOffset(sample));
  // The first 48 bytes are the 12 of the file header and the 36 of the JUNK chunk.
  EXPECT_EQ(Write(sample, 0, 999, woNoFileHeader), from(48));
  // 1000 stereo frames of 16 bits have 4000 bytes, so only the chunks behind the frames are left.
  EXPECT_EQ(Write(sample, 0, 999, woNoFileHeader | woNoFrames), from(dataAt + 4000));

  // The caller can write the frames itself.
  TMemoryStream stream;
  // The file begins at byte 10 of the stream, which shows that offsets are relative to where the
  // writing started.
  stream.Put(Bytes(10));
  WriteWAV(sample, stream, 0, 999, woHeaderOnly);
  stream.SetPosition(10 + WAVDataOffset(sample, woHeaderOnly));
  sample.WriteData(stream, 0, 999);
  // The two are only equal if the frames fit exactly between the chunks on both sides.
  EXPECT_EQ(Bytes(stream.Bytes().begin() + 10, stream.Bytes().end()), whole);
  const TWAVSample odd = Floats(1, {1, 2, 3});
  EXPECT_EQ(Write(odd, 0, 2, woHeaderOnly | woOnlyFrames).size(), std::size_t(WAVDataOffset(odd, woHeaderOnly)));
}

TEST_F(WAVFile, CopiesToTheClipboardThroughAFile) {
  ASSERT_TRUE(BindQuenloCocoa());
  const TemporaryFolder folder;
  const char* const before = std::getenv("TMPDIR");
  // The text is copied because setenv may invalidate the pointer that getenv returned.
  const std::string restored = before ? before : "";
  ::setenv("TMPDIR", folder.Path().c_str(), 1);
  // Refusing CF_WAVE forces the way through a file, whose name begins 4 bytes into the record. The
  // file is loaded at once, as the clipboard's user would. Until the function is restored below,
  // failures must not leave the test early, or later tests would call this one.
  const auto take = std::exchange(Cocoa.QNClipboardSetData, [](std::uint32_t format, GlobalHandle block) {
    if (format == CF_WAVE) return 0;
    const auto* const record = static_cast<const char*>(Cocoa.QNGlobalLock(block));
    EXPECT_EQ(Cocoa.QNGlobalSize(block), 1032);
    EXPECT_EQ(LoadWAVFile(pasted, ToUtf16(record + 4)), lrLoaded);
    Cocoa.QNGlobalUnlock(block);
    Cocoa.QNGlobalFree(block);  // the clipboard owns the block now
    return 1;
  });
  const TWAVSample sample = Integers(1, {1, 2, 3});
  EXPECT_TRUE(CopyToClipboard(sample, 1, 2));
  EXPECT_EQ(ValuesOf<std::int16_t>(pasted), (std::vector<std::int16_t>{2, 3}));
  EXPECT_EQ(pasted.FileName, folder.File(u"Audio clipboard.wav"));
  Cocoa.QNClipboardSetData = take;
  before ? ::setenv("TMPDIR", restored.c_str(), 1) : ::unsetenv("TMPDIR");
}

TEST_F(WAVFile, ReadsWhatItWrites) {
  TWAVSample sample = WithInfo();
  sample.LoopMode = lmAlternating;
  ASSERT_EQ(Load(Write(sample, 0, 999)), lrLoaded);
  EXPECT_EQ(ValuesOf<std::int16_t>(Sample), ValuesOf<std::int16_t>(sample));
  EXPECT_EQ(Sample.Name, sample.Name);
  EXPECT_EQ(Sample.Comment, sample.Comment);
  EXPECT_EQ(Shown(Sample.Loop), Shown(sample.Loop));
  EXPECT_EQ(Sample.LoopMode, lmAlternating);
  ASSERT_EQ(Sample.Regions.size(), 3u);
  for (std::size_t i = 0; i < 3; ++i) EXPECT_EQ(Shown(Sample.Regions[i]), Shown(sample.Regions[i]));
  // The file holds a rounded fraction of a semitone, so the cents do not come back exactly.
  EXPECT_NEAR(Sample.FineTune, 30, 1e-6);
  EXPECT_THAT((std::vector{Sample.RootNote, Sample.LowNote, Sample.HighNote, Sample.LowVelocity, Sample.HighVelocity}),
              ElementsAre(50, 10, 90, 1, 100));
  EXPECT_EQ(Sample.Tempo, 123.5);
  EXPECT_TRUE(Sample.IsLoop);

  // Without regions the loop must still get its name.
  Sample.Requests.ReadRegions = false;
  ASSERT_EQ(Load(Write(sample, 0, 999)), lrLoaded);
  EXPECT_TRUE(Sample.Regions.empty());
  EXPECT_EQ(Sample.Loop.Name, u"round");

  // The information is read into a sample that already has frames in another format, and these
  // must stay as they are.
  TWAVSample frames(2, sfFloat, 1000);
  TMemoryStream stream(Write(sample, 0, 999));
  EXPECT_EQ(ReadWAVInfo(frames, stream), lrLoaded);
  EXPECT_EQ(frames.Regions.size(), 3u);
  EXPECT_EQ(frames.Format(), sfFloat);
  stream.SetSize(0);
  stream.SetPosition(0);
  // The data chunk claims 123456 bytes, but the next chunk follows its header directly. The last
  // argument of ReadWAVInfo says that the frames are left out, so the reader must not skip them.
  const std::string headOnly =
      Riff(Format(1, 1, 16) + "data" + Number(123456) + Chunk("LIST", "INFO" + Chunk("INAM", "x")));
  stream.WriteBuffer(headOnly.data(), std::int64_t(headOnly.size()));
  EXPECT_EQ(ReadWAVInfo(frames, stream, true), lrLoaded);
  EXPECT_EQ(frames.Name, u"x");
}

TEST_F(WAVFile, WritesFilesThatOtherDecodersRead) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  TWAVSample sample = WithInfo();
  std::vector<float> expected(2000), values(2000);
  sample.ReadFloats(0, 1000, 2, expected.data());
  for (const unsigned options : {0u, unsigned(wo24Bit)}) {
    // The order matters: the sample starts in 16 bits, so turning it into floats afterwards loses
    // nothing.
    for (const TSampleFormat format : {sfInt16, sfFloat}) {
      sample.ChangeFormat(2, format);
      SaveWAVToFile(sample, path, 0, 998, options);
      // Loading through the Ogg library means that an error shared by the writer and the reader
      // here cannot go unnoticed.
      ASSERT_EQ(LoadOggSample(Sample, path), lrLoaded);
      EXPECT_EQ(Sample.Length(), 999);
      EXPECT_EQ(Sample.Name, sample.Name);
      Sample.ReadFloats(0, 1000, 2, values.data());
      // Frame 999 is not in the file, so it must read as silence. Its left value is 0 already.
      expected[2 * 999 + 1] = 0;
      // The tolerance is two steps of a 16-bit value.
      EXPECT_THAT(values, testing::Pointwise(testing::FloatNear(0x1p-14f), expected)) << options << format;
    }
  }
}

TEST_F(WAVFile, ReadsAllSampleFormats) {
  const std::string float16 = Numbers(0.5f, -32768.0f), integer32 = Numbers(0x40000000, -1000);
  // The third byte of the first case is half a frame and is dropped. Values of 20 bits fill the
  // upper part of 3 bytes, and an infinity becomes 0. The last three cases share their tag and
  // width, yet two contain integers and one contains floats in the range of 16-bit values, where
  // 0.5 means 0.5 / 32768.
  const struct {
    std::string Format, Data;
    std::vector<float> Expected;
  } cases[] = {
      {Format(1, 2, 8), "\xC0\x40\x80", {0.5f, -0.5f}},
      {Format(1, 1, 16), Numbers(std::int16_t(16384), std::int16_t(-32768)), {0.5f, -1}},
      {Extensible(1, 2, 16), Numbers(std::int16_t(16384), std::int16_t(-32768)), {0.5f, -1}},
      {Format(1, 2, 24), std::string("\0\0\x80\xFF\xFF\x7F", 6), {-1, 1 - 0x1p-23f}},
      {Extensible(1, 1, 20), std::string("\0\0\x40\0\0\xC0", 6), {0.5f, -0.5f}},
      {Format(3, 1, 32), Numbers(1.5f, HUGE_VALF), {1.5f, 0}},
      {Extensible(3, 2, 32), Numbers(1.5f, -2.0f), {1.5f, -2}},
      {Extensible(1, 2, 32), integer32, {0.5f, -1000 * 0x1p-31f}},
      {Extensible(1, 2, 32), Numbers(0x1000, 0x2000), {0x1000 * 0x1p-31f, 0x2000 * 0x1p-31f}},
      {Format(1, 2, 32), integer32, {0.5f, -1000 * 0x1p-31f}},
      {Format(1, 2, 32), Numbers(0x1000, -1000), {0x1000 * 0x1p-31f, -1000 * 0x1p-31f}},
      {Format(1, 1, 32), float16, {0.5f / 32768, -1}},
  };
  for (int index = 0; const auto& one : cases) {
    SCOPED_TRACE(index++);
    ASSERT_EQ(Load(Riff(one.Format + Chunk("data", one.Data))), lrLoaded);
    std::vector<float> values(static_cast<std::size_t>(Sample.Length() * Sample.Channels()));
    Sample.ReadFloats(0, Sample.Length(), Sample.Channels(), values.data());
    EXPECT_EQ(values, one.Expected);
  }
  // These are six channels, a compressed format, 64-bit floats and a sample rate of 0. The sample
  // from the last successful load must be gone.
  for (const std::string& format : {Format(1, 6, 16), Format(2, 1, 4), Format(3, 1, 64), Format(1, 1, 16, 0)}) {
    EXPECT_EQ(Load(Riff(format + Chunk("data", Zeros(96)))), lrUnsupported);
    EXPECT_TRUE(Sample.IsEmpty());
  }
}

TEST_F(WAVFile, FindsTheFrames) {
  const std::string format = Format(1, 1, 16), frames = Chunk("data", Zeros(8)), header = "RIFF" + Zeros(4) + "WAVE";
  // The file really has 8 bytes of frames, and a correct RIFF size would be 44.
  const auto unsized = [&](std::uint32_t riff, std::uint32_t data) {
    return "RIFF" + Number(riff) + "WAVE" + format + "data" + Number(data) + Zeros(8);
  };
  // A data size of ~0 refers to the 64-bit size in the ds64 chunk.
  const auto rf64 = [&](std::int64_t dataSize, std::uint32_t data) {
    const std::string sizes = Numbers(std::int64_t(0), dataSize, std::int64_t(0), 0);
    return "RF64" + Number(~0u) + "WAVE" + Chunk("ds64", sizes) + format + "data" + Number(data) + Zeros(8);
  };
  // Sizes that are unknown or too large extend the data to the end of the file. A data size of 0
  // counts as unknown if the RIFF size is 0 or ends right behind the data header, at 4 + 24 + 8 =
  // 36. With 52 the file claims to go on after the data, so the chunk really is empty. Data ahead
  // of the format is skipped, and of several data chunks after it the first one counts.
  const struct {
    std::string File;
    TLoadResult Result;
    std::int64_t Length;
  } cases[] = {
      {Riff(format + frames), lrLoaded, 4},
      {Riff(Chunk("odd ", "123") + format + frames), lrLoaded, 4},
      {Riff(frames + format), lrOtherFormat, 0},
      {Riff(frames + format + Chunk("data", "12") + frames), lrLoaded, 1},
      {unsized(0, 0), lrLoaded, 4},
      {unsized(~0u, ~0u), lrLoaded, 4},
      {unsized(100, 100), lrLoaded, 4},
      {unsized(36, 0), lrLoaded, 4},
      {unsized(36, 6), lrLoaded, 3},
      {unsized(52, 0), lrLoaded, 0},
      {rf64(6, ~0u), lrLoaded, 3},
      {rf64(0, ~0u), lrLoaded, 4},
      {rf64(0, 0), lrLoaded, 4},
      {Riff(format), lrOtherFormat, 0},
      {"RIFF", lrOtherFormat, 0},
      {"", lrOtherFormat, 0},
      {std::string(100, 'x'), lrOtherFormat, 0},
  };
  for (const auto& one : cases) {
    EXPECT_EQ(Load(one.File), one.Result) << &one - cases;
    EXPECT_EQ(Sample.Length(), one.Length) << &one - cases;
  }
  EXPECT_EQ(LoadWAVFile(Sample, u"/no/such.wav"), lrNoFile);
  // A folder counts as no file.
  EXPECT_EQ(LoadWAVFile(Sample, u"/tmp"), lrNoFile);
}

TEST_F(WAVFile, ReadsTheTempoInAnyOrderOfChunks) {
  const auto acid = [](std::uint32_t flags, std::uint32_t beats, float tempo) {
    return Chunk("acid", Number(flags) + Zeros(8) + Number(beats) + Zeros(4) + Number(tempo));
  };
  // Without flag 4 the tempo follows from the beats and the length: 8 beats in 4 seconds are 120
  // per minute. In the first case the length is still unknown when the beats are read, so the
  // calculation has to wait. A sound that is not a loop keeps the stored tempo, an impossible
  // tempo is discarded together with the loop, and the first of two chunks counts.
  const struct {
    std::string Chunks;
    double Tempo;
    bool IsLoop;
  } cases[] = {
      {acid(0, 8, 0) + Silence(4), 120, true},
      {Silence(4) + acid(0, 8, 99), 120, true},
      {Silence(4) + acid(4, 8, 99), 99, true},
      {Silence(4) + acid(1, 8, 99), 99, false},
      {Silence(4) + acid(4, 8, -1), 0, false},
      {Silence(4) + acid(4, 8, std::nanf("")), 0, false},
      {Silence(4) + acid(4, 8, 90) + acid(4, 8, 99), 90, true},
  };
  for (const auto& one : cases) {
    ASSERT_EQ(Load(Riff(Format(1, 1, 8) + one.Chunks)), lrLoaded);
    EXPECT_EQ(Sample.Tempo, one.Tempo) << &one - cases;
    EXPECT_EQ(Sample.IsLoop, one.IsLoop) << &one - cases;
  }
}

TEST_F(WAVFile, ReadsLabelsBeforeTheirCues) {
  const std::string labels = Chunk("LIST", "adtl" + Chunk("labl", Number(7) + "verse"));
  // The label belongs to the cue with the same number, 7, and has to be kept until that cue is
  // read. The second cue has a play position of 0 and a frame of 200, and the frame decides.
  const std::string cues = Chunk("cue ", Numbers(2, 7, 100, 0, 0, 0, 100) + Numbers(8, 0, 0, 0, 0, 200));
  ASSERT_EQ(Load(Riff(labels + cues + Format(1, 1, 8) + Silence(1))), lrLoaded);
  ASSERT_EQ(Sample.Regions.size(), 2u);
  EXPECT_EQ(Sample.Regions[0].Name, u"verse");
  EXPECT_EQ(Sample.Regions[1].Start, 200) << "without a playlist";
}

TEST_F(WAVFile, TurnsSlicesIntoMarkers) {
  const auto slice = [](std::uint32_t type, std::int64_t position, float strength) {
    return Numbers(type, 0, position, std::int64_t(0), strength, 0);
  };
  // Of slices less than 441 frames apart, which is 10 ms, only the first remains: 5440 is dropped
  // after 5000, but 5000 stays after 4559. Slices of type 2 also need enough strength, so the one
  // with 49 is dropped. The one at 12100 is stronger than its neighbour but too close to it. The
  // result is sorted.
  const std::string entries = slice(0, 5000, 0) + slice(0, 5440, 0) + slice(2, 5000 - 441, 99) + slice(2, 9000, 49) +
                              slice(2, 12000, 51) + slice(2, 12100, 52);
  const std::string strc = Chunk("strc", Numbers(28, 6, 0, 0, 1, 2, 0) + entries);
  Sample.Requests.ReadSlices = true;
  const auto starts = [this] {
    std::vector<std::int64_t> found;
    for (const TWAVRegion& region : Sample.Regions) found.push_back(region.Start);
    return found;
  };
  ASSERT_EQ(Load(Riff(Format(1, 1, 8) + strc + Silence(1))), lrLoaded);
  EXPECT_THAT(starts(), ElementsAre(5000 - 441, 5000, 12000));
  // At 120 beats per minute a whole note lasts two seconds.
  const std::string acid = Chunk("acid", Number(4) + Zeros(16) + Number(120.0f));
  ASSERT_EQ(Load(Riff(Format(1, 1, 8) + strc + acid + Silence(3))), lrLoaded);
  EXPECT_THAT(starts(), ElementsAre(0, 5000 - 441, 5000, 12000, 88200));
  Sample.Requests.ReadSlices = false;
  ASSERT_EQ(Load(Riff(Format(1, 1, 8) + strc + Silence(1))), lrLoaded);
  EXPECT_TRUE(Sample.Regions.empty());
}

TEST_F(WAVFile, ReplacesInfinitiesInLongFiles) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  TWAVSample sample(2, sfFloat, 100001);
  float next = 0;
  // All values up to 200001 are exact as floats, so each one identifies its own place.
  for (float& value : sample.EditFloats()) value = next++;
  SaveWAVToFile(sample, path, 0, sample.Length() - 1, woOnlyFrames);
  // One value is near the start and the other is the very last, so a check that works in blocks
  // must also cover an incomplete block.
  for (const int damaged : {7, 200001}) {
    TFileStream file(path, FileMode::ReadWrite);
    // The file has no chunks behind the frames, so they can be located from its end.
    file.SetPosition(file.Size() - sample.DataBytes() + damaged * 4);
    file.Put(HUGE_VALF);
    sample.EditFloats()[static_cast<std::size_t>(damaged)] = 0;
  }
  ASSERT_EQ(LoadWAVFile(Sample, path), lrLoaded);
  EXPECT_EQ(ValuesOf<float>(Sample), ValuesOf<float>(sample));
}

TEST_F(WAVFile, MapsTheFileOnRequest) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  const TWAVSample sample = WithInfo();
  SaveWAVToFile(sample, path, 0, 999);
  EXPECT_EQ(LoadWAVFile(Sample, path), lrLoaded);
  EXPECT_EQ(Sample.FileName, path);
  EXPECT_TRUE(Sample.IsResident());
  Sample.Requests.StreamFromDisk = true;
  EXPECT_EQ(LoadWAVFile(Sample, path), lrLoaded);
  EXPECT_FALSE(Sample.IsResident());
  EXPECT_EQ(ValuesOf<std::int16_t>(Sample), ValuesOf<std::int16_t>(sample));
  EXPECT_EQ(Sample.Regions.size(), 3u);
  // Frames of 24 bits have to be converted, so they cannot be used in place and are loaded despite
  // the request.
  SaveWAVToFile(sample, path, 0, 999, wo24Bit);
  EXPECT_EQ(LoadWAVFile(Sample, path), lrLoaded);
  EXPECT_TRUE(Sample.IsResident()) << "the file has another sample format";
}

TEST_F(WAVFile, UsesTheOggLibraryForOtherFormats) {
  const TemporaryFolder folder;
  MakeSound(folder.Path() / "tone.flac", 2, 44100, "A tone");
  EXPECT_EQ(LoadOggSample(Sample, folder.File(u"tone.flac")), lrLoaded);
  EXPECT_EQ(Sample.Length(), 44100);
  EXPECT_EQ(Sample.Name, u"A tone");
  EXPECT_NEAR(Sample.GetPeakLevel(0, 44099), 0.5, 0.02);

  const String path = folder.File(u"a.wav");
  const auto load = [&](const std::string& file) {
    ReplaceFile(path, std::as_bytes(std::span(file)));
    return LoadWAVFile(Sample, path);
  };
  const std::string name = Chunk("LIST", "INFO" + Chunk("INAM", "double"));
  // LoadWAVStream refuses 64-bit floats, but with a path the Ogg library can take over. Infinities
  // are replaced and the name is read in this case too.
  EXPECT_EQ(load(Riff(Format(3, 2, 64) + Chunk("data", Numbers(0.5, -1.0, HUGE_VAL, 1.0)) + name)), lrLoaded);
  EXPECT_EQ(ValuesOf(Sample), (std::vector<float>{0.5f, -1, 0, 1}));
  EXPECT_EQ(Sample.Name, u"double");
  EXPECT_EQ(load(Riff(Format(1, 6, 16) + Chunk("data", Zeros(96)))), lrUnsupported);
  EXPECT_TRUE(Sample.IsEmpty());
}

TEST_F(WAVFile, ReadsTwoOfManyChannels) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  for (const int channels : {9, 12, 32}) {
    // The first two values differ and the rest are silent, so the result shows that the first two
    // channels were taken and not a mix.
    const std::string frame = Numbers(std::int16_t(16384), std::int16_t(-8192)) + Zeros(std::size_t(2 * channels - 4));
    const std::string file = Riff(Format(1, channels, 16) + Chunk("data", frame + frame));
    ReplaceFile(path, std::as_bytes(std::span(file)));
    EXPECT_EQ(LoadSampleFile(Sample, path), lrLoaded) << channels;
    EXPECT_EQ(ValuesOf(Sample), (std::vector<float>{0.5f, -0.25f, 0.5f, -0.25f})) << channels;
  }
}

TEST_F(WAVFile, RejectsFormatsThatDecodersMisread) {
  const TemporaryFolder folder;
  const String path = folder.File(u"a.wav");
  std::string wide = Format(1, 1, 24);
  // One channel of 24 bits needs 3 bytes per frame. With 4 the header contradicts itself.
  wide[8 + 12] = 4;  // bytes per frame
  std::string bigEndian = Riff(Format(1, 1, 16) + Chunk("data", Zeros(96)));
  // Reversing the 4-byte fields and swapping the 2-byte ones turns the header into its big-endian
  // form. The frames are zeros and need no change.
  for (const std::size_t number : {4, 16, 24, 28, 40}) std::reverse(&bigEndian[number], &bigEndian[number + 4]);
  for (const std::size_t number : {20, 22, 32, 34}) std::swap(bigEndian[number], bigEndian[number + 1]);
  bigEndian.replace(0, 4, "RIFX");
  for (const std::string& file : {Riff(wide + Chunk("data", Zeros(96))), bigEndian}) {
    ReplaceFile(path, std::as_bytes(std::span(file)));
    EXPECT_NE(LoadSampleFile(Sample, path), lrLoaded);
  }
}

TEST_F(WAVFile, WritesRF64Beyond4GB) {
  /// A disk that is full when the frames are written.
  class Disk : public TMemoryStream {
   public:
    // Headers are short enough to be kept, while a block of frames reports that nothing was
    // written. The writer turns this into an exception, and the test need not store 4 GB.
    std::int64_t Write(const void* buffer, std::int64_t count) override {
      return count < 1000 ? TMemoryStream::Write(buffer, count) : 0;
    }
  } stream;
  const TemporaryFolder folder;
  TFileStream file(folder.File(u"frames"), FileMode::Create);
  // Setting the size gives the file 4 GB of zeros without writing them.
  file.SetSize(std::int64_t(1) << 32);
  TWAVSample sample(2, sfFloat);
  // 2^29 frames of 8 bytes are 2^32 bytes, one more than a 32-bit size can express.
  sample.MapFrames(std::make_shared<TMappedFile>(file.Handle()), 0, 1 << 29);
  EXPECT_THROW(WriteWAV(sample, stream, 0, sample.Length() - 1, woOnlyFrames), EWriteError);
  const std::string head(reinterpret_cast<const char*>(stream.Bytes().data()), stream.Bytes().size());
  constexpr std::int64_t dataSize = std::int64_t(1) << 32;
  EXPECT_EQ(head.substr(0, 12), "RF64" + Number(~0u) + "WAVE");
  // The chunk is at byte 12, where smaller files have JUNK. The first size is that of the whole
  // file without its first 8 bytes, although the frames never arrived.
  EXPECT_EQ(head.substr(12, 24), "ds64" + Numbers(28, dataSize + std::int64_t(head.size()) - 8, dataSize));
  EXPECT_EQ(head.substr(head.size() - 8), "data" + Number(~0u));
}

TEST_F(WAVFile, SurvivesDamagedFiles) {
  const std::string acid = Chunk("acid", Number(4) + Zeros(16) + Number(120.0f));
  const std::string strc = Chunk("strc", Numbers(28, 1, 0, 0, 1, 2, 3) + Zeros(32));
  std::vector<Bytes> files;
  for (const std::string& file : {Riff(Format(1, 2, 24) + acid + strc + Chunk("data", std::string(600, 'x'))),
                                  Riff(Extensible(1, 1, 32) + strc + Chunk("data", std::string(99, '\xF0'))),
                                  Riff(Format(1, 1, 8) + Chunk("data", "abc") + acid)}) {
    const auto bytes = std::as_bytes(std::span(file));
    files.emplace_back(bytes.begin(), bytes.end());
  }
  TWAVSample sample = WithInfo();
  // The crop also shortens the loop, which had reached to frame 899.
  sample.Crop(0, 600);
  files.push_back(Write(sample, 0, 999));
  sample.ChangeFormat(1, sfFloat);
  files.push_back(Write(sample, 0, 999));
  unsigned round = 0, loaded = 0;
  Fuzz(files, [&](const Bytes& file) {
    ++round;
    // The two periods have no common factor, so regions and slices are requested in all four
    // combinations.
    Sample.Requests = {.ReadRegions = round % 8 < 6, .ReadSlices = round % 3 == 0};
    if (Load(file) != lrLoaded) return;
    ++loaded;
    // Values of 8 bits grow to 16, hence the factor. Memory must depend on the bytes that are
    // present, not on a size that a damaged header claims.
    EXPECT_LE(Sample.DataBytes(), 2 * std::int64_t(file.size()));
    EXPECT_LE(Sample.Regions.size(), file.size());
    EXPECT_TRUE(!Sample.HasLoop() || Sample.Loop.End < Sample.Length());
    for (const TWAVRegion& region : Sample.Regions) EXPECT_LT(region.Start, Sample.Length());
    // Whatever was accepted must also be consistent enough to be written and loaded again.
    const Bytes again = Write(Sample, 0, Sample.Length() - 1);
    EXPECT_EQ(Load(again), lrLoaded);
  });
  // Files that are refused skip the checks above, so the test would pass without checking anything
  // if nearly all were refused.
  EXPECT_GT(loaded, round / 8) << "too few files load for a useful test";
}
