/*
 * Feeds files to the sample readers and checks the frames, loops, markers and result codes that
 * come back. AIFF files and slice grids are put together byte by byte by small helpers, REX input
 * is a list of numbers for a test library, and the other formats come mostly from MakeSound and
 * the wavpack program. Tests load into the fixture's one Sample, often several times, so a load
 * has to replace what the last one left. Sample.Requests tells the reader beforehand what to take.
 */
#include "audio/SampleImport.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>

#include "audio/AIFFReader.h"
#include "audio/OggReader.h"
#include "audio/REXReader.h"
#include "audio/Samples.h"
#include "audio/SliceGrid.h"
#include "audio/WAVWriter.h"
#include "audio/WavPackReader.h"
#include "bindings/REXLibrary.h"
#include "bindings/SignalLibrary.h"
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

class SampleImport : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(StartSignalLibrary()); }
  static void TearDownTestSuite() { EndSignalLibrary(); }

  TLoadResult LoadAIFF(const std::string& file) {
    TMemoryStream stream(std::as_bytes(std::span(file)));
    return LoadAIFFStream(Sample, stream);
  }
  /// Returns "start name" for each region.
  std::vector<std::string> Shown() const {
    std::vector<std::string> shown;
    for (const TWAVRegion& region : Sample.Regions) {
      shown.push_back(std::to_string(region.Start) + " " + ToUtf8(region.Name));
    }
    return shown;
  }

  TemporaryFolder Folder;
  TWAVSample Sample;
};

// Number gives the lowest byte first, while AIFF stores the highest first, so Word(1) is 00 01.
template <class T>
std::string Big(T value) {
  std::string bytes = Number(value);
  std::ranges::reverse(bytes);
  return bytes;
}
std::string Word(int value) { return Big(static_cast<std::uint16_t>(value)); }
// The size leaves out the zero that pads odd data. The text "odd" has size 3 but takes 4 bytes.
std::string Chunk(const std::string& id, const std::string& data) {
  return id + Big(std::uint32_t(data.size())) + data + Zeros(data.size() % 2);
}
std::string Form(const std::string& chunks, const std::string& type = "AIFF") { return Chunk("FORM", type + chunks); }
/// Returns the format chunk of a sound at 44100 Hz.
std::string Format(int channels, int frames, int bits, const std::string& packing = "") {
  // The rate is an 80-bit float. Its exponent 0x400E stands for 2^15, and its mantissa starts with
  // 0xAC44, which is 44100.
  return Chunk("COMM",
               Word(channels) + Big(std::uint32_t(frames)) + Word(bits) + "\x40\x0E\xAC\x44" + Zeros(6) + packing);
}
// The frames begin `offset` bytes after the chunk's two header fields. These filler bytes count
// towards the chunk size.
std::string Sound(const std::string& data, int offset = 0) {
  return Chunk("SSND", Big(std::uint32_t(offset)) + Zeros(4 + std::size_t(offset)) + data);
}

// Returns a sound of 100 frames with all the extra information that the reader takes. The
// instrument chunk names markers 1 and 2 as the ends of its loop and comes before the marker
// chunk, so the loop can be worked out only when both have been read.
std::string Rich() {
  const auto marker = [](int id, int position, const std::string& name) {
    // The length byte and the name are padded to an even size: "begin" takes 6 bytes and an empty
    // name 2.
    return Word(id) + Big(std::uint32_t(position)) + char(name.size()) + name + Zeros(1 - name.size() % 2);
  };
  return Form(Chunk("NAME", "odd") + Format(1, 100, 16) + Sound(std::string(200, '\1')) +
              Chunk("INST", std::string("\x30\xFE\1\x60\2\x70", 6) + Word(0) + Word(1) + Word(1) + Word(2) + Zeros(6)) +
              Chunk("MARK", Word(4) + marker(1, 20, "begin") + marker(2, 80, "") + marker(3, 50, "verse") +
                                marker(4, 10, "two")) +
              Chunk("basc", Zeros(4) + Big(8u) + Zeros(8) + Word(1)) +
              Chunk("trns", Zeros(74) + Word(1) + Zeros(4) + Big(33u) + Zeros(16)));
}

// Needs the wavpack program; -y lets a later round replace the file of an earlier one. A failed
// assertion leaves only this function, and the calling test goes on.
void Pack(const std::string& wav, const std::string& packed) {
  ASSERT_EQ(RunProgram("wavpack -q -y " + Quoted(wav) + " -o " + Quoted(packed)).Code, 0);
}

// Positions are stored last one first, each combined with the square of the key by exclusive or.
// With key 7, position 22050 is stored as 49 ^ 22050 = 22035. The square wraps at 32 bits.
std::string Grid(std::uint32_t key, const std::vector<std::uint32_t>& positions,
                 const std::vector<std::string>& names) {
  std::string grid = Number(51) + "Zero-X Grid" + Zeros(16) + Number(133.0) + Zeros(8) + Number(key) + Zeros(4) +
                     Zeros(9) + Number(std::uint32_t(positions.size()));
  for (auto position = positions.rbegin(); position != positions.rend(); ++position)
    grid += Number(key * key ^ *position);
  grid += Zeros(5) + Number(std::uint32_t(names.size()));
  for (const std::string& name : names) grid += Number(std::uint32_t(name.size())) + name;
  return grid;
}

}  // namespace

TEST_F(SampleImport, ReadsAIFFValues) {
  // For 8 bits the full level is 127, so 0x7F gives 1 and 0x81 gives -1, while 0x4000 in 16 bits
  // is 0.5. Values of 12 bits fill two bytes from the top and read like 16 bits. With "sowt" the
  // lowest byte comes first. Data with zero bytes needs its length spelled out, or the string
  // would end at the first zero.
  struct {
    int Bits;
    std::string Packing, Data;
    std::vector<float> Values;
  } const cases[] = {
      {8, "", "\x7F\x81", {1, -1}},
      {16, "", std::string("\x40\0\xC0\0", 4), {0.5f, -0.5f}},
      {12, "", std::string("\x40\0\xC0\0", 4), {0.5f, -0.5f}},
      {16, "sowt", std::string("\0\x40\0\xC0", 4), {0.5f, -0.5f}},
      {24, "", "\x7F\xFF\xFF" + std::string("\x80\0\0", 3), {1 - 0x1p-23f, -1}},
      {24, "sowt", "\xFF\xFF\x7F" + std::string("\0\0\x80", 3), {1 - 0x1p-23f, -1}},
      {32, "", std::string("\x40\0\0\0\xC0\0\0\0", 8), {0.5f, -0.5f}},
  };
  for (const auto& [bits, packing, data, values] : cases) {
    SCOPED_TRACE(std::to_string(bits) + packing);
    // The offset of 3 puts the frames at an odd place behind filler that has to be skipped.
    ASSERT_EQ(LoadAIFF(Form(Format(1, 2, bits, packing) + Sound(data, 3), packing.empty() ? "AIFF" : "AIFC")),
              lrLoaded);
    EXPECT_EQ(Sample.SampleRate(), 44100);
    EXPECT_THAT(std::vector({Sample.GetValue(0, 0), Sample.GetValue(1, 0)}), testing::ElementsAreArray(values));
  }
}

TEST_F(SampleImport, ReportsWhyAnAIFFFileCannotBeRead) {
  // lrOtherFormat covers a foreign file and one that lacks a needed chunk. lrUnsupported is for a
  // complete file whose layout is not read, such as one with three channels.
  const std::string sound = Sound("\1\2\3\4");
  EXPECT_EQ(LoadAIFF("RIFF"), lrOtherFormat);
  EXPECT_EQ(LoadAIFF(Form("", "8SVX")), lrOtherFormat);
  EXPECT_EQ(LoadAIFF(Form(sound)), lrOtherFormat) << "no format chunk";
  EXPECT_EQ(LoadAIFF(Form(Format(1, 2, 16))), lrOtherFormat) << "no sound chunk";
  EXPECT_EQ(LoadAIFF(Form(Format(1, 2, 16, "NONE") + sound, "AIFC")), lrUnsupported);
  EXPECT_EQ(LoadAIFF(Form(Format(3, 1, 8) + sound)), lrUnsupported);
  EXPECT_EQ(LoadAIFF(Form(Format(1, 0, 16) + sound)), lrNoFrames);
  EXPECT_EQ(LoadAIFFFile(Sample, u"/missing.aiff"), lrNoFile);
  // A truncated file has fewer frames.
  EXPECT_EQ(LoadAIFF(Form(Format(1, 1000000000, 16) + sound).substr(0, 12 + 26 + 16 + 3)), lrLoaded);
  // The headers take 12 + 26 + 16 bytes, and 3 bytes of data are left. That is one whole frame of
  // 2 bytes; the length follows the data and not the billion frames in the header.
  EXPECT_EQ(Sample.Length(), 1);
}

TEST_F(SampleImport, ReadsTheInformationInAIFFFiles) {
  ASSERT_EQ(LoadAIFF(Rich()), lrLoaded);
  EXPECT_EQ(Sample.Name, u"odd");
  // The instrument chunk has single bytes: 0x30 is 48, 0xFE is -2 as a signed byte, 0x60 is 96 and
  // 0x70 is 112.
  EXPECT_EQ(Sample.RootNote, 48);
  EXPECT_EQ(Sample.FineTune, -2);
  EXPECT_EQ(Sample.LowNote, 1);
  EXPECT_EQ(Sample.HighNote, 96);
  EXPECT_EQ(Sample.HighVelocity, 112);
  EXPECT_EQ(Sample.Loop.Start, 20);
  EXPECT_EQ(Sample.Loop.End, 79) << "the marker follows this frame";
  EXPECT_TRUE(Sample.IsLoop);
  EXPECT_NEAR(Sample.BeatsOf(100, Sample.Tempo), 8, 1e-9);
  // Markers 1 and 2 are used up by the loop. The others are sorted by position, although "verse"
  // comes first in the file.
  EXPECT_THAT(Shown(), ElementsAre("10 two", "50 verse"));
  // The slice at frame 33 is from the trns chunk and is left out unless it is asked for.
  Sample.Requests.ReadSlices = true;
  ASSERT_EQ(LoadAIFF(Rich()), lrLoaded);
  EXPECT_THAT(Shown(), ElementsAre("10 two", "33 ", "50 verse"));
  // This turns off the slices too, although nothing has taken back the request for them.
  Sample.Requests.ReadRegions = false;
  ASSERT_EQ(LoadAIFF(Rich()), lrLoaded);
  EXPECT_THAT(Shown(), ElementsAre());
  // A plain sound after a rich one: the loop and the note range of the last load must not stay
  // behind.
  ASSERT_EQ(LoadAIFF(Form(Format(1, 2, 16) + Sound("\1\2\3\4"))), lrLoaded);
  EXPECT_FALSE(Sample.HasLoop());
  EXPECT_EQ(Sample.HighNote, 127) << "no instrument chunk";
}

TEST_F(SampleImport, ReadsWavPackFilesWithTheirMarkers) {
  for (const int bits : {16, 24, 32}) {
    SCOPED_TRACE(bits);
    // Only the 16-bit round uses integers. The 24-bit file is written from floats and is expected
    // to load as floats again.
    TWAVSample sound(2, bits == 16 ? sfInt16 : sfFloat, 100000);
    // Each frame has its value in one channel and zero in the other, so swapped channels would be
    // noticed.
    for (int i = 0; i < 100000; ++i) sound.SetValue(i, i % 2, static_cast<float>(std::sin(i * 0.01) * 0.75));
    // Marker and loop are saved in the WAV file, and wavpack carries them over into its own.
    sound.AddRegion(u"verse", 5000, Marker);
    sound.SetLoop(100, 999);
    sound.SetSampleRate(48000);
    const std::string wav = (Folder.Path() / "sound.wav").string();
    SaveWAVToFile(sound, Folder.File(u"sound.wav"), 0, 99999, bits == 24 ? unsigned{wo24Bit} : 0);
    Pack(wav, (Folder.Path() / "sound.wv").string());
    ASSERT_EQ(LoadWavPackFile(Sample, Folder.File(u"sound.wv")), lrLoaded);
    EXPECT_EQ(Sample.SampleRate(), 48000);
    ASSERT_EQ(Sample.Length(), 100000);
    EXPECT_EQ(Sample.Format(), sound.Format());
    // One step of 24 bits is 2^-23, about 1.19e-7, so a value may be off by a single step.
    for (int i = 0; i < 100000; ++i) ASSERT_NEAR(Sample.GetValue(i, i % 2), sound.GetValue(i, i % 2), 1.2e-7) << i;
    EXPECT_THAT(Shown(), ElementsAre("5000 verse"));
    EXPECT_EQ(Sample.Loop.End, 999);
  }
}

TEST_F(SampleImport, ReadsTwoChannelsOfMultichannelWavPackFiles) {
  MakeSound((Folder.Path() / "surround.wav").string(), 6, 70000);
  Pack((Folder.Path() / "surround.wav").string(), (Folder.Path() / "surround.wv").string());
  ASSERT_EQ(LoadWavPackFile(Sample, Folder.File(u"surround.wv")), lrLoaded);
  ASSERT_EQ(Sample.Length(), 70000);
  // One frame lies near each end of the sound. The two channels differ in level, so mixing or
  // swapping them would show.
  for (const int frame : {25, 69925}) {  // at a peak of the tone
    EXPECT_NEAR(Sample.GetValue(frame, 0), 0.5, 0.01);
    EXPECT_NEAR(Sample.GetValue(frame, 1), 0.25, 0.01);
  }
}

TEST_F(SampleImport, ChoosesTheReaderByTheExtension) {
  for (const std::string ending : {"wav", "WAV", "aiff", "Aif", "wv", "mp3", "ogg", "flac", "m4a"}) {
    SCOPED_TRACE(ending);
    const std::string file = (Folder.Path() / "sound.").string() + ending;
    if (ending == "wv") {
      MakeSound(file + ".wav", 2, 30000);
      Pack(file + ".wav", file);
    } else {
      MakeSound(file, 2, 30000);
    }
    // The spaces around the name are dropped, and FileName is stored without them.
    ASSERT_EQ(LoadSampleFile(Sample, u" " + ToUtf16(file) + u" "), lrLoaded);
    // Encoders for lossy formats can pad the sound, so the length may be off by a tenth.
    EXPECT_NEAR(static_cast<double>(Sample.Length()), 30000, 3000);
    EXPECT_EQ(Sample.FileName, ToUtf16(file));
    std::vector<float> values(60000);
    Sample.ReadFloats(0, 30000, 2, values.data());
    EXPECT_NEAR(ToneLevel(values, 2), 0.5, 0.05);
  }
  // If the reader for the extension fails, another decoder is tried.
  MakeSound((Folder.Path() / "inside.flac").string(), 1, 3000);
  std::filesystem::rename(Folder.Path() / "inside.flac", Folder.Path() / "inside.wav");
  EXPECT_EQ(LoadSampleFile(Sample, Folder.File(u"inside.wav")), lrLoaded);
  // The data is the same that was just read, but an unknown ending is refused without trying a
  // decoder on it. The sample from the load before is emptied.
  std::filesystem::rename(Folder.Path() / "inside.wav", Folder.Path() / "inside.xyz");
  EXPECT_EQ(LoadSampleFile(Sample, Folder.File(u"inside.xyz")), lrUnknown);
  EXPECT_TRUE(Sample.IsEmpty());
  EXPECT_NE(LoadSampleFile(Sample, Folder.File(u"missing.mp3")), lrLoaded);
}

TEST_F(SampleImport, RejectsPlaylists) {
  // The sound named by the lists exists, so a decoder that follows playlists would find frames to
  // return.
  MakeSound((Folder.Path() / "part.mp3").string(), 1, 44100);
  for (const std::string list : {"#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\npart.mp3\n#EXT-X-ENDLIST\n",
                                 "ffconcat version 1.0\nfile part.mp3\n"}) {
    ReplaceFile(Folder.File(u"radio.mp3"), std::as_bytes(std::span(list)));
    EXPECT_EQ(LoadSampleFile(Sample, Folder.File(u"radio.mp3")), lrUnknown) << list;
  }
}

TEST_F(SampleImport, ReadsMediaFilesToTheirEnd) {
  // Silence that starts at 320 kbit/s and continues at 32 kbit/s. Judging by its start, the file has a tenth of its
  // real length.
  std::string file;
  for (int i = 0; i < 20; ++i) file += std::string("\xFF\xFB\xE0\0", 4) + Zeros(1040);
  // A block takes 1044 bytes at the high bit rate and 104 at the low one. All 509680 bytes would
  // make about 488 blocks of the first size, but there are 4720, of 1152 frames each.
  for (int i = 0; i < 4700; ++i) file += std::string("\xFF\xFB\x10\0", 4) + Zeros(100);
  ReplaceFile(Folder.File(u"long.mp3"), std::as_bytes(std::span(file)));
  ASSERT_EQ(LoadSampleFile(Sample, Folder.File(u"long.mp3")), lrLoaded);
  EXPECT_NEAR(static_cast<double>(Sample.Length()), 4720 * 1152, 2 * 1152);

  // Two files that were joined. The header still has the length of the first one.
  Bytes joined;
  for (const int frames : {2000000, 44100}) {
    MakeSound((Folder.Path() / "part.mp3").string(), 1, frames);
    const Bytes part = ReadFile(Folder.File(u"part.mp3"));
    joined.insert(joined.end(), part.begin(), part.end());
  }
  ReplaceFile(Folder.File(u"joined.mp3"), joined);
  ASSERT_EQ(LoadSampleFile(Sample, Folder.File(u"joined.mp3")), lrLoaded);
  // The sum is 2000000 + 44100 frames. Each part was encoded by itself and may have its own
  // padding, hence the four blocks of tolerance.
  EXPECT_NEAR(static_cast<double>(Sample.Length()), 2044100, 4 * 1152);
}

TEST_F(SampleImport, ReadsLongRecordingsAtALowRate) {
  // 45 minutes of silence in MP3 blocks of 576 frames at 8000 Hz.
  std::string file;
  // A block of 72 bytes holds 576 frames, so 2.7 MB of file become 21.6 million frames. At 8000 Hz
  // these last 2700 s.
  for (int i = 0; i < 37500; ++i) file += std::string("\xFF\xE3\x18\xC0", 4) + Zeros(68);
  ReplaceFile(Folder.File(u"voice.mp3"), std::as_bytes(std::span(file)));
  ASSERT_EQ(LoadOggSample(Sample, Folder.File(u"voice.mp3")), lrLoaded);
  EXPECT_NEAR(static_cast<double>(Sample.Length()), 37500 * 576, 2 * 576);
}

TEST_F(SampleImport, TakesMarkersFromASliceGrid) {
  MakeSound((Folder.Path() / "beat.mp3").string(), 1, 44100);
  // The grid lies beside the sound under the same name with the ending ZGR, where LoadSampleFile
  // picks it up.
  const auto write = [&](const std::string& grid) {
    ReplaceFile(Folder.File(u"beat.ZGR"), std::as_bytes(std::span(grid)));
  };
  // There are two names for three positions, so the last marker stays without one.
  write(Grid(1234567, {0, 11025, 22050}, {"one", "two"}));
  ASSERT_EQ(LoadSampleFile(Sample, Folder.File(u"beat.mp3")), lrLoaded);
  EXPECT_THAT(Shown(), ElementsAre("0 one", "11025 two", "22050 "));
  EXPECT_EQ(Sample.Regions[1].Text, u"ZGR slice #2");
  EXPECT_EQ(Sample.Tempo, 133);
  EXPECT_TRUE(Sample.IsLoop);
  // The key of 0 is what makes this grid count as the older kind, and no markers are taken from
  // it.
  write(Grid(0, {0, 11025}, {}));
  ASSERT_EQ(LoadSampleFile(Sample, Folder.File(u"beat.mp3")), lrLoaded);
  EXPECT_THAT(Shown(), ElementsAre()) << "an older format";

  Sample = TWAVSample(1, sfInt16, 44100);
  // The grid counts frames at 44100 Hz, so its positions have to be scaled: 22050 * 48000 / 44100
  // = 24000.
  Sample.AdaptToHostRate(48000);
  const std::string grid = Grid(7, {22050}, {});
  ApplySliceGrid(Sample, std::as_bytes(std::span(grid)));
  EXPECT_THAT(Shown(), ElementsAre("24000 "));
}

TEST_F(SampleImport, RejectsFilesWithoutIntactBlocks) {
  const std::string packed = (Folder.Path() / "sound.wv").string();
  MakeSound((Folder.Path() / "sound.wav").string(), 2, 30000);
  Pack((Folder.Path() / "sound.wav").string(), packed);
  const Bytes good = ReadFile(Folder.File(u"sound.wv"));
  const auto load = [&](std::span<const std::byte> file) {
    ReplaceFile(Folder.File(u"sound.wv"), file);
    return LoadSampleFile(Sample, Folder.File(u"sound.wv"));
  };
  // Blocks from older versions have no checksum of their own, only one of the values in them.
  Bytes damaged = good;
  // The stored size leaves out the first 8 bytes of a block. `size` is set in the body before the
  // step to the next block uses it.
  for (std::size_t block = 0, size; block + 32 < damaged.size(); block += size) {
    std::uint32_t rest;
    std::memcpy(&rest, &damaged[block + 4], sizeof rest);
    size = 8 + rest;
    // Clears the flag for the block's own checksum. The 6 bytes at the end that hold it get
    // another type as well, so only the check of the values can notice the damage.
    damaged[block + 27] &= ~std::byte{0x10};
    damaged[block + size - 6] = std::byte{0};  // type of the last part of the block
    if (block == 0) {
      // At this point the first block alone is damaged. The sample must still have its full
      // length, so the lost frames may not shift the later ones.
      damaged[size * 3 / 4] ^= std::byte{0x55};
      EXPECT_EQ(load(damaged), lrLoaded) << "the other blocks are intact";
      EXPECT_EQ(Sample.Length(), 30000);
    } else {
      damaged[block + size * 3 / 4] ^= std::byte{0x55};
    }
  }
  EXPECT_NE(load(damaged), lrLoaded);
  // The first 200 bytes end inside the first block, so not one block is complete.
  EXPECT_NE(load(std::span(good).first(200)), lrLoaded);
  EXPECT_TRUE(Sample.IsEmpty());
}

TEST_F(SampleImport, SurvivesDamagedFiles) {
  const auto bytes = [](const std::string& text) {
    const auto span = std::as_bytes(std::span(text));
    return Bytes(span.begin(), span.end());
  };
  const std::string sound = Sound(std::string(300, '\x55'));
  // Without this request the slices of the trns chunk would be left out of the test.
  Sample.Requests.ReadSlices = true;
  // The starting files are intact, so that the damage reaches the code behind the first checks.
  // Results are ignored: a reader may accept or refuse a file, but it has to return.
  Fuzz({bytes(Rich()), bytes(Form(Format(2, 50, 24) + sound)), bytes(Form(Format(1, 50, 32, "sowt") + sound, "AIFC"))},
       [&](const Bytes& file) {
         TMemoryStream stream{std::span(file)};
         LoadAIFFStream(Sample, stream);
       });
  // Each round gets a new sample, so markers from one damaged grid do not pile up for the next.
  Fuzz({bytes(Grid(99, {0, 20, 30}, {"a", "bc"}))}, [](const Bytes& grid) {
    TWAVSample sample(1, sfInt16, 100);
    ApplySliceGrid(sample, grid);
  });
  MakeSound((Folder.Path() / "sound.wav").string(), 2, 5000);
  Pack((Folder.Path() / "sound.wav").string(), (Folder.Path() / "sound.wv").string());
  Fuzz({ReadFile(Folder.File(u"sound.wv"))}, [&](const Bytes& file) {
    TMemoryStream stream{std::span(file)};
    LoadWavPackStream(Sample, stream);
  });
}

TEST_F(SampleImport, JoinsTheSlicesOfREXLoops) {
  const auto write = [&](const std::string& loop) {
    ReplaceFile(Folder.File(u"loop.rx2"), std::as_bytes(std::span(loop)));
  };
  // For the test library the first number is the channel count, and the others are the lengths of
  // the slices.
  write(Numbers(2, 1000, 0, 500));
  EXPECT_EQ(LoadREXFile(Sample, Folder.File(u"loop.rx2")), lrRefused) << "no library";
  ASSERT_TRUE(InitREX(ToUtf16(TestPluginFile("Rex"))));
  ASSERT_EQ(LoadSampleFile(Sample, Folder.File(u"loop.rx2")), lrLoaded);
  ASSERT_EQ(Sample.Length(), 1500);
  EXPECT_EQ(Sample.GetValue(999, 0), 1);
  EXPECT_EQ(Sample.GetValue(1000, 1), -3);
  // The second slice is empty but keeps its marker, which therefore falls on the same frame as the
  // third.
  EXPECT_THAT(Shown(), ElementsAre("0 ", "1000 ", "1000 "));
  EXPECT_EQ(Sample.Regions[2].Text, u"REX slice #3");
  EXPECT_EQ(Sample.Regions[2].BeatPosition, 2);
  // Each of the three slices lasts one beat, whatever its length in frames.
  EXPECT_NEAR(Sample.BeatsOf(1500, Sample.Tempo), 3, 1e-9);
  EXPECT_EQ(Sample.Comment, u"Created by: Ann\r\nCopyright: \r\nURL: \r\nEmail: \r\n\r\nFree");

  write(Numbers(1, 3));
  ASSERT_EQ(LoadREXFile(Sample, Folder.File(u"loop.rx2")), lrLoaded);
  EXPECT_THAT(ValuesOf(Sample), ElementsAre(1, 1, 1));
  // Two slices of INT32_MAX frames add up to 4294967294, too much for a signed 32-bit number. The
  // load must report this and not wrap around.
  write(Numbers(1, INT32_MAX, INT32_MAX));
  EXPECT_EQ(LoadREXFile(Sample, Folder.File(u"loop.rx2")), lrOutOfMemory);
  write("");
  EXPECT_EQ(LoadREXFile(Sample, Folder.File(u"loop.rx2")), lrRefused);
  // The first check of this test needs to run without a library, so none may be left when the test
  // is repeated.
  UninitREX();
}
