#pragma once

#include <cstdint>
#include <string>

#include "hosting/Guid.h"

namespace meshlo::host {

/// A plug-in that the user has named on the command line.
struct PluginFile {
  std::int32_t Kind = 0;  // PluginKind
  std::string Name;
  std::string Path;
  TGuid ClassId = {};  // selects a plug-in of a library that contains several; empty: the first
};

/// Returns the folder "Resources/OV/" of the host's installation, which this program is part of.
std::string MainFolder();

/// Finds a plug-in by its path, or by its name in the plug-in database. Throws an Exception if there is no such file,
/// or if it is not a plug-in.
PluginFile FindPluginFile(const std::string& name);

}  // namespace meshlo::host
