#pragma once

#include "runtime/Text.h"

namespace meshlo {

/// The plug-ins of the host's maker that get a treatment of their own. What is empty does not exist.
struct TMakerPlugins {
  String Controller;          // joins every new instance
  String ControllerCaption;   // its short name in the graph
  String Sampler;             // in lower case, as it stands in the names of its libraries
  String SamplerExtension;    // of its program files, in upper case and with the dot
  String SamplerTrackPreset;  // the state file that opens them, relative to the host's main folder
};

/// Set once, before the first instance.
TMakerPlugins& MakerPlugins();

}  // namespace meshlo
