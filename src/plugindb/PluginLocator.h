#pragma once

#include "plugindb/NfoFile.h"
#include "plugindb/PluginInfoFile.h"
#include "plugindb/SearchPaths.h"

// A project describes its plug-ins as they were on the machine where it was saved. The functions here find them on this
// machine.
//
// A description has the form "PATH|name=NAME|class=KIND|vstid=NUMBER|guid={...}". All fields but the path may be
// missing.
// A result has the form "PATH|class=KIND|magic=NUMBER|guid={...}". It is empty if nothing was found.

namespace meshlo {

/// bitSize: PluginBits. kind: PluginKind, or None if it is unknown. The folder ends with "/". Main thread.
String LocatePlugin(StringView databaseFolder, TPluginSearchPathList& searchPaths, StringView info,
                    std::uint8_t bitSize, std::int32_t kind);

/// Parses a result. Returns its path, and stores the other fields in `identity`.
String ParsePluginID(StringView text, TPluginIdentity& identity);
String FormatPluginID(StringView path, const TPluginIdentity& identity);

/// Returns whether the file is the native plug-in of that name in the host's installation.
bool IsInstalledPlugin(StringView name, std::int32_t kind, StringView file);

class TPluginLocator {
 public:
  TPluginLocator(StringView databaseFolder, TPluginSearchPathList& searchPaths);
  String Locate(StringView info, std::uint8_t bitSize, std::int32_t kind);

 private:
  struct Wanted {
    TPluginFileInfo File;
    const TPluginFormat& Format;
    std::vector<String> Folders;
  };
  struct Located {
    String Path;
    TPluginIdentity Identity;
  };

  static Located ToLocated(const TPluginFileInfo* file);

  // Each of these tries one way to find the plug-in. The result is empty if that fails.
  Located ByPath(const Wanted& wanted);
  Located ByFileName(const Wanted& wanted);
  Located ByVerifiedID(const Wanted& wanted);
  Located ByIDFile(const Wanted& wanted);
  Located ByVst3ID(const Wanted& wanted);
  Located ByInfoFile(const Wanted& wanted);

  /// Returns whether the file, according to the database, contains other plug-ins, but not the wanted one.
  bool IsOtherPlugin(const Wanted& wanted, StringView path);
  void LoadVerifiedIDs();
  std::unique_ptr<TPluginFileInfo> FindVerifiedID(const TPluginFormat& format, const TPluginFileInfo& file) const;
  /// Returns the plug-in file of this kind that an info file lists, or nullptr if that file does not exist.
  std::unique_ptr<TPluginFileInfo> LoadIDInfoFile(StringView path, std::int32_t kind, std::uint8_t bitSize) const;

  TPluginSearchPathList& searchPaths_;
  const TDatabaseFolders folders_;
  TNFOFile verifiedIDs_;
};

}  // namespace meshlo
