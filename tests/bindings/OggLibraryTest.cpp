#include "bindings/OggLibrary.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <fstream>
#include <utility>

#include "platform/Progress.h"
#include "support/MakeSound.h"
#include "support/StateBuilder.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;
using state::Number;

TEST(OggLibrary, LoadsAllChannels) {
  const TemporaryFolder folder;
  struct Case {
    const char* Name;
    int Channels;
  };
  for (const Case& c : {Case{"stereo.ogg", 2}, Case{"mono.ogg", 1}, Case{"stereo.flac", 2}, Case{"three.flac", 3}}) {
    SCOPED_TRACE(c.Name);
    constexpr int frames = 44100;
    MakeSound(folder.Path() / c.Name, c.Channels, frames, "A tone");
    const auto check = [&](const OggSound& sound) {
      EXPECT_EQ(sound.SampleRate, 44100);
      EXPECT_EQ(sound.Channels, c.Channels);
      EXPECT_EQ(sound.Frames, frames);
      EXPECT_EQ(sound.Title, u"A tone");
      EXPECT_EQ(sound.Comment, u"");
      for (int channel = 0; channel < std::min(sound.Channels, 2); ++channel) {
        EXPECT_NEAR(ToneLevel({sound.Samples[channel], frames}, 1), channel == 0 ? 0.5 : 0.25, 0.01);
        EXPECT_NEAR(sound.Samples[channel][25], channel == 0 ? 0.5 : 0.25, 0.01) << "the first peak of the tone";
      }
      return 17;
    };
    EXPECT_EQ(LoadOggFile(folder.File(ToUtf16(c.Name)), 0, check), 17) << "the result of `take`";
  }
}

/// FFmpeg writes such files when it cuts a sound without encoding it again.
TEST(OggLibrary, LoadsSoundsThatBeginBeforeTimeZero) {
  const TemporaryFolder folder;
  struct Case {
    const char* Name;
    int Start, Frames;
  };
  const Case cases[] = {
      {"vorbis.ogg", -5000, 150000},
      {"late.ogg", -60000, 150000},  // FFmpeg learns the start only after 1 s
      {"short.oga", -5000, 30000},   // FFmpeg never learns the start
  };
  for (const Case& c : cases) {
    MakeSound(folder.Path() / c.Name, 1, c.Frames, "", c.Start);
    const auto check = [&](const OggSound& sound) {
      EXPECT_EQ(sound.Frames, c.Frames);
      return 0;
    };
    EXPECT_EQ(LoadOggFile(folder.File(ToUtf16(c.Name)), 0, check), OggLoaded) << c.Name;
  }
}

TEST(OggLibrary, LimitsTheLengthAndReportsProgress) {
  const TemporaryFolder folder;
  MakeSound(folder.Path() / "long.flac", 1, 441000);
  int reports = 0, last = 0;
  const ProgressScope progress([&](const void*, std::int32_t value, std::int32_t total) {
    ++reports;
    EXPECT_GT(value, std::exchange(last, value));
    EXPECT_EQ(total, 10000);
  });
  const auto take = [](const OggSound& sound) {
    EXPECT_EQ(sound.Frames, 88200);
    return 0;
  };
  EXPECT_EQ(LoadOggFile(folder.File(u"LONG.flac"), 2, take), OggLoaded) << "in any letter case";
  EXPECT_GT(reports, 5);
}

/// According to its header, a string in the file is a gigabyte long.
TEST(OggLibrary, LimitsTheMemoryForDamagedFiles) {
  const TemporaryFolder folder;
  constexpr std::int32_t claimed = 1 << 30, max = 1 << 28;
  std::ofstream(folder.Path() / "claims.wav", std::ios::binary)
      << "RIFF" << Number(1000) << "WAVELIST" << Number(claimed + 12) << "INFOINAM" << Number(claimed) << "A tone";
  const auto peak = [] {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss * 1024;
  };
  const auto before = peak();
  EXPECT_GT(LoadOggFile(folder.File(u"claims.wav"), 0, [](const OggSound&) { return 0; }), 0);
  EXPECT_LT(peak() - before, max);
}

TEST(OggLibrary, RejectsOtherFiles) {
  const TemporaryFolder folder;
  std::ofstream(folder.Path() / "text.ogg") << "OggS, but only in name";
  const auto never = [](const OggSound&) {
    ADD_FAILURE();
    return 0;
  };
  for (const StringView name : {u"text.ogg", u"missing.ogg", u""})
    EXPECT_GT(LoadOggFile(folder.File(name), 0, never), 0);

  UnloadVorbixLibrary();
  EXPECT_GT(LoadOggFile(folder.File(u"text.ogg"), 0, never), 0) << "the library is bound again";
  EXPECT_TRUE(LoadVorbixLibrary());
}
