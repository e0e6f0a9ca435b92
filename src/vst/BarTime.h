#pragma once

#include <cstdint>

#include "hosting/PluginRecord.h"

namespace meshlo {

class TBaseAudioPlugin;

/// The position in the bar and the MIDI clock, as both VST formats report them to plug-ins.
struct TBarTime {
  double BarStart = 0;  // quarter notes
  // Whether to report the time signature. Otherwise it is 4/4, in case a plug-in reads it without checking.
  bool HasSignature = false;
  std::int32_t Numerator = 4;  // beats per bar
  std::int32_t Denominator = 4;
  std::int32_t SamplesToNextClock = 0;  // MIDI clock
};
TBarTime ComputeBarTime(const TBaseAudioPlugin& plugin, const TTimeInfo& time);

}  // namespace meshlo
