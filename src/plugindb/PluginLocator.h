#pragma once

#include "plugindb/NfoFile.h"
#include "plugindb/PluginInfoFile.h"
#include "plugindb/SearchPaths.h"

// Projects name their plug-ins as they were on the machine that saved them. Here they are found again.
//
// What is looked for: "PATH|name=NAME|class=KIND|vstid=NUMBER|guid={...}", of which all but the path may be missing.
// What is found: "PATH|class=KIND|magic=NUMBER|guid={...}"; empty for nothing.

namespace meshlo {

/// bitSize: PluginBits. kind: PluginKind, None when it is not known. The folder ends with "/". Main thread.
String LocatePlugin(StringView databaseFolder, TPluginSearchPathList& searchPaths, StringView info,
                    std::uint8_t bitSize, std::int32_t kind);

/// Takes apart what was found. The answer is the path.
String ParsePluginID(StringView text, TPluginIdentity& identity);
String FormatPluginID(StringView path, const TPluginIdentity& identity);

/// Whether the host's installation has a native plug-in of that name in this file.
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

  // The attempts, each with one way to find the plug-in. They answer nothing when it fails.
  Located AtItsPlace(const Wanted& wanted);
  Located ByFileName(const Wanted& wanted);
  Located ByVerifiedID(const Wanted& wanted);
  Located ByIDFile(const Wanted& wanted);
  Located ByVst3ID(const Wanted& wanted);
  Located ByInfoFile(const Wanted& wanted);

  /// Whether the database knows the file, but not as the plug-in that is wanted.
  bool IsAnother(const Wanted& wanted, StringView path);
  void LoadVerifiedIDs();
  std::unique_ptr<TPluginFileInfo> FindVerifiedID(const TPluginFormat& format, const TPluginFileInfo& file) const;
  /// The plug-in file of that kind that an info file names, if it exists.
  std::unique_ptr<TPluginFileInfo> LoadIDInfoFile(StringView path, std::int32_t kind, std::uint8_t bitSize) const;

  TPluginSearchPathList& searchPaths_;
  const TDatabaseFolders folders_;
  TNFOFile verifiedIDs_;
};

}  // namespace meshlo
