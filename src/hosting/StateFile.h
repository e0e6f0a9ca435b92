#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "audio/ChannelSampleParams.h"
#include "runtime/Streams.h"

// The host's event-stream files with the ending .ovs: presets of plug-ins, and the files of the plug-in database.

namespace meshlo {

inline constexpr int StateFileFormat = 48;

namespace OvpLoad {

/// One plug-in found in a file.
struct TPluginPresetInfo {
  String Name;  // as it is shown
  String PluginName;
  std::vector<std::byte> State;
  std::int32_t Kind = 0;  // PluginKind
  bool IsEffect = false;
  /// State is a 32-bit count and that many 32-bit values, one for each parameter.
  bool ParamList = false;
  // What the legacy adapter replaced last.
  String AdaptedFromName;
  std::int32_t AdaptedFromKind = 0;
  String SampleFileName;
  TSave_ChannelSampleParams SampleParams;
};

struct TOvpChannel {
  String Name;
  bool Flag = false;
  std::int32_t Value = -1;
};

}  // namespace OvpLoad

/// What a file may be asked for, and what was found.
namespace StateFilePart {
enum : std::uint32_t {
  Text195 = 0x02,
  Data198 = 0x04,
  Channels = 0x08,  // always collected
  Text194 = 0x20,   // also adds display names to PluginNames
  PluginNames = 0x80,
  Unwrap = 0x100,  // the plug-in that the wrapper hosts stands for the wrapper
  Presets = 0x200,
};
}

struct TOvpDataRecord {
  std::uint32_t Parts = 0;  // StateFilePart: in what is wanted, out what was found
  String Text194;
  String Text195;
  std::vector<std::byte> Data198;
  std::vector<OvpLoad::TOvpChannel> Channels;
  std::vector<String> PluginNames;
  std::vector<OvpLoad::TPluginPresetInfo> Presets;
  String VersionText;
  std::int32_t Version = 0;  // 11.5.5 is 11005005
  String Text200;
  String Text206;
  String Text207;
  std::array<std::byte, 20> Data237{};
  String AdaptedFromName;
  std::int32_t AdaptedFromKind = 0;
  String SampleFileName;
  TSave_ChannelSampleParams SampleParams;
};

enum class StateFileResult { Done = 0, NotAStateFile = 2, OtherFormat = 5 };

/// A missing file gives Done and an empty record. Raises EReadError when the file ends too early.
StateFileResult OpenHostEventFile(StringView fileName, int wantedFormat, TOvpDataRecord& record);

/// The first plug-in of a file. False, with an empty State and the rest unchanged, when there is none.
bool ReadPluginPresetInfo(StringView fileName, OvpLoad::TPluginPresetInfo& info);

/// A plug-in to be written into a file of its own.
struct TOVPluginInfo {
  String PluginName;
  String DisplayName;
  std::int32_t Kind = 0;             // PluginKind
  std::span<const std::byte> State;  // stored for native plug-ins only
  bool IsGenerator = false;
};

void WriteSinglePluginStateFile(TStream& stream, int format, const TOVPluginInfo& info);

}  // namespace meshlo
