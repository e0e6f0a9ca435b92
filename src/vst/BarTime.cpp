#include "vst/BarTime.h"

#include <cmath>

#include "hosting/BaseAudioPlugin.h"

namespace meshlo {

TBarTime ComputeBarTime(const TBaseAudioPlugin& plugin, const TTimeInfo& time) {
  TBarTime bar;
  if (plugin.StepsPerBar > 0 && plugin.StepsPerBeat > 0) {
    const double quarters = static_cast<double>(plugin.StepsPerBar) / plugin.StepsPerBeat;
    // In single precision a position a hair before a bar counts as that bar.
    bar.BarStart = std::trunc(static_cast<float>(time.Position / quarters)) * quarters;
    bar.Numerator = static_cast<std::int32_t>(std::ceil(static_cast<float>(quarters)));
  }
  const auto interval = static_cast<std::int64_t>(time.SamplesPerClock);
  if (interval > 0 && plugin.SongPosition > 0) {
    bar.SamplesToNextClock = static_cast<std::int32_t>(interval - plugin.SongPosition % interval);
  }
  return bar;
}

}  // namespace meshlo
