/*
 * Reads the plug-in database from its folder into a list of presets, and adds, finds, removes and
 * copies out the file records that they hold. LoadExistingPresets notes a version of the folder
 * along with what it read. FilesOfOthers compares against that version, and reads the folder again
 * only if it has changed. Both go through ReadPresets, which leaves out presets whose KeyText the
 * list already has, so a second load adds no duplicates.
 */
#include "plugindb/PresetList.h"

#include <sys/stat.h>

#include <algorithm>
#include <unordered_set>

#include "platform/Files.h"
#include "platform/StringList.h"
#include "plugindb/PluginFormat.h"
#include "runtime/DiskName.h"

namespace meshlo {
namespace {

// Stricter than SameFile, because a library with several plug-ins has records that differ only in
// their identity.
constexpr unsigned SameInAllRespects = SameFile | MatchFlag::Identity | MatchFlag::Arch;

/// Whether a format calls the two one plug-in, though they may have different bit sizes.
bool SaysSame(TPluginFileInfo& asked, TPluginFileInfo& other, unsigned options) {
  const TPluginFormat* format = PluginFormats().FindFormatForKind(asked.PlugClass);
  if (!format || !format->IsSamePlugin(asked, other, options)) return false;
  return asked.BitSize == other.BitSize || options & CombineOption::BitSizes ||
         format->Has(FormatFlag::CombinesBitSizes);
}

/// Changes whenever the folder's content is stored anew.
std::vector<std::pair<std::uint64_t, std::int64_t>> VersionOf(const String& installed) {
  std::vector<std::pair<std::uint64_t, std::int64_t>> version;
  for (const StringView role : {u"Effects", u"Generators"}) {
    // Zeroed first, so that a folder that cannot be read counts as 0 and 0, and its later
    // appearance changes the version.
    struct stat info {};
    ::stat(DiskName(installed + String(role)).c_str(), &info);
    version.emplace_back(info.st_ino, info.st_ctim.tv_nsec);
  }
  return version;
}

}  // namespace

/// Another process may put a new folder into the place of the one that is read.
void TPluginPresetList::LoadExistingPresets() {
  Log(u"LoadExistingPresets", 1);
  constexpr int mostTries = 5;
  std::vector<std::unique_ptr<TPluginPresetInfo>> found;
  for (int i = 0; i < mostTries; ++i) {
    // Taken before reading. If all tries fail, the last result is kept with this older version, so
    // FilesOfOthers still notices the change.
    version_ = VersionOf(InstalledFolder());
    found = ReadPresets();
    if (version_ == VersionOf(InstalledFolder())) break;
  }
  std::ranges::move(found, std::back_inserter(presets_));
  Log(u"Finished (LoadExistingPresets) - count=" + IntToText(std::ssize(presets_)), -1);
}

std::vector<TPluginFileInfo> TPluginPresetList::FilesOfOthers(const std::vector<TPluginFileInfo>& known) const {
  std::vector<TPluginFileInfo> files;
  if (version_ == VersionOf(InstalledFolder())) return files;
  for (const auto& preset : ReadPresets()) {
    preset->ForEachFile([&](int, TPluginFileInfo& file) {
      const bool isKnown = FindPresetWithFile(file) || std::ranges::any_of(known, [&file](const auto& other) {
                             return TPluginFileInfo::MatchFileInfos(file, other, SameFile);
                           });
      if (!isKnown) files.push_back(file);
      return true;
    });
  }
  return files;
}

/// Those that the list does not have yet.
std::vector<std::unique_ptr<TPluginPresetInfo>> TPluginPresetList::ReadPresets() const {
  std::vector<std::unique_ptr<TPluginPresetInfo>> found;
  TStringList files;
  const String extension[] = {u".NFO"};
  ScanFolderFiles(InstalledFolder(), extension, files, ScanSubfolders | ScanHidden);
  // Starts with the keys in the list and grows with each preset found, so of two info files with
  // the same key only the first counts.
  std::unordered_set<String> known;
  for (const auto& preset : presets_) known.insert(preset->KeyText);
  for (const auto& file : files) {
    const bool isCopy = EndsWithText(ExtractFilePath(file.Text), u"New/") ||
                        StartsWithText(file.Text, InstalledFolder() + String(PluginIDsFolder));
    if (isCopy) continue;
    auto preset = ReadPluginInfoFile(file.Text, Folders, true);
    if (preset && known.insert(preset->KeyText).second) found.push_back(std::move(preset));
  }
  return found;
}

void TPluginPresetList::AddPluginFiles(std::vector<TPluginFileInfo>& files, unsigned options) {
  for (TPluginFileInfo& file : files) AddPluginFile(file, options);
}

void TPluginPresetList::AddPluginFile(TPluginFileInfo& file, unsigned options) {
  if (!(file.ScanFlags & ScanFlag::Failed)) {
    bool known = false;
    // A match whose slot for this kind and bit size is free takes the file at once. With
    // CombineOption::BitSizes, a 64-bit file can thus join a preset that has only the 32-bit one.
    // If the slot is taken, the search goes on, and the file is dropped at the end if an identical
    // record was seen. Otherwise it gets a new preset.
    for (const auto& preset : presets_) {
      TPluginFileInfo& own = preset->BestFile();
      // Asked both ways, since the two files may have different formats and each format decides by
      // its own rules.
      if (!SaysSame(file, own, options) && !SaysSame(own, file, options)) continue;
      const TPluginFileInfo* present = preset->FindFile(file.PlugClass, file.BitSize);
      if (!present) return preset->AddFile(std::make_unique<TPluginFileInfo>(file), true);
      known |= TPluginFileInfo::MatchFileInfos(file, *present, SameInAllRespects);
    }
    if (known) return;
  }
  auto preset = std::make_unique<TPluginPresetInfo>();
  preset->Name = file.Name;
  if (const TPluginFormat* format = PluginFormats().FindFormatForKind(file.PlugClass); format && file.Name.empty()) {
    preset->Name = format->GetPluginNameFromFile(file.FileName);
  }
  preset->AddFile(std::make_unique<TPluginFileInfo>(file), true);
  presets_.push_back(std::move(preset));
}

TPluginPresetInfo* TPluginPresetList::FindPresetWithFile(const TPluginFileInfo& file) const {
  const bool byName = FamilyOf(file.PlugClass) == PluginKind::AudioUnitEffect;  // these are no files
  const unsigned criteria = byName ? MatchFlag::Family | MatchFlag::Name : SameFile;
  for (const auto& preset : presets_) {
    bool found = false;
    preset->ForEachFile([&](int, TPluginFileInfo& own) {
      found = TPluginFileInfo::MatchFileInfos(own, file, criteria);
      // `found` is overwritten for each file, so the walk must end at the first match.
      return !found;
    });
    if (found) return preset.get();
  }
  return nullptr;
}

void TPluginPresetList::RemoveFiles(const std::function<bool(TPluginPresetInfo&, TPluginFileInfo&)>& predicate) {
  std::erase_if(presets_, [&](const auto& preset) {
    preset->RemoveFilesWhere(predicate);
    // Needed even if no file goes, because the predicate may change the records that it is given.
    preset->UpdateBestKind();
    if (preset->FileCount() > 0) return false;
    Log(u"preset removed: " + preset->Name);
    return true;
  });
}

// Returns copies, so changing them does not affect the list.
std::vector<TPluginFileInfo> TPluginPresetList::CollectFiles() const {
  std::vector<TPluginFileInfo> files;
  for (const auto& preset : presets_) {
    preset->ForEachFile([&files](int, TPluginFileInfo& file) {
      files.push_back(file);
      return true;
    });
  }
  return files;
}

}  // namespace meshlo
