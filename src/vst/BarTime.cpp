#include "vst/BarTime.h"

#include <cmath>

#include "hosting/BaseAudioPlugin.h"

namespace meshlo {

TBarTime ComputeBarTime(const TBaseAudioPlugin& plugin, const TTimeInfo& time) {
  TBarTime bar;
  if (plugin.StepsPerBar > 0 && plugin.StepsPerBeat > 0) {
    const double quarters = static_cast<double>(plugin.StepsPerBar) / plugin.StepsPerBeat;
    // Single precision is used, so that a position just before a bar is rounded up to that bar.
    bar.BarStart = std::trunc(static_cast<float>(time.Position / quarters)) * quarters;
    const auto numerator = static_cast<std::int32_t>(std::ceil(static_cast<float>(quarters)));
    // Some plug-ins divide by the integer 4 * numerator / denominator, which is 0 for short bars such as 3/16.
    bar.HasSignature = numerator >= plugin.StepsPerBeat / 4.0;
    if (bar.HasSignature) {
      bar.Numerator = numerator;
      bar.Denominator = plugin.StepsPerBeat;
    }
  }
  if (plugin.SongPosition > 0) {
    // Calculated from the musical time. Counting samples from the song's start would accumulate the rounding of each
    // clock.
    const double clocks = time.Position * ClocksPerQuarter;
    const double rest = std::floor(clocks) + 1 - clocks;
    bar.SamplesToNextClock = static_cast<std::int32_t>(std::lrint(rest * time.SamplesPerClock));
  }
  return bar;
}

}  // namespace meshlo
