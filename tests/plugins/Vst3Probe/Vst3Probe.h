#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "vst/Vst3Abi.h"

/// Controls how the probe module behaves, and records what its host does. Shared with the tests that load it.
struct Vst3Probe {
  static constexpr meshlo::vst3::ParamID Level = 5, Program = 9, Bend = 11;  // Bend is not saved

  bool CrashInProcess = false;
  bool SendsNotes = false;
  std::int32_t Classes = 1, Parameters = 2, ProgramLists = 1;            // reported counts
  enum Fault { None, Crash, Refusal } GetState = None, SetState = None;  // faults of the component
  bool HasBanks = false;         // the program lists differ, except in their first program
  bool StateNeedsBlock = false;  // the component accepts a state only with the next block
  double ProgramLevel = -1;      // the level that all programs set, unless negative; only the processor knows it
  double RefusedLevel = -1;      // states with this level are refused, as by a sampler whose files are missing
  std::uint32_t Latency = 0;     // reported from the next activation on
  bool HasLatencyNow = false;    // reports the latency immediately
  int LevelController = 7;       // the MIDI controller that is mapped to Level
  int BendController = -1;
  std::int32_t BendFlags = 0;
  float ViewScale = 1;                      // the last one that a view received; the next view opens with it
  int ViewWidth = 0;                        // at a scale of 1; there is no view if this is 0
  bool IsScaledWhenAttached = false;        // the size of the view follows the scale only after the view was attached
  bool HasNoSizeWhenAttached = false;       // the view then reports 0 x 0
  Fault Attach = None;                      // fault of the view
  std::vector<meshlo::vst3::Event> Output;  // sent with the next block
  double OutputLevel = -1;                  // sent with the next block, unless negative
  std::function<void()> Meanwhile;          // runs once, while the component processes a block or returns its state
  /// Runs whenever the view gets a size.
  std::function<void(meshlo::vst3::ViewRect)> OnSize;

  std::vector<std::string> Calls;
  std::vector<std::pair<meshlo::vst3::ParamID, double>> Changes;  // received with blocks
  std::int32_t LastChange = -1;                                   // the frame of the last change
  std::vector<meshlo::vst3::Event> Input;                         // received with blocks
  std::int64_t SystemTime = 0;                                    // received with the last block
  std::uint32_t TimeFlags = 0;                                    // received with the last block
  int LiveObjects = 0;
  meshlo::vst3::IComponentHandler* Handler = nullptr;
  meshlo::vst3::FUnknown* Context = nullptr;      // the host object of the module
  std::vector<meshlo::vst3::IRunLoop*> RunLoops;  // of the views, in the order in which they received a frame
  int MappingQueries = 0, LatencyQueries = 0, ProgramNameQueries = 0;
  std::int64_t ChannelColor = 0;
  std::vector<std::string> ChannelKeys;  // properties of the mixer channel that were reported as changed
};

/// Exported by the module as "GetProbe".
using GetVst3Probe = Vst3Probe*();
