#include "settings/MakerPlugins.h"

#include <algorithm>

namespace meshlo {

TMakerPlugins& MakerPlugins() {
  static TMakerPlugins plugins;
  return plugins;
}

String GetThumbnailAlias(StringView pluginName) {
  const auto& aliases = MakerPlugins().ThumbnailAliases;
  const auto found = std::find_if(aliases.begin(), aliases.end(),
                                  [pluginName](const auto& alias) { return SameText(alias.first, pluginName); });
  return found == aliases.end() ? String(pluginName) : found->second;
}

bool IsUnsupportedPlugin(StringView pluginName) {
  const auto& names = MakerPlugins().Unsupported;
  return std::any_of(names.begin(), names.end(),
                     [pluginName](const String& name) { return SameText(name, pluginName); });
}

}  // namespace meshlo
