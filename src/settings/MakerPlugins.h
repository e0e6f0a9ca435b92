#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "runtime/Text.h"

namespace meshlo {

/// A plug-in that old states name otherwise.
struct TLegacyPlugin {
  enum class Rule {
    ByName,        // the name alone decides
    FormerVst,     // as before; the old parameter values are in the wrapper's state
    ByStateChunk,  // only states of a certain content belong to the new plug-in
  };
  std::int32_t OldKind;
  String OldName;
  std::int32_t NewKind;
  String NewName;
  Rule AdaptRule;
};

/// The plug-ins of the host's maker that get a treatment of their own. What is empty does not exist.
struct TMakerPlugins {
  String Controller;                // joins every new instance, and shows its editor on a page beside the graph
  String ControllerCaption;         // its short name in the graph
  String ControllerFile;            // its library, found by the first instance
  String Sampler;                   // in lower case, as it stands in the names of its libraries
  String SamplerExtension;          // of its program files, in upper case and with the dot
  String SamplerTrackPreset;        // the state file that opens them, relative to the host's main folder
  std::vector<String> Unsupported;  // refused as modules
  std::vector<std::pair<String, String>> ThumbnailAliases;  // lower-case name, name of its presets and pictures
  std::vector<TLegacyPlugin> Legacy;
};

/// Hosts the plug-ins of all other formats.
inline constexpr StringView WrapperPluginName = u"Vantic Wrapper";

/// Set once, before the first instance.
TMakerPlugins& MakerPlugins();
/// Takes the names that the host's settings have, under "Maker Plugins".
void ReadMakerPlugins();

/// The name under which a plug-in's presets and pictures are kept: mostly its own.
String GetThumbnailAlias(StringView pluginName);
bool IsUnsupportedPlugin(StringView pluginName);

}  // namespace meshlo
