/*
 * Decodes generated sound files with the video library and checks the samples, the reported length
 * and the final position. The decoder passes the samples to a callback while it runs, and the test
 * reads them only after it has stopped. The file must be opened before the decoder starts, as a
 * failed opening leaves nothing to run.
 */
#include "bindings/VideoLibrary.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "support/MakeSound.h"
#include "support/TemporaryFolder.h"

using namespace meshlo;

TEST(VideoLibrary, DecodesAudioOnItsOwnThread) {
  ASSERT_TRUE(LoadCVVideoLibrary());
  const TemporaryFolder folder;
  CVVideoDecoder* const decoder = CVVideo_createDecoder();
  for (const auto& [name, channels] : {std::pair("sound.mp3", 2), {"sound.m4a", 2}, {"mono.mp3", 1}}) {
    SCOPED_TRACE(name);
    // At 44100 frames per second, this is exactly 1.5 seconds.
    constexpr std::size_t frames = 66150;
    const std::string path = folder.Path() / name;
    MakeSound(path, channels, frames);

    std::vector<float> sound;
    const auto take = [](void* target, const float* values, std::int32_t count) {
      auto& all = *static_cast<std::vector<float>*>(target);
      // The count is in frames of two values, even for the mono file.
      all.insert(all.end(), values, values + 2 * count);
    };
    CVVideoInfo info;
    ASSERT_EQ(CVVideo_openFile(decoder, &info, {.FileName = path.c_str(), .UserData = &sound, .Audio = take}), 0);
    EXPECT_EQ(info.SampleRate, 44100);
    EXPECT_NEAR(info.Duration, 1.5, 0.05);
    CVVideo_startDecoder(decoder);
    while (CVVideo_isDecoderRunning(decoder)) std::this_thread::yield();
    EXPECT_DOUBLE_EQ(CVVideo_getPlaybackPosition(decoder), 1.5);
    CVVideo_closeFile(decoder);
    ASSERT_EQ(sound.size(), 2 * frames);
    // The MP3 encoder reduces the level by about 5 percent.
    EXPECT_NEAR(ToneLevel(sound, 2), 0.5, 0.03);
    // A mono file must sound equally loud on both sides.
    const double right = channels == 1 ? 0.5 : 0.25;
    // Skipping one value makes every second value one of the right channel.
    EXPECT_NEAR(ToneLevel(std::span(sound).subspan(1), 2), right, right * 0.06);
  }

  CVVideoInfo info;
  EXPECT_NE(CVVideo_openFile(decoder, &info, {.FileName = "missing.mp3"}), 0);
  CVVideo_startDecoder(decoder);
  EXPECT_EQ(CVVideo_isDecoderRunning(decoder), 0);
  CVVideo_destroyDecoder(decoder);
}
