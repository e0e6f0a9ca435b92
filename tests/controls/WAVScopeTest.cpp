/*
 * Draws generated samples into images of 200 by 64 pixels and checks where waves, regions and
 * spectrograms appear. Draw calls the drawing methods directly, while the cache test paints
 * through the control. White on black, or a palette of plain numbers, lets the tests read a level
 * from a single color byte. A parameterized test at the end collects typical scopes on picture
 * sheets at two scales.
 */
#include "controls/WAVScope.h"

#include <cmath>
#include <random>

#include "audio/Samples.h"
#include "support/ControlPictures.h"
#include "support/TemporaryFolder.h"
#include "window/MouseHelp.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

constexpr TPixel Black = 0xFF000000, White = 0xFFFFFFFF;

/// Returns a sample whose values are calculated from frame and channel.
template <class Value>
TWAVSample Sample(int channels, std::int64_t frames, Value value) {
  TWAVSample sample(channels, sfFloat, frames);
  const std::span<float> values = sample.EditFloats();
  for (std::size_t i = 0; i < values.size(); ++i) {
    const auto count = static_cast<std::size_t>(channels);
    // Channels are interleaved: with two of them, index 5 is frame 2 of channel 1.
    values[i] = static_cast<float>(value(static_cast<double>(i / count), static_cast<int>(i % count)));
  }
  return sample;
}

TWAVSample Drums(std::int64_t frames = 88200) {
  // The fixed seed gives the same noise in each call, so pictures drawn from separate calls can be
  // compared.
  std::mt19937 random(3);
  std::uniform_real_distribution<double> noise(-1, 1);
  return Sample(2, frames, [&](double t, int) {
    const double beat = std::fmod(t, 11025);
    return std::exp(-beat / 2500) * (std::sin(400 * std::exp(-beat / 900)) * 0.6 + noise(random) * 0.3);
  });
}

}  // namespace

class WaveformScope : public ToolkitTest {
 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    scope_ = Add<THQWAVScope>({0, 0, 200, 64});
  }
  Owned<TDIB> Draw(TWAVSample& sample, TRect clip = {0, 0, 200, 64}, bool regions = false) {
    Owned<TDIB> image = TDIB::CreateDIB(200, 64);
    image->FillRectAlpha(image->BoundsRect(), Black);
    image->SetClipRect(clip);
    // The scope keeps this pointer after the return, so the sample has to live as long as the
    // scope may draw it.
    scope_->Sample = &sample;
    scope_->DrawWave(*image, {0, 0, 200, 64}, White);
    if (regions) scope_->DrawRegions(*image, {0, 0, 200, 64});
    return image;
  }
  static std::vector<TPixel> Pixels(const Owned<TDIB>& image) {
    return {PixelsAt(image->ScanLine(0)), PixelsAt(image->ScanLine(0)) + 200 * 64};
  }
  static int Brightness(TDIB& image, int x, int y) { return static_cast<int>(image.GetPixel(x, y) & 0xFF); }

  THQWAVScope* scope_ = nullptr;
};

TEST_F(WaveformScope, ShowsTheCacheIfThereIsOne) {
  TWAVSample drums = Drums();
  scope_->Sample = &drums;
  const auto look = [&] {
    Owned<TDIB> image = TDIB::CreateDIB(200, 64);
    image->FillRectAlpha(image->BoundsRect(), Black);
    PaintQuickControlToDIB(scope_, *image, 0, 0);
    return Pixels(image);
  };
  const std::vector<TPixel> painted = look();
  // The cache starts with a single pixel; UpdateScope has to bring it to the size of the scope for
  // the pictures to match.
  scope_->Cache = TDIB::CreateDIB(1, 1);
  scope_->UpdateScope();
  EXPECT_EQ(look(), painted);
  scope_->ClearSample(false);
  EXPECT_EQ(look(), painted) << "unchanged until UpdateScope is called";
  scope_->UpdateScope();
  EXPECT_EQ(look(), std::vector<TPixel>(200 * 64, Black));

  // Without the cache the scope draws directly, so the changed setting shows without a call of
  // UpdateScope.
  scope_->Cache = nullptr;
  scope_->Sample = &drums;
  scope_->Oversample = false;
  EXPECT_NE(look(), painted) << "without oversampling";
}

TEST_F(WaveformScope, ShowsEachFrameOnce) {
  // A pulse in silence. Depending on the length, the scope reads frames, peaks or whole blocks of peaks.
  for (const std::int64_t length : {400, 4000, 100'000, 3'000'000}) {
    for (const double place : {0.0, 0.5, 0.999}) {
      const auto at = static_cast<std::int64_t>(place * static_cast<double>(length));
      TWAVSample sample(1, sfFloat, length);
      sample.SetValue(at, 0, 0.9f);
      scope_->PeakBlockSize = 96;
      const std::vector<TPixel> exact = Pixels(Draw(sample));
      scope_->PeakBlockSize = 0;
      EXPECT_EQ(Pixels(Draw(sample)), exact) << "the same picture without stored peaks";
      scope_->PeakBlockSize = -96;
      const Owned<TDIB> image = Draw(sample);
      int first = -1, last = -1;
      for (int x = 0; x < 200; ++x) {
        // The comma makes both assignments depend on the condition: `first` keeps the first bright
        // column, and `last` moves on to the latest one. Row 20 is above the middle line, where a
        // positive pulse belongs, and row 40 is below it.
        if (Brightness(*image, x, 20) > 40) first = first < 0 ? x : first, last = x;
        EXPECT_TRUE(x == 0 || Brightness(*image, x, 31) > 100) << "the middle line has no gaps";
        EXPECT_EQ(Brightness(*image, x, 40), 0);
      }
      EXPECT_NEAR(first, place * 200, 1) << length;
      EXPECT_NEAR(last, place * 200, 2) << length;
    }
  }
}

TEST_F(WaveformScope, ShowsTheWaitCursorWhileItReadsAFile) {
  const TemporaryFolder folder;
  TWAVSample sample = Mapped(folder.File(u"frames"), 100000);
  static int waits;
  waits = 0;
  SetWaitAnimation([] { return ++waits > 0; }, nullptr);
  Draw(sample);
  Draw(sample);
  EXPECT_EQ(waits, 1) << "the sample keeps its peaks";
}

TEST_F(WaveformScope, PartsLookTheSameAsInTheWholePicture) {
  TWAVSample drums = Drums();
  for (const float threshold : {0.f, 1000.f}) {
    scope_->ResampleThreshold = threshold;
    const Owned<TDIB> whole = Draw(drums), part = Draw(drums, {71, 10, 130, 60});
    for (int x = 71; x < 130; ++x) {
      for (int y = 10; y < 60; ++y) ASSERT_EQ(part->GetPixel(x, y), whole->GetPixel(x, y)) << x << " " << y;
    }
    // Column 70 is just left of the clip rectangle, and row 31 is the middle line, where a leak
    // would show.
    EXPECT_EQ(part->GetPixel(70, 31), Black);
  }
}

TEST_F(WaveformScope, ShowsLoopAndRegions) {
  TWAVSample sample(1, sfInt16, 2000);
  const auto changed = [&](int x, int y) {
    return Draw(sample, {0, 0, 200, 64}, true)->GetPixel(x, y) != Draw(sample)->GetPixel(x, y);
  };
  EXPECT_FALSE(changed(0, 0)) << "no loop";
  // 2000 frames on 200 columns are 10 frames each, so the loop from 500 to 999 covers columns 50
  // to 99.
  sample.SetLoop(500, 999);
  EXPECT_FALSE(changed(49, 50));
  EXPECT_TRUE(changed(50, 50));
  EXPECT_TRUE(changed(70, 50));
  EXPECT_TRUE(changed(99, 50));
  EXPECT_FALSE(changed(100, 50));
  sample.SetLoop(580, 999);
  EXPECT_FALSE(changed(57, 50)) << "no intermediate rounding";
  EXPECT_TRUE(changed(58, 50));
  sample.AddRegion(u"Part", 1500, 1799);
  // The region's ends are at columns 150 and 179. The space between them and the rows farther down
  // look the same as without regions.
  EXPECT_TRUE(changed(150, 0));
  EXPECT_TRUE(changed(179, 0));
  EXPECT_FALSE(changed(165, 0));
  EXPECT_FALSE(changed(150, 20));
  // Drawing a sample without frames just has to return, for example without dividing by its
  // length; no pixels are compared.
  sample.SetLength(0);
  scope_->Sample = &sample;
  Draw(sample, {0, 0, 200, 64}, true);
}

TEST_F(WaveformScope, TheSpectrogramShowsTheFrequencyOfATone) {
  scope_->Spectrogram = std::make_unique<TSpectrogram>();
  // Entry i has the color value i, so Brightness returns the level, from 0 to 100.
  for (int i = 0; i <= 100; ++i) scope_->Spectrogram->Palette.push_back(static_cast<TPixel>(i));
  constexpr double rate = 44100, tone = rate / 8;  // a quarter of the range of the spectrogram
  TWAVSample sample =
      Sample(1, 50'000, [](double t, int) { return t < 25'000 ? std::sin(t * 2 * 3.14159265 * tone / rate) : 0; });
  // The tone fills the first 25,000 frames, which are columns 0 to 99. High frequencies are at the
  // top, so a quarter of the range is near row 63 * 0.75 = 47.
  const Owned<TDIB> image = Draw(sample);
  for (const int x : {20, 50, 80}) {
    int loudest = 0;
    for (int y = 0; y < 64; ++y) loudest = Brightness(*image, x, y) > Brightness(*image, x, loudest) ? y : loudest;
    EXPECT_NEAR(loudest, 63 * 0.75, 1.5);
    EXPECT_NEAR(Brightness(*image, x, loudest), 100, 8) << "full scale";
    EXPECT_LT(Brightness(*image, x, 10), 20);
    EXPECT_EQ(Brightness(*image, 150, loudest), 0) << "silence";
  }
}

TEST_F(WaveformScope, ShortTransformsLocateAClick) {
  TWAVSample click(1, sfFloat, 40'000);
  // Frame 20,000 of 40,000 is column 100, and a column covers 200 frames. A transform of 2048
  // frames therefore smears the click over several columns.
  click.SetValue(20'000, 0, 1);
  scope_->Spectrogram = std::make_unique<TSpectrogram>();
  const auto width = [&](int size, int minSize) {
    scope_->Spectrogram->SetFFTSize(size, minSize);
    const Owned<TDIB> image = Draw(click);
    EXPECT_NE(image->GetPixel(100, 10), Black);
    int columns = 0;
    for (int x = 0; x < 200; ++x) columns += image->GetPixel(x, 10) != Black;
    return columns;
  };
  const int narrow = width(128, 0);
  EXPECT_GT(width(2048, 0), 2 * narrow);
  // Row 10 shows high frequencies, where a minimum size of 128 locates the click as well as a
  // fixed size of 128.
  EXPECT_EQ(width(2048, 128), narrow);
  const std::vector<TPixel> oneThread = Pixels(Draw(click));
  scope_->Spectrogram->SetThreaded(true);
  EXPECT_EQ(Pixels(Draw(click)), oneThread);
}

using ScopePictures = ControlPictures;

TEST_P(ScopePictures, Scopes) {
  Sheet sheet("waveform-scope", GetParam(), 2, 420, 130, 8);
  // The sample is a copy that lives until `show` returns, so the pointer in the scope is valid
  // while the cell is made.
  const auto show = [&](StringView caption, TWAVSample sample, auto prepare) {
    Cell<THQWAVScope>(sheet, caption, {400, 100}, [&](THQWAVScope& scope) {
      scope.Sample = &sample;
      scope.LineColor = 0xE0C0A0;
      prepare(scope);
    });
  };
  const auto plain = [](THQWAVScope&) {};
  show(u"drums", Drums(), plain);
  TWAVSample cut = Drums();
  // The loop runs from the third beat to the end of the sixth: 2 * 11025 up to 6 * 11025 - 1.
  cut.SetLoop(22050, 66149);
  for (int i = 0; i < 8; ++i) cut.AddRegion(u"Beat", i * 11025, TWAVRegion::Marker);
  cut.AddRegion(u"Part", 30000, 50000);
  show(u"with a loop and regions", cut, plain);
  show(u"a single cycle", Sample(1, 200, [](double t, int) { return std::sin(t / 200 * 6.2831853); }), plain);
  show(u"a single cycle, resampled", Sample(1, 40, [](double t, int) { return std::sin(t / 40 * 6.2831853); }),
       [](THQWAVScope& scope) { scope.ResampleThreshold = 2; });
  // The phase grows with the square of t. At the end it advances by 3 radians per frame, just
  // below the limit of pi, beyond which the pitch would seem to fall again.
  const auto sweep = [](double t, int) { return 0.7 * std::sin(t * t / 88200 * 1.5); };
  show(u"sweep", Sample(1, 88200, sweep), plain);
  const auto spectrum = [](THQWAVScope& scope) { scope.Spectrogram = std::make_unique<TSpectrogram>(); };
  show(u"spectrogram of a sweep", Sample(1, 88200, sweep), spectrum);
  show(u"spectrogram of drums", Drums(), spectrum);
  show(u"spectrogram with a palette", Drums(), [&](THQWAVScope& scope) {
    spectrum(scope);
    for (int i = 0; i < 256; ++i) {
      scope.Spectrogram->Palette.push_back(
          SwapRedBlueOpaque(HSLToColor(0.7f - 0.7f * float(i) / 255, float(i) / 400, 1)));
    }
  });
}

INSTANTIATE_TEST_SUITE_P(Scales, ScopePictures, ::testing::Values(1.f, 2.f));
