#pragma once

#include <map>
#include <vector>

#include "hosting/WrapperState.h"
#include "vantic/MakerPlugins.h"

namespace meshlo {

/// Finds the successors of plug-ins in old states and files. A plug-in may have been renamed, have become a generator,
/// or have changed from VST 2 to native. The table comes from MakerPlugins().
class TOldPluginAdapter {
 public:
  /// The parameter values of the old plug-in, as read by the last AdaptWrapperState.
  std::vector<float> Params;
  /// The last AdaptWrapperState chose the successor by the contents of the state.
  bool Converted = false;

  TOldPluginAdapter();

  /// If name and kind identify a successor, replaces them by its name and kind. Returns whether it did.
  bool FindAdapted(String& name, std::int32_t& kind) const;
  bool IsAdaptedName(std::int32_t kind, StringView name) const;
  /// Identifies the successor of a plug-in whose saved state must be read for that. If `identifyOnly` is set or the
  /// result is false, the position of the stream does not change.
  bool AdaptWrapperState(std::int32_t kind, StringView name, TStream& state, TPluginID& identity, bool identifyOnly);

 private:
  const TLegacyPlugin* Find(std::int32_t kind, StringView name) const;
  bool Convert(const TLegacyPlugin& row, TStream& state, TPluginID& identity, bool identifyOnly);

  std::map<String, TLegacyPlugin> rows_;  // keyed by kind and name
};

}  // namespace meshlo
