#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "runtime/Streams.h"

// The stream in which the host's own plug-in wrapper stores which plug-in it hosts, and that plug-in's data.

namespace meshlo {

struct TPluginID {
  std::string Name;  // UTF-8
  std::string SecondText;
  std::int32_t Kind = 0;
};

struct TWrapperStateData {
  TPluginID PluginID;
  std::vector<float> Params;  // empty unless asked for and there
  bool HasParams = false;
};

/// nullptr when the stream names no plug-in and holds no parameters either.
std::unique_ptr<TWrapperStateData> LoadWrapperStateData(TStream& stream, bool withParams);

/// What a wrapper state tells of the plug-in inside.
struct TWrappedPlugin {
  std::int32_t Kind = 0;
  String Name;
  String FileName;
  std::array<std::uint8_t, 16> ClassID{};
  std::uint32_t PluginID = 0;
};

/// `only64Bit`: the plug-in exists only as a 64-bit file; `oneBitSize`: not in both sizes. `data` may be nullptr.
void WriteWrapperStateData(TStream& stream, bool only64Bit, bool oneBitSize, StringView vendor, TStream* data,
                           const TWrappedPlugin& plugin);

}  // namespace meshlo
