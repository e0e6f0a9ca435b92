#include "bindings/ElasticLibrary.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

using namespace meshlo;

namespace {

constexpr int Block = 256, Rate = 44100;
constexpr double Frequency = 600;

/// Stretches a sound in equal blocks: first the source, followed by silence, and then the remaining output.
std::vector<float> Stretch(IElasticEngine& engine, const std::vector<float>& source, std::size_t length, float pitch) {
  engine.SetRatio(static_cast<float>(length) / static_cast<float>(source.size()), pitch);
  std::vector<float> result;
  for (std::size_t taken = 0; result.size() < length;) {
    int count = Block;
    std::vector<float> left(Block), right(Block);
    float* channels[] = {left.data(), right.data()};
    if (taken < source.size()) {
      const auto needed = static_cast<std::size_t>(engine.FramesNeeded());
      left.assign(std::max<std::size_t>(needed, Block), 0);
      right = left;
      const std::size_t part = std::min(needed, source.size() - taken);
      std::copy_n(source.data() + taken, part, left.data());
      taken += part;
      channels[0] = left.data();
      channels[1] = right.data();
      engine.Process(channels, static_cast<int>(needed));
    } else {
      count = engine.Flush(channels);
      if (count < 1) break;
    }
    EXPECT_TRUE(std::all_of(channels[1], channels[1] + count, [](float x) { return x == 0; }))
        << "the channels are mixed";
    result.insert(result.end(), channels[0], channels[0] + count);
  }
  result.resize(length);
  return result;
}

double Level(const std::vector<float>& sound, double from, double to, double frequency) {
  double sine = 0, cosine = 0, count = 0;
  for (auto i = static_cast<std::size_t>(from * sound.size()); i < static_cast<std::size_t>(to * sound.size()); ++i) {
    const double angle = 2 * std::numbers::pi * frequency * static_cast<double>(i) / Rate;
    sine += sound[i] * std::sin(angle);
    cosine += sound[i] * std::cos(angle);
    ++count;
  }
  return std::hypot(sine, cosine) * 2 / count;
}

}  // namespace

TEST(ElasticLibrary, ChangesLengthAndPitchIndependently) {
  // A tone in the middle third of a second.
  std::vector<float> source(Rate);
  for (int i = Rate / 3; i < Rate * 2 / 3; ++i) {
    source[i] = static_cast<float>(0.5 * std::sin(2 * std::numbers::pi * Frequency * i / Rate));
  }
  // Fill free memory with NaN, so that an engine that reads beyond its buffers finds no valid audio there.
  for (std::size_t size = 512; size <= 65536; size *= 2) {
    std::vector<std::vector<double>>(64, std::vector<double>(size, std::nan("")));
  }
  IElasticEngine* const engine = CreateElProV3(Block, 2, 0, Rate, 0.1f);
  ASSERT_NE(engine, nullptr);
  struct Case {
    double Length;
    float Pitch;
  };
  for (const Case& c : {Case{1, 1}, Case{2, 1}, Case{0.5, 1}, Case{1, 2}, Case{1.5, 0.5f}, Case{10, 1}, Case{0.1, 1},
                        Case{0.4, 0.25f}, Case{2.5, 4}}) {
    SCOPED_TRACE(testing::Message() << "length " << c.Length << " pitch " << c.Pitch);
    const auto result = Stretch(*engine, source, static_cast<std::size_t>(c.Length * Rate), c.Pitch);
    EXPECT_GT(Level(result, 0.4, 0.6, Frequency * c.Pitch), 0.4);
    EXPECT_LT(Level(result, 0.0, 0.25, Frequency * c.Pitch), 0.02) << "before the tone";
    EXPECT_LT(Level(result, 0.75, 1.0, Frequency * c.Pitch), 0.02) << "after the tone";
    engine->Reset();
  }
  engine->Destroy();
}

TEST(ElasticLibrary, CreatesNoEngineWithoutChannels) {
  EXPECT_NE(BindElastic(), nullptr);
  EXPECT_EQ(BindElastic(), BindElastic());
  EXPECT_EQ(CreateElPro(Block, 0, 0, Rate), nullptr);
  EXPECT_EQ(CreateResampleSource(nullptr, 0, 0, 0, 0, 0, 0, 0), nullptr);
  IElasticEngine* const engine = CreateElPro(Block, 1, 5, Rate);
  ASSERT_NE(engine, nullptr);
  engine->Destroy();
}
