#pragma once

#include <climits>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "audio/ChannelSample.h"
#include "editor/GraphEditor.h"
#include "graph/ModularMap.h"
#include "plugin/ControllerRecords.h"

namespace meshlo {

/// An instance may be a module of another. Nobody needs more levels, and each takes its part of the stack.
inline constexpr int MostStateLevels = 32;

struct TSavedModule {
  std::int32_t Kind = 0;  // PluginKind
  std::uint64_t ID = 0;
  bool Threaded = true;
  bool EditorOpen = false;
  std::pair<std::int32_t, std::int32_t> EditorPosition{};  // while it is open, as the next one
  std::uint8_t EditorSheet = 0;
  std::pair<std::int32_t, std::int32_t> EditorSize{};
  String PluginName{};  // of a native plug-in: that of its folder
  String PluginFile{};  // of one that is not installed with the host
  String Name{};
  String Caption{};
  std::vector<TSharedBytes> PluginStates{};  // as TModularPlugin::GetPluginStates gives them
  float OutputGain = 1;
  bool SkipProcessing = false;
  std::int32_t LowestKey = 0;
  std::int32_t HighestKey = INT_MAX;
  std::int32_t RootNote = 60;
  std::int32_t Preset = -1;  // -1: none
  String PresetName{};
  TIOIDList Ports{};
  String SampleFile{};  // in the host's stored form
  std::optional<TSave_ChannelSampleParams> SampleSettings{};
};

/// A port of one of the graph's host nodes.
struct TSavedHostPort {
  bool IsInput = false;  // of the "To" node
  PortType Type = PortType::Audio;
  std::uint64_t ID = 0;
  std::int32_t HostIndex = 0;
  std::uint8_t Channels = 0;
  bool Enabled = true;
  String Name{};
};

struct TSavedEditor {
  TEditorState State{};  // its sizes are unscaled
  TScenePoint FromNode{};
  TScenePoint ToNode{};
};

/// All that is saved of an instance, as plain values.
struct TSavedState {
  std::int32_t Version = 4;
  bool Complete = true;      // false: a part is missing
  std::uint64_t NextID = 0;  // of the graph; 0 when it is not known
  std::int32_t Counter = 1;
  bool LinkVelocity = true;
  bool ThreadingEnabled = true;
  std::optional<TSavedEditor> Editor{};
  std::vector<std::byte> Scene{};  // the scene's own record
  std::vector<TSavedModule> Modules{};
  std::vector<std::pair<std::int32_t, std::uint64_t>> Links{};  // host parameter, port
  std::vector<TSavedHostPort> HostPorts{};
  std::vector<TModularConnectionInfo> Connections{};
  std::pair<std::int32_t, std::int32_t> ViewSize{};
  std::vector<std::pair<std::uint64_t, TScenePoint>> Positions{};  // by module
  TControllerRecords Controllers{};                                // of old versions, which are never written

  /// These versions give every instance the default module.
  bool NeedsDefaultModule() const { return Version < 3; }
};

/// Nothing for a version that is not known; then no more than the version is read. Damaged records leave default
/// values, and what does not belong to a state is skipped.
std::optional<TSavedState> ReadSavedState(TStream& stream);
void WriteSavedState(TStream& stream, const TSavedState& state);

/// A state without windows and views, also those of an instance within it.
std::vector<std::byte> WorkIn(std::span<const std::byte> bytes, int level = 1);

}  // namespace meshlo
