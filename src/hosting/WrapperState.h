#pragma once

#include <memory>
#include <vector>

#include "hosting/PluginRecord.h"
#include "runtime/Streams.h"

// The saved state of the wrapper: which plug-in it hosts, and that plug-in's own data.

namespace meshlo {

/// A value for the `save` argument of TVanticPlug::SaveOrLoadState. It tells the wrapper to save a hosted plug-in that
/// has failed, which is otherwise not called any more.
constexpr std::int32_t SaveAfterFailure = 2;

struct TPluginID {
  String Name;
  std::int32_t Kind = 0;  // PluginKind
};

struct TWrapperStateData {
  TPluginID PluginID;
  std::vector<float> Params;
};

/// Everything that the wrapper needs to restore its hosted plug-in.
struct TWrapperContents {
  TPluginRecord Plugin;
  std::int64_t DataStart = 0;  // stream position of the plug-in's own state
  std::int64_t DataSize = 0;
  std::vector<float> Values;    // parameter values, because the state of some plug-ins omits them
  std::uint32_t NamesHash = 0;  // a hash of the parameters' names; 0 if unknown
  std::int32_t UniqueId = 0;    // as reported by the plug-in; 0 if unknown
  String Vendor;                // empty if unknown
};
/// Reads the state of a wrapper. Returns false if the stream contains no state, or one that names no plug-in.
bool ReadWrapperContents(TStream& stream, TWrapperContents& contents);
/// Returns whether both states belong to the same plug-in, even if its file was moved.
bool AreSamePlugin(const TWrapperContents& a, const TWrapperContents& b);
/// Returns whether both names can belong to the same vendor. Some vendors append the plug-in format to their name. An
/// empty name can belong to any vendor.
bool MayBeSameVendor(StringView a, StringView b);

/// Reads the state at the position of the stream. Parameter values are read only if `withParams` is set and their
/// format is known. Returns nullptr if there is neither a name nor a value.
std::unique_ptr<TWrapperStateData> LoadWrapperStateData(TStream& stream, bool withParams);

/// only64Bit: the plug-in has no 32-bit file. oneBitSize: it does not have both a 32-bit and a 64-bit file. The
/// plug-in's own data is written last, unless it is empty.
void WriteWrapperStateData(TStream& stream, const TPluginRecord& plugin, bool only64Bit, bool oneBitSize,
                           StringView vendor, std::span<const std::byte> data = {}, std::span<const float> values = {},
                           std::int32_t uniqueId = 0, std::uint32_t namesHash = 0);
/// Appends the plug-in's own data to such a state. `write` writes it, and its result is returned.
bool AppendWrapperData(TStream& stream, FunctionRef<bool(TStream&)> write);

}  // namespace meshlo
