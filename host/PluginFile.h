#pragma once

#include <cstdint>
#include <string>

namespace meshlo::host {

/// A plug-in as the user names it on the command line.
struct PluginFile {
  std::int32_t Kind = 0;  // as plug-in records count: 2 native effect, 3 native generator, 0 VST 2, 7 VST 3
  std::string Name;
  std::string Path;
};

/// name: a path, or the name of a native plug-in that is installed below the host's main folder. Raises an Exception
/// when there is no such file, or it is no plug-in.
PluginFile FindPluginFile(const std::string& name, const std::string& hostFolder);

}  // namespace meshlo::host
