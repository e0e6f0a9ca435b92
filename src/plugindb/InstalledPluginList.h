#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "plugindb/DatabasePaths.h"
#include "plugindb/InstalledPlugin.h"
#include "plugindb/PluginInfoFile.h"

namespace meshlo {

/// Receives the log lines of a scan. step: 1 opens a section, -1 closes it.
using ScanLog = std::function<void(StringView text, int step)>;

/// The MatchFlag criteria for records of the same file, which may contain several plug-ins.
inline constexpr unsigned SameFile = MatchFlag::Family | MatchFlag::FileName | MatchFlag::BitSize;

/// The plug-ins in the database. Each has a state file, which adds the plug-in to a graph, and an info file, which
/// describes it. Both are in the folder "Installed/". Only one thread may use the list at a time.
class TInstalledPluginList {
 public:
  ScanLog OnLog;
  TDatabaseFolders Folders;
  String DefaultStatesFolder;  // state files of the host, which are copied instead of writing new ones

  String InstalledFolder() const { return InstalledPath(Folders.Database, {}); }
  const std::vector<std::unique_ptr<TInstalledPlugin>>& Plugins() const { return plugins_; }
  void Clear() { plugins_.clear(); }

  /// Adds the plug-ins that are in the database.
  void LoadExisting();
  /// Returns whether the database has not been stored again since LoadExisting.
  bool IsCurrent() const;
  /// Returns the files that other processes have stored since then, without those in this list or in `known`.
  std::vector<TPluginFileInfo> FilesOfOtherProcesses(const std::vector<TPluginFileInfo>& known) const;
  /// Adds files, and combines those of one plug-in, except for files that failed. options: CombineOption.
  void AddPluginFiles(std::vector<TPluginFileInfo>& files, unsigned options);
  TInstalledPlugin* FindPluginWithFile(const TPluginFileInfo& file) const;
  /// Removes the files for which the predicate returns true, and then the plug-ins that have no files left.
  void RemoveFiles(const std::function<bool(TInstalledPlugin&, TPluginFileInfo&)>& predicate);
  std::vector<TPluginFileInfo> CollectFiles() const;
  /// Gives each plug-in a unique name in its folder. Plug-ins that work come first, and so keep their names.
  void CleanUpNames();

  /// Writes the folder "Installed/" again, except for the part that the host maintains itself. If a file cannot be
  /// written, throws its exception and leaves the folder unchanged.
  void StoreAll();
  /// Writes the file through which plug-ins are found by their identifiers. Throws an exception if that fails.
  void StoreVerifiedIDs() const;

 private:
  void Log(StringView text, int step = 0) const {
    if (OnLog) OnLog(text, step);
  }
  std::vector<std::unique_ptr<TInstalledPlugin>> ReadPlugins() const;
  void AddPluginFile(TPluginFileInfo& file, unsigned options);
  struct TStoring;
  void StorePlugin(TInstalledPlugin& plugin, TStoring& storing);
  /// picture: path of the plug-in's picture, or empty.
  void StorePluginAs(TInstalledPlugin& plugin, bool effect, TStoring& storing, const String& picture);
  void SaveStateFile(const TInstalledPlugin& plugin, bool effect, const String& path, const TStoring& storing) const;

  std::vector<std::unique_ptr<TInstalledPlugin>> plugins_;
  std::vector<std::pair<std::uint64_t, std::int64_t>> version_;  // version of the database when it was loaded
};

}  // namespace meshlo
