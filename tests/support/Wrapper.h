#pragma once

#include "modules/VanticPlugin.h"
#include "support/Paths.h"

/// Lets modules host plug-ins of other formats, through the wrapper of this build.
inline void UseBuiltWrapper() {
  const meshlo::String folder = meshlo::ToUtf16(PluginsDir());
  const meshlo::String file = u"/Vantic Wrapper/Vantic Wrapper_x64.dylib";
  meshlo::SetVanticWrapperPaths(folder + u"/Effects" + file, folder + u"/Generators" + file);
}
