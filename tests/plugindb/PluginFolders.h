#pragma once

#include <filesystem>
#include <string>

#include "plugindb/SearchPaths.h"
#include "support/HomeFolder.h"
#include "support/Paths.h"

/// A temporary home folder for VST 2 plug-ins, and the host's folder. LimitTo excludes the plug-ins of the system.
class PluginFolders : public HomeFolder {
 public:
  const meshlo::String Host = meshlo::ToUtf16(PluginsDir().substr(0, PluginsDir().rfind("Plugins/")));
  const meshlo::String Vst = File(u".vst/");

  PluginFolders() { std::filesystem::create_directories(Path() / ".vst"); }

  /// Adds a plug-in that behaves as its name says.
  void Add(const std::string& name) const {
    std::filesystem::copy(TestPluginsDir() + "/Vst2Named.so", Path() / ".vst" / (name + ".so"));
  }
  void LimitTo(meshlo::TPluginSearchPathList& paths) const {
    paths.DeleteKind(meshlo::PluginKind::None);
    paths.AddPath({Vst, meshlo::PluginKind::Vst2Effect});
  }
};
