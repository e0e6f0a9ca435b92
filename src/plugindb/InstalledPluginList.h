#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "plugindb/DatabasePaths.h"
#include "plugindb/InstalledPlugin.h"
#include "plugindb/PluginInfoFile.h"

namespace meshlo {

/// Takes the lines in which a scan tells what it does. step: 1 opens a section, -1 closes it.
using ScanLog = std::function<void(StringView text, int step)>;

/// MatchFlag criteria by which records are of one file, which may hold several plug-ins.
inline constexpr unsigned SameFile = MatchFlag::Family | MatchFlag::FileName | MatchFlag::BitSize;

/// The plug-ins of the database: each has a state file that adds it and an info file that describes it, below the folder
/// "Installed/". Used by one thread at a time.
class TInstalledPluginList {
 public:
  ScanLog OnLog;
  TDatabaseFolders Folders;
  String DefaultStatesFolder;  // state files of the host that take the place of written ones

  String InstalledFolder() const { return InstalledPath(Folders.Database, {}); }
  const std::vector<std::unique_ptr<TInstalledPlugin>>& Plugins() const { return plugins_; }
  void Clear() { plugins_.clear(); }

  /// Adds what the database has.
  void LoadExisting();
  /// Returns whether the database has not been stored again since LoadExisting.
  bool IsCurrent() const;
  /// What others have stored since then, but for files that are in the list or among the known ones.
  std::vector<TPluginFileInfo> FilesOfOthers(const std::vector<TPluginFileInfo>& known) const;
  /// Joins files of one plug-in; options: CombineOption. A file that failed stands for itself.
  void AddPluginFiles(std::vector<TPluginFileInfo>& files, unsigned options);
  TInstalledPlugin* FindPluginWithFile(const TPluginFileInfo& file) const;
  /// Removes the files for which this holds, and plug-ins that have none left.
  void RemoveFiles(const std::function<bool(TInstalledPlugin&, TPluginFileInfo&)>& predicate);
  std::vector<TPluginFileInfo> CollectFiles() const;
  /// Gives each plug-in a name that no other has in its folder.
  void CleanUpNames();

  /// Writes the folder anew, but for what the host keeps there by itself. Raises the error of a file that cannot be
  /// written; all is as it was then.
  void StoreAll();
  /// Writes the file by which plug-ins are found by their identifiers. May raise, too.
  void StoreVerifiedIDs() const;

 private:
  void Log(StringView text, int step = 0) const {
    if (OnLog) OnLog(text, step);
  }
  std::vector<std::unique_ptr<TInstalledPlugin>> ReadPlugins() const;
  void AddPluginFile(TPluginFileInfo& file, unsigned options);
  struct TStoring;
  void StorePlugin(TInstalledPlugin& plugin, TStoring& storing);
  /// picture: of the plug-in, if there is one.
  void StorePluginAs(TInstalledPlugin& plugin, bool effect, TStoring& storing, const String& picture);
  void SaveStateFile(const TInstalledPlugin& plugin, bool effect, const String& path, const TStoring& storing) const;

  std::vector<std::unique_ptr<TInstalledPlugin>> plugins_;
  std::vector<std::pair<std::uint64_t, std::int64_t>> version_;  // of the database when it was loaded
};

}  // namespace meshlo
