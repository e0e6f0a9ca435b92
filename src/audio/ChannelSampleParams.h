#pragma once

#include <cstddef>
#include <cstdint>

namespace meshlo {

#pragma pack(push, 1)
/// The settings of a module's own sample, as states and files store them. The defaults are those of an unchanged
/// sample.
struct TSave_ChannelSampleParams {
  double Start = 0;   // part of the trimmed sample
  double Length = 1;  // part of what follows the start
  std::int32_t SmoothLoop = 0;
  std::int32_t Trim = 0;
  std::uint8_t CenterDC = 0;  // booleans are 0 or 255
  std::uint8_t Normalize = 0;
  std::uint8_t FlipY = 0;
  std::int32_t StretchTime = 0;
  std::int32_t PitchShift = 0;  // cents
  std::int32_t TimeMul = 0;
  std::int32_t StretchMode = 0;
  float TimeMulFactor = 1;
  std::uint16_t ReverbValue = 0;
  std::uint16_t ReverbType = 1;
  std::uint16_t Value = 128;
  std::uint16_t TimeWarp = 256;
  std::uint16_t Cut = 1024;
  std::uint16_t Resonance = 0;
  std::uint16_t Preamp = 0;
  std::uint16_t Decay = 0;
  std::uint16_t Attack = 0;
  std::uint16_t StereoDelay = 2048;
  std::uint16_t SineVolume = 0;
  std::uint16_t Sine = 128;
  std::uint16_t Flags = 0;  // 1 fade, 2 reversed, 4 clipped after the boost, 256 channels swapped
  std::uint8_t Reserved[11] = {};
};
#pragma pack(pop)

static_assert(sizeof(TSave_ChannelSampleParams) == 84 && offsetof(TSave_ChannelSampleParams, TimeMulFactor) == 43);
static_assert(offsetof(TSave_ChannelSampleParams, Cut) == 55 && offsetof(TSave_ChannelSampleParams, Flags) == 71);

}  // namespace meshlo
