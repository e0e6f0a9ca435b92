#pragma once

#include <cstdint>
#include <string>

#include "hosting/Guid.h"

namespace meshlo::host {

/// A plug-in as the user names it on the command line.
struct PluginFile {
  std::int32_t Kind = 0;  // PluginKind
  std::string Name;
  std::string Path;
  TGuid ClassId = {};  // of a library's plug-ins the one that is meant; empty for any
};

/// The host's installation: "Resources/OV/" beside the folder of this program.
std::string MainFolder();

/// name: a path, or a name from the plug-in database. Raises an Exception when there is no such file, or it is no
/// plug-in.
PluginFile FindPluginFile(const std::string& name);

}  // namespace meshlo::host
