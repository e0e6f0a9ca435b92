#pragma once

#include <map>
#include <vector>

#include "hosting/WrapperState.h"
#include "settings/MakerPlugins.h"

namespace meshlo {

/// Finds today's plug-in for one that old states and files name otherwise: it has another name, became a generator, or
/// was a VST2 plug-in and is a native one. The rows come from MakerPlugins().
class TOldPluginAdapter {
 public:
  /// The old plug-in's parameter values, taken over by the last AdaptWrapperState.
  std::vector<float> Params;
  /// The last AdaptWrapperState decided by what the state holds.
  bool Converted = false;

  TOldPluginAdapter();

  /// True when name and kind were replaced.
  bool FindAdapted(String& name, std::int32_t& kind) const;
  bool IsAdaptedName(std::int32_t kind, StringView name) const;
  /// Looks into the saved state as well. With `identifyOnly`, and when the answer is false, the stream stays where it
  /// was.
  bool AdaptWrapperState(std::int32_t kind, StringView name, TStream& state, TPluginID& identity, bool identifyOnly);

 private:
  const TLegacyPlugin* Find(std::int32_t kind, StringView name) const;
  bool Convert(const TLegacyPlugin& row, TStream& state, TPluginID& identity, bool identifyOnly);

  std::map<String, TLegacyPlugin> rows_;  // by kind and name
};

}  // namespace meshlo
