#pragma once

#include <cstdint>

#include "hosting/PluginRecord.h"

namespace meshlo {

class TBaseAudioPlugin;

/// What both kinds of VST tell their plug-ins of the bars.
struct TBarTime {
  double BarStart = 0;                  // quarter notes
  std::int32_t Numerator = 4;           // of the time signature
  std::int32_t SamplesToNextClock = 0;  // MIDI clock
};
TBarTime ComputeBarTime(const TBaseAudioPlugin& plugin, const TTimeInfo& time);

}  // namespace meshlo
