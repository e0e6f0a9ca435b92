#pragma once

#include <climits>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "editor/GraphEditor.h"
#include "graph/ModularMap.h"
#include "hosting/ChannelSampleParams.h"
#include "plugin/ControllerRecords.h"

namespace meshlo {

/// Maximum depth of Meshlo instances inside other instances. Loading and saving use stack space for each level.
inline constexpr int MaxStateLevels = 32;

struct TSavedModule {
  std::int32_t Kind = 0;  // PluginKind
  std::uint64_t ID = 0;
  bool Threaded = true;
  bool EditorOpen = false;
  // The position and the sheet are saved only if the editor is open.
  std::pair<std::int32_t, std::int32_t> EditorPosition{};
  std::uint8_t EditorSheet = 0;
  std::pair<std::int32_t, std::int32_t> EditorSize{};
  String PluginName{};  // name of the plug-in's folder, if it is a native one
  String PluginFile{};  // path, for plug-ins that are not installed with the host
  String Name{};
  String Caption{};
  std::vector<TSharedBytes> PluginStates{};  // see TModularPlugin::GetPluginStates
  float OutputGain = 1;
  bool SkipProcessing = false;
  std::int32_t LowestKey = 0;
  std::int32_t HighestKey = INT_MAX;
  std::int32_t RootNote = 60;
  std::int32_t Preset = -1;  // -1: none
  String PresetName{};
  TIOIDList Ports{};
  String SampleFile{};  // path in the form that the host stores
  std::optional<TSave_ChannelSampleParams> SampleSettings{};
};

/// A port of one of the graph's host nodes.
struct TSavedHostPort {
  bool IsInput = false;  // belongs to the "To" node
  PortType Type = PortType::Audio;
  std::uint64_t ID = 0;
  std::int32_t HostIndex = 0;
  std::uint8_t Channels = 0;
  bool Enabled = true;
  String Name{};
};

struct TSavedEditor {
  TEditorState State{};  // tab sizes are unscaled
  TScenePoint FromNode{};
  TScenePoint ToNode{};
};

/// The saved data of an instance, as plain values.
struct TSavedState {
  std::int32_t Version = 4;
  bool Complete = true;      // false: a part is missing
  std::uint64_t NextID = 0;  // next free ID of the graph; 0 if unknown
  std::int32_t Counter = 1;
  bool LinkVelocity = true;
  bool ThreadingEnabled = true;
  std::optional<TSavedEditor> Editor{};
  std::vector<std::byte> Scene{};  // the scene's own record
  std::vector<TSavedModule> Modules{};
  std::vector<std::pair<std::int32_t, std::uint64_t>> Links{};  // host parameter, ID of the port
  std::vector<TSavedHostPort> HostPorts{};
  std::vector<TModularConnectionInfo> Connections{};
  std::pair<std::int32_t, std::int32_t> ScrollPosition{};
  std::vector<std::pair<std::uint64_t, TScenePoint>> Positions{};  // by module ID
  TControllerRecords Controllers{};                                // only read, from states of old versions

  /// Returns whether to add the default module, because states of this version do not contain it.
  bool NeedsDefaultModule() const { return Version < 3; }
};

/// Returns nothing if the version is unknown, and then reads only the version. Damaged records leave default values,
/// and unknown chunks are skipped.
std::optional<TSavedState> ReadSavedState(TStream& stream);
void WriteSavedState(TStream& stream, const TSavedState& state);

/// Returns the state without windows, views and the numbers of presets that have names, also for instances inside it.
/// Two projects with the same result do not differ for the user.
std::vector<std::byte> StateWithoutViews(std::span<const std::byte> bytes, int level = 1);

}  // namespace meshlo
