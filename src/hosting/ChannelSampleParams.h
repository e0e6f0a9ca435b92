#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>

namespace meshlo {

namespace SampleFlag {
enum : std::uint16_t {
  FadeLeftToRight = 1,
  Reverse = 2,
  Clip = 4,  // after the boost
  SwapChannels = 256,
};
}

#pragma pack(push, 1)
/// The settings of a module's sample, in the format of states and files. The defaults leave the sample unchanged.
struct TSave_ChannelSampleParams {
  double Start = 0;             // fraction of the trimmed sample
  double Length = 1;            // fraction of what follows the start
  std::int32_t SmoothLoop = 0;  // in 1/2048 of the loop
  std::int32_t Trim = 0;        // in 1/32768 of full scale
  std::uint8_t CenterDC = 0;    // booleans are 0 or 255
  std::uint8_t Normalize = 0;
  std::uint8_t FlipY = 0;
  std::int32_t StretchTime = 0;  // the length in 1/48 of a step; 0 keeps it
  std::int32_t PitchShift = 0;   // cents
  std::int32_t TimeMul = 0;      // factor of the length, in 1/10000 octave
  std::int32_t StretchMode = 0;  // TStretchMode
  float TimeMulFactor = 1;
  std::uint16_t ReverbTime = 0;  // in 1/256 s
  std::uint16_t ReverbType = 1;
  std::uint16_t Tone = 128;      // 0 treble, 256 bass
  std::uint16_t TimeWarp = 256;  // 0 to 512
  std::uint16_t Cutoff = 1024;   // 0 to 1024, like Resonance
  std::uint16_t Resonance = 0;
  std::uint16_t Preamp = 0;  // in 1/16
  std::uint16_t Decay = 0;   // in 1/256, like Attack
  std::uint16_t Attack = 0;
  std::uint16_t StereoDelay = 2048;  // frames at 44100 Hz; lower ones delay the right side, higher ones the left
  std::uint16_t RingAmount = 0;      // amount of ring modulation, in 1/256
  std::uint16_t RingFrequency = 128;
  std::uint16_t Flags = 0;  // SampleFlag values
  std::uint8_t Reserved[11] = {};

  void SetTimeMul(std::int32_t value) {
    TimeMul = value;
    TimeMulFactor = static_cast<float>(std::exp2(value / 10000.0));
  }
};
#pragma pack(pop)

static_assert(sizeof(TSave_ChannelSampleParams) == 84 && offsetof(TSave_ChannelSampleParams, TimeMulFactor) == 43);
static_assert(offsetof(TSave_ChannelSampleParams, Cutoff) == 55 && offsetof(TSave_ChannelSampleParams, Flags) == 71);

}  // namespace meshlo
