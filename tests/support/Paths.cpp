#include "support/Paths.h"

#include <filesystem>

// Only this file is compiled with the paths. All other test objects are the same in every clone, so they can be cached.
std::string SourceDir() { return MESHLO_SOURCE_DIR; }
std::string BinDir() { return MESHLO_BIN_DIR; }
std::string AppDir() { return MESHLO_APP_DIR; }
std::string SharedDir() { return MESHLO_SHARED_DIR; }
std::string PluginsDir() { return MESHLO_PLUGINS_DIR; }
std::string TestPluginsDir() { return MESHLO_TEST_PLUGINS_DIR; }

std::string TestPluginFile(const std::string& name) {
  return TestPluginsDir() + "/" + name + "/" + name + "_x64.dylib";
}

bool IsLspOfDebian13() { return std::filesystem::exists("/usr/lib/vst/lsp-plugins.vst"); }

std::string LspPluginFile(const std::string& name) {
  return "/usr/lib/vst/lsp-plugins" + std::string(IsLspOfDebian13() ? ".vst/" : "/") + name + ".so";
}
