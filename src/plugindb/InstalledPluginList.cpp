/*
 * Loads the database's plug-ins into a list, merges scanned files into it, and removes or collects
 * files. ReadPlugins parses the info files and returns what the list lacks: LoadExisting appends
 * that, while FilesOfOtherProcesses only reports the new files in it. version_ links the two, as
 * it tells whether the folder has changed since it was loaded. KeyText serves to recognize
 * plug-ins that are already present, so it must be up to date when plug-ins are read.
 */
#include "plugindb/InstalledPluginList.h"

#include <sys/stat.h>

#include <algorithm>
#include <unordered_set>

#include "platform/Files.h"
#include "platform/StringList.h"
#include "plugindb/PluginFormat.h"
#include "runtime/DiskName.h"

namespace meshlo {
namespace {

// Stricter than SameFile, which cannot tell apart several plug-ins in one file.
constexpr unsigned SameInAllRespects = SameFile | MatchFlag::Identity | MatchFlag::Arch;

/// Returns whether the format of `file` combines both files into one plug-in. They may have different bit sizes only if
/// the options or the format permit it.
bool FormatCombines(TPluginFileInfo& file, TPluginFileInfo& other, unsigned options) {
  const TPluginFormat* format = PluginFormats().FindFormatForKind(file.Kind);
  if (!format || !format->IsSamePlugin(file, other, options)) return false;
  return file.BitSize == other.BitSize || options & CombineOption::BitSizes ||
         format->Has(FormatFlag::CombinesBitSizes);
}

/// Returns a value that changes whenever the content of the folder is stored again.
std::vector<std::pair<std::uint64_t, std::int64_t>> VersionOf(const String& installed) {
  std::vector<std::pair<std::uint64_t, std::int64_t>> version;
  for (const StringView role : {u"Effects", u"Generators"}) {
    // If a folder does not exist, stat leaves the zeros in place, so a missing folder has a stable
    // version too.
    struct stat info {};
    ::stat(DiskName(installed + String(role)).c_str(), &info);
    version.emplace_back(info.st_ino, info.st_ctim.tv_nsec);
  }
  return version;
}

}  // namespace

/// Tries again if another process has replaced the folder while it was read.
void TInstalledPluginList::LoadExisting() {
  Log(u"LoadExistingPresets", 1);
  constexpr int maxTries = 5;
  std::vector<std::unique_ptr<TInstalledPlugin>> found;
  for (int i = 0; i < maxTries; ++i) {
    // The version is taken before reading and compared afterwards, so equal values mean that the
    // folder was not replaced in between. If all five tries fail, the last result is used with the
    // version from before it. IsCurrent then returns false, and FilesOfOtherProcesses reads the
    // folder again.
    version_ = VersionOf(InstalledFolder());
    found = ReadPlugins();
    if (version_ == VersionOf(InstalledFolder())) break;
  }
  std::ranges::move(found, std::back_inserter(plugins_));
  Log(u"Finished (LoadExistingPresets) - count=" + IntToText(std::ssize(plugins_)), -1);
}

bool TInstalledPluginList::IsCurrent() const { return version_ == VersionOf(InstalledFolder()); }

std::vector<TPluginFileInfo> TInstalledPluginList::FilesOfOtherProcesses(
    const std::vector<TPluginFileInfo>& known) const {
  std::vector<TPluginFileInfo> files;
  if (IsCurrent()) return files;
  for (const auto& plugin : ReadPlugins()) {
    for (const auto& [slot, file] : plugin->Files()) {
      // ReadPlugins only drops plug-ins whose whole set of files is in the list. If another
      // process has added a second file to a known plug-in, its key differs and both files arrive
      // here, but only the second is reported.
      const bool isKnown = FindPluginWithFile(*file) || std::ranges::any_of(known, [&own = *file](const auto& other) {
                             return TPluginFileInfo::MatchFileInfos(own, other, SameFile);
                           });
      if (!isKnown) files.push_back(*file);
    }
  }
  return files;
}

/// Returns the plug-ins that the list does not have yet.
std::vector<std::unique_ptr<TInstalledPlugin>> TInstalledPluginList::ReadPlugins() const {
  std::vector<std::unique_ptr<TInstalledPlugin>> found;
  TStringList files;
  const String extension[] = {u".NFO"};
  ScanFolderFiles(InstalledFolder(), extension, files, ScanSubfolders | ScanHidden);
  std::unordered_set<String> known;
  for (const auto& plugin : plugins_) known.insert(plugin->KeyText);
  for (const auto& file : files) {
    const bool isCopy = EndsWithText(ExtractFilePath(file.Text), u"New/") ||
                        StartsWithText(file.Text, InstalledFolder() + String(PluginIDsFolder));
    if (isCopy) continue;
    auto plugin = ReadPluginInfoFile(file.Text, Folders, true);
    // The insertion also filters duplicates among the info files themselves, so the first one read
    // is kept.
    if (plugin && known.insert(plugin->KeyText).second) found.push_back(std::move(plugin));
  }
  return found;
}

void TInstalledPluginList::AddPluginFiles(std::vector<TPluginFileInfo>& files, unsigned options) {
  for (TPluginFileInfo& file : files) AddPluginFile(file, options);
}

// Failed files skip the search and always get a plug-in of their own. Other files join the first
// matching plug-in with a free slot: if it has a 32-bit VST file in slot 2, a 64-bit one goes to
// slot 3.
void TInstalledPluginList::AddPluginFile(TPluginFileInfo& file, unsigned options) {
  if (!(file.ScanFlags & ScanFlag::Failed)) {
    bool known = false;
    for (const auto& plugin : plugins_) {
      TPluginFileInfo& own = plugin->BestFile();
      // Each format judges only from its own side, so one that agrees is enough.
      if (!FormatCombines(file, own, options) && !FormatCombines(own, file, options)) continue;
      const TPluginFileInfo* present = plugin->FindFile(file.Kind, file.BitSize);
      if (!present) return plugin->AddFile(std::make_unique<TPluginFileInfo>(file), true);
      // The slot is taken. The search goes on even if the file is the same, because a later
      // plug-in may have room for it.
      known |= TPluginFileInfo::MatchFileInfos(file, *present, SameInAllRespects);
    }
    if (known) return;
  }
  auto plugin = std::make_unique<TInstalledPlugin>();
  plugin->Name = file.Name;
  // This precedes AddFile, which falls back to the bare file name only if the name is still empty.
  if (const TPluginFormat* format = PluginFormats().FindFormatForKind(file.Kind); format && file.Name.empty()) {
    plugin->Name = format->GetPluginNameFromFile(file.FileName);
  }
  plugin->AddFile(std::make_unique<TPluginFileInfo>(file), true);
  plugins_.push_back(std::move(plugin));
}

// Several plug-ins may share one file, in which case the first in the list is returned.
TInstalledPlugin* TInstalledPluginList::FindPluginWithFile(const TPluginFileInfo& file) const {
  const bool byName = FamilyOf(file.Kind) == PluginKind::AudioUnitEffect;  // AudioUnits are not files
  const unsigned criteria = byName ? MatchFlag::Family | MatchFlag::Name : SameFile;
  for (const auto& plugin : plugins_) {
    for (const auto& [slot, own] : plugin->Files()) {
      if (TPluginFileInfo::MatchFileInfos(*own, file, criteria)) return plugin.get();
    }
  }
  return nullptr;
}

void TInstalledPluginList::RemoveFiles(const std::function<bool(TInstalledPlugin&, TPluginFileInfo&)>& predicate) {
  std::erase_if(plugins_, [&](const auto& plugin) {
    plugin->RemoveFilesWhere(predicate);
    // RemoveFilesWhere refreshes KeyText but not BestKind, which could otherwise name a kind that
    // is gone.
    plugin->UpdateBestKind();
    if (plugin->FileCount() > 0) return false;
    Log(u"preset removed: " + plugin->Name);
    return true;
  });
}

std::vector<TPluginFileInfo> TInstalledPluginList::CollectFiles() const {
  std::vector<TPluginFileInfo> files;
  for (const auto& plugin : plugins_) {
    for (const auto& [slot, file] : plugin->Files()) files.push_back(*file);
  }
  return files;
}

}  // namespace meshlo
