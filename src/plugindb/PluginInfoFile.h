#pragma once

#include <memory>

#include "plugindb/InstalledPlugin.h"
#include "plugindb/NfoFile.h"

// The file beside the state file of each plug-in in the database, which says where the plug-in is and what is known of
// it.

namespace meshlo {

/// What macros in the files stand for.
struct TDatabaseFolders {
  String Database;  // "%OVPluginDBPath%"
  String Host;      // "%OVPath%"
};

/// nullptr when the file is missing or names no plug-in file. `findState`: when the state file is missing, the one
/// beside the info file takes its place.
std::unique_ptr<TInstalledPlugin> ReadPluginInfoFile(StringView path, const TDatabaseFolders& folders, bool findState);
/// Raises as a file does.
void WritePluginInfoFile(StringView path, const TDatabaseFolders& folders, const TInstalledPlugin& plugin);

// One of the plug-in files that such a file lists.
TPluginFileInfo ReadFileRecord(const TNFOFile& info, int index, StringView hostFolder);
void WriteFileRecord(TNFOFile& info, int index, const TPluginFileInfo& file, StringView hostFolder);

String ExpandPathMacro(StringView text, StringView folder, StringView macro);
/// The path with the folder that it begins with replaced by the macro.
String MakeMacroPath(StringView path, StringView folder, StringView macro);

inline constexpr StringView HostPathMacro = u"%OVPath%";
inline constexpr StringView DatabasePathMacro = u"%OVPluginDBPath%";

}  // namespace meshlo
