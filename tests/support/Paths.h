#pragma once

#include <string>

// Paths in this build. All of them are absolute, without a slash at the end.
std::string SourceDir();       // the repository
std::string BinDir();          // meshlo-host and other programs
std::string AppDir();          // the host's application folder
std::string SharedDir();       // the bundle's libraries
std::string PluginsDir();      // native plug-ins: Effects/NAME/, Generators/NAME/
std::string TestPluginsDir();  // small plug-ins that the tests host

/// Returns the library of a test plug-in.
std::string TestPluginFile(const std::string& name);

/// Returns whether the LSP plug-ins are those of Debian 13. They are in another folder and have larger windows.
bool IsLspOfDebian13();
std::string LspPluginFile(const std::string& name);
