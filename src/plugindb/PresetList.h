#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "plugindb/DatabasePaths.h"
#include "plugindb/PluginInfoFile.h"
#include "plugindb/PluginPresetInfo.h"

namespace meshlo {

/// Takes the lines in which a scan tells what it does. step: 1 opens a section, -1 closes it.
using ScanLog = std::function<void(StringView text, int step)>;

/// MatchFlag criteria by which records are of one file, which may hold several plug-ins.
inline constexpr unsigned SameFile = MatchFlag::Family | MatchFlag::FileName | MatchFlag::BitSize;

/// The plug-ins of the database: one preset for each, below the folder "Installed/", with a state file that adds the
/// plug-in and an info file that describes it. Used by one thread at a time.
class TPluginPresetList {
 public:
  ScanLog OnLog;
  TDatabaseFolders Folders;
  String DefaultPresetsFolder;  // state files of the host that take the place of written ones

  String InstalledFolder() const { return InstalledPath(Folders.Database, {}); }
  const std::vector<std::unique_ptr<TPluginPresetInfo>>& Presets() const { return presets_; }
  void Clear() { presets_.clear(); }

  /// Adds what the database has.
  void LoadExistingPresets();
  /// What others have stored since then, but for files that are in the list or among the known ones.
  std::vector<TPluginFileInfo> FilesOfOthers(const std::vector<TPluginFileInfo>& known) const;
  /// Joins files of one plug-in; options: CombineOption. A file that failed gets a preset of its own.
  void AddPluginFiles(std::vector<TPluginFileInfo>& files, unsigned options);
  TPluginPresetInfo* FindPresetWithFile(const TPluginFileInfo& file) const;
  /// Removes the files for which this holds, and presets that have none left.
  void RemoveFiles(const std::function<bool(TPluginPresetInfo&, TPluginFileInfo&)>& predicate);
  std::vector<TPluginFileInfo> CollectFiles() const;
  /// Gives each preset a name that no other has in its folder.
  void CleanUpNames();

  /// Writes the folder anew, but for what the host keeps there by itself. Raises the error of a file that cannot be
  /// written; all is as it was then.
  void StoreAllPresets();
  /// Writes the file by which plug-ins are found by their identifiers. May raise, too.
  void StoreVerifiedIDs() const;

 private:
  void Log(StringView text, int step = 0) const {
    if (OnLog) OnLog(text, step);
  }
  std::vector<std::unique_ptr<TPluginPresetInfo>> ReadPresets() const;
  void AddPluginFile(TPluginFileInfo& file, unsigned options);
  struct TStoring;
  void StorePreset(TPluginPresetInfo& preset, TStoring& storing);
  /// picture: of the plug-in, if there is one.
  void StorePresetAs(TPluginPresetInfo& preset, bool effect, TStoring& storing, const String& picture);
  void SavePresetFile(const TPluginPresetInfo& preset, bool effect, const String& path, const TStoring& storing) const;

  std::vector<std::unique_ptr<TPluginPresetInfo>> presets_;
  std::vector<std::pair<std::uint64_t, std::int64_t>> version_;  // of the database when it was loaded
};

}  // namespace meshlo
