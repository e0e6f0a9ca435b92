#pragma once

#include <memory>
#include <vector>

#include "hosting/PluginRecord.h"
#include "runtime/Streams.h"

// The stream in which the host's plug-in wrapper stores which plug-in it hosts, and that plug-in's data.

namespace meshlo {

/// Tells the wrapper to save a plug-in that has failed, which it otherwise does not call any more.
constexpr std::int32_t SaveAfterFailure = 2;

struct TPluginID {
  String Name;
  std::int32_t Kind = 0;  // PluginKind
};

struct TWrapperStateData {
  TPluginID PluginID;
  std::vector<float> Params;
};

/// All that the wrapper needs to bring its plug-in back.
struct TWrapperContents {
  TPluginRecord Plugin;
  std::int64_t DataStart = 0;  // in the stream: the plug-in's own state
  std::int64_t DataSize = 0;
  std::vector<float> Values;  // of its parameters, for plug-ins whose state leaves some out
  std::int32_t UniqueId = 0;  // that the plug-in gave itself; 0 when it is not known
};
/// False when the stream holds no state that names a plug-in.
bool ReadWrapperContents(TStream& stream, TWrapperContents& contents);
/// Whether both are of one plug-in, wherever its file was.
bool AreOfOnePlugin(const TWrapperContents& a, const TWrapperContents& b);

/// Reads from the stream's position. The parameter values are read when asked for and stored in a form that is known.
/// nullptr when there is neither a name nor a value.
std::unique_ptr<TWrapperStateData> LoadWrapperStateData(TStream& stream, bool withParams);

/// `only64Bit`: the plug-in has no 32-bit file; `oneBitSize`: it does not have both. The plug-in's own data follows
/// when there is any.
void WriteWrapperStateData(TStream& stream, const TPluginRecord& plugin, bool only64Bit, bool oneBitSize,
                           StringView vendor, std::span<const std::byte> data = {}, std::span<const float> values = {},
                           std::int32_t uniqueId = 0);
/// Puts the plug-in's own data behind that, as `write` writes it, and answers what that does.
bool AppendWrapperData(TStream& stream, FunctionRef<bool(TStream&)> write);

}  // namespace meshlo
