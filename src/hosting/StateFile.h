#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "hosting/ChannelSampleParams.h"
#include "runtime/Streams.h"

// The host's event-stream files with the extension ".ovs": presets of plug-ins, and the files of the plug-in database.

namespace meshlo {

constexpr StringView StateFileExtension = u".ovs";
inline constexpr int StateFileFormat = 48;

/// One plug-in found in a file.
struct TPluginPresetInfo {
  String Name;  // as displayed
  String PluginName;
  std::vector<std::byte> State;
  std::int32_t Kind = 0;  // PluginKind
  bool IsEffect = false;
  /// State contains a 32-bit count, followed by one 32-bit value per parameter.
  bool IsParamList = false;
  // The last plug-in that TOldPluginAdapter replaced by its successor.
  String AdaptedFromName;
  std::int32_t AdaptedFromKind = 0;
  String SampleFileName;
  TSave_ChannelSampleParams SampleParams;
};

struct TStateFileChannel {
  String Name;
  bool Flag = false;
  std::int32_t Value = -1;
};

/// The parts of a file that the caller requests, and those that were found.
namespace StateFilePart {
enum : std::uint32_t {
  Text195 = 0x02,
  Data198 = 0x04,
  Channels = 0x08,  // always read
  Text194 = 0x20,   // also adds display names to PluginNames
  PluginNames = 0x80,
  Unwrap = 0x100,  // lists the wrapper's hosted plug-in instead of the wrapper
  Presets = 0x200,
};
}

struct TStateFileContents {
  // StateFilePart. The caller sets the parts that it requests, and receives those that were found.
  std::uint32_t Parts = 0;
  String Text194;
  String Text195;
  std::vector<std::byte> Data198;
  std::vector<TStateFileChannel> Channels;
  std::vector<String> PluginNames;
  std::vector<TPluginPresetInfo> Presets;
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

/// If the file does not exist, returns Done and empty contents. Throws EReadError if the file ends too early.
StateFileResult ReadStateFile(StringView fileName, int wantedFormat, TStateFileContents& contents);

/// Reads the first plug-in of a file. If there is none, returns false and resets only State, IsEffect and IsParamList.
bool ReadPluginPresetInfo(StringView fileName, TPluginPresetInfo& info);

/// The plug-in that WriteSinglePluginStateFile writes.
struct TOVPluginInfo {
  String PluginName;
  String DisplayName;
  std::int32_t Kind = 0;             // PluginKind
  std::span<const std::byte> State;  // written for native plug-ins only
  bool IsGenerator = false;
};

void WriteSinglePluginStateFile(TStream& stream, int format, const TOVPluginInfo& info);

}  // namespace meshlo
