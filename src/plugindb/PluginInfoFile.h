#pragma once

#include <memory>

#include "plugindb/InstalledPlugin.h"
#include "plugindb/NfoFile.h"

// The info file, which the database has next to the state file of each plug-in. It lists the files of the plug-in with
// their properties.

namespace meshlo {

/// The folders for which the macros in info files stand.
struct TDatabaseFolders {
  String Database;  // "%OVPluginDBPath%"
  String Host;      // "%OVPath%"
};

/// Returns nullptr if the file is missing or lists no plug-in file. findState: if the state file that it names is
/// missing, uses the one next to the info file.
std::unique_ptr<TInstalledPlugin> ReadPluginInfoFile(StringView path, const TDatabaseFolders& folders, bool findState);
/// Throws an exception if the file cannot be written.
void WritePluginInfoFile(StringView path, const TDatabaseFolders& folders, const TInstalledPlugin& plugin);

// These read and write one of the plug-in files that an info file lists.
TPluginFileInfo ReadFileRecord(const TNFOFile& info, int index, StringView hostFolder);
void WriteFileRecord(TNFOFile& info, int index, const TPluginFileInfo& file, StringView hostFolder);

String ExpandPathMacro(StringView text, StringView folder, StringView macro);
/// If the path begins with the folder, replaces that part with the macro.
String MakeMacroPath(StringView path, StringView folder, StringView macro);

inline constexpr StringView HostPathMacro = u"%OVPath%";
inline constexpr StringView DatabasePathMacro = u"%OVPluginDBPath%";

}  // namespace meshlo
