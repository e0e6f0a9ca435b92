#pragma once

#include <string>
#include <utility>
#include <vector>

#include "vst/Vst3Abi.h"

/// Shared by the probe module and the tests that load it: how it behaves, and what it was asked.
struct Vst3Probe {
  static constexpr meshlo::vst3::ParamID Level = 5, Program = 9, Bend = 11;  // the last is in no state

  bool CrashInProcess = false;
  std::int32_t Classes = 1, Parameters = 2;                              // that it claims to have
  enum Fault { None, Crash, Refusal } GetState = None, SetState = None;  // of the component
  double MissingLevel = -1;    // whose state is refused, as that of a sampler without its disk
  std::uint32_t Latency = 0;   // that it has from its next activation on
  bool HasLatencyNow = false;  // or at once
  int LevelController = 7;     // of MIDI
  int BendController = -1;
  std::int32_t BendFlags = 0;
  std::vector<meshlo::vst3::Event> Output;  // of the next block
  double OutputLevel = -1;                  // which the next block tells, if it is not negative

  std::vector<std::string> Calls;
  std::vector<std::pair<meshlo::vst3::ParamID, double>> Changes;  // that blocks brought
  std::int32_t LastChange = -1;                                   // the frame of the last of them
  std::vector<meshlo::vst3::Event> Input;                         // the same
  int LiveObjects = 0;
  meshlo::vst3::IComponentHandler* Handler = nullptr;
  int MappingQuestions = 0;
  std::int64_t ChannelColour = 0;
};

/// Exported by the module as "GetProbe".
using GetVst3Probe = Vst3Probe*();
