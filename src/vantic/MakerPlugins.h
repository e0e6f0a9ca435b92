#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "runtime/Text.h"

namespace meshlo {

/// A plug-in that has another name or kind in old states.
struct TLegacyPlugin {
  enum class Rule {
    ByName,        // only the old name and kind matter
    FormerVst,     // like ByName, but the old parameter values are in the state of the wrapper
    ByStateChunk,  // applies only to states with a certain content
  };
  std::int32_t OldKind;
  String OldName;
  std::int32_t NewKind;
  String NewName;
  Rule AdaptRule;
};

/// The plug-ins by the maker of the host that need special treatment. Empty fields mean that there is no such plug-in.
struct TMakerPlugins {
  String Controller;                // added to the graph of each new instance; its editor is a page beside the graph
  String ControllerCaption;         // short name of the controller in the graph
  String ControllerFile;            // path of the controller's library, determined by the first instance
  String Sampler;                   // name in lower case, as in the names of the sampler's libraries
  String SamplerExtension;          // extension of the sampler's program files, in upper case and with the dot
  String SamplerTrackPreset;        // state file for opening program files, relative to the host's main folder
  std::vector<String> Unsupported;  // plug-ins that cannot be added to the graph
  std::vector<std::pair<String, String>> ThumbnailAliases;  // lower-case name, and the name of its presets and pictures
  std::vector<TLegacyPlugin> Legacy;
};

/// The native plug-in that hosts the plug-ins of all other formats.
inline constexpr StringView WrapperPluginName = u"Vantic Wrapper";

/// Returns a record that is changed only once, before the first instance of the plug-in is created.
TMakerPlugins& MakerPlugins();
/// Reads the names from the host's settings, under "Maker Plugins".
void ReadMakerPlugins();

/// Returns the name under which the presets and pictures of a plug-in are stored. Usually it is the plug-in's own name.
String GetThumbnailAlias(StringView pluginName);
bool IsUnsupportedPlugin(StringView pluginName);

}  // namespace meshlo
