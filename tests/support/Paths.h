#pragma once

#include <string>

// Where the build put things. Every path is absolute, without a slash at its end.
std::string SourceDir();       // the repository
std::string BinDir();          // meshlo-host and other programs
std::string AppDir();          // the host's application folder
std::string SharedDir();       // the bundle's libraries
std::string PluginsDir();      // native plug-ins: Effects/NAME/, Generators/NAME/
std::string TestPluginsDir();  // small plug-ins that the tests host

/// The library of one of them.
std::string TestPluginFile(const std::string& name);

/// Debian 13 has another version of LSP's plug-ins than Debian 12: in another folder, and with larger windows.
bool IsLspOfDebian13();
std::string LspPluginFile(const std::string& name);
