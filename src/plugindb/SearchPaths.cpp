/*
 * Keeps the list of folders to search for plug-ins, fills it from the formats' defaults and from
 * stored settings, and filters it for one format. Kinds and paths are brought to one form both
 * when they are added and when they are looked up, so that equal folders are found again. Merge
 * updates native kinds only where the list has them already, so ResetToDefaults belongs before
 * Load.
 */
#include "plugindb/SearchPaths.h"

#include <algorithm>

#include "platform/Files.h"
#include "platform/ShellFolders.h"
#include "plugindb/PluginInfoFile.h"
#include "runtime/DiskName.h"

namespace meshlo {
namespace {

// Effects and instruments of one VST version share a kind here, so a folder is not listed twice
// for them. Other kinds stay as they are.
std::int32_t Normalized(std::int32_t kind) { return IsVst2Kind(kind) || IsVst3Kind(kind) ? FamilyOf(kind) : kind; }

String WithSlash(StringView path) {
  String folder(path);
  IncludeTrailingSlash(folder);
  return folder;
}

/// Ignores letter case, unless there are two folders whose names differ only in case.
bool IsSameFolder(const String& a, const String& b) {
  // Where both "/lib/VST/" and "/lib/vst/" exist, their names on disk differ and they stay two
  // folders. If the folder does not exist, equal text is enough.
  return SameText(a, b) && (DiskName(a) == DiskName(b) || !DirectoryExists(a));
}

void DeclareList(TCustomSettings& settings, StringView list) {
  settings.AddRecordListSetting(list);
  settings.AddRecordStringField(list, u"path", {});
  settings.AddRecordIntField(list, u"plugclass", PluginKind::None);
  settings.AddRecordBoolField(list, u"selected", true);
  settings.AddRecordBoolField(list, u"custom", false);
}

}  // namespace

int TPluginSearchPathList::IndexOfPath(std::int32_t kind, StringView path) const {
  const auto found = std::ranges::find_if(paths_, [kind = Normalized(kind), folder = WithSlash(path)](const auto& p) {
    return p.Kind == kind && IsSameFolder(p.Path, folder);
  });
  return found == paths_.end() ? -1 : static_cast<int>(found - paths_.begin());
}

int TPluginSearchPathList::IndexOfKind(std::int32_t kind) const {
  const auto found = std::ranges::find(paths_, Normalized(kind), &TPluginSearchPath::Kind);
  return found == paths_.end() ? -1 : static_cast<int>(found - paths_.begin());
}

int TPluginSearchPathList::AddPath(TPluginSearchPath path) {
  // The entry already in the list wins: the Selected and Custom values of the argument are
  // dropped.
  if (const int index = IndexOfPath(path.Kind, path.Path); index >= 0) return index;
  path.Path = WithSlash(path.Path);
  path.Kind = Normalized(path.Kind);
  paths_.push_back(std::move(path));
  return static_cast<int>(paths_.size()) - 1;
}

void TPluginSearchPathList::DeleteKind(std::int32_t kind) {
  std::erase_if(paths_, [kind = Normalized(kind)](const TPluginSearchPath& path) {
    return kind == PluginKind::None || path.Kind == kind;
  });
}

void TPluginSearchPathList::ResetToDefaults() {
  paths_.clear();
  for (const auto& [id, format] : PluginFormats()) {
    for (const TPluginSearchFolder& folder : format->GetDefaultSearchPaths()) AddPath({folder.Path, folder.Kind});
  }
}

void TPluginSearchPathList::Load() {
  const String folder = GetUserLibraryFolder() + u"/Preferences/Corvalis/OV Plugin Scanner";
  ForceDirectories(folder);
  TPlatformSettings settings(folder + u"/searchpaths.ini");
  DeclareList(settings, u"List");
  settings.Load();
  // The older settings are read only when the newer file has no entries, so the two lists are not
  // mixed.
  if (settings.GetItemCount(u"List") > 0) return Merge(settings, u"List");
  TRegSettings old(CurrentUserRoot, u"Software\\Corvalis\\OV Plugin Scanner");
  DeclareList(old, u"Search paths");
  old.Load();
  Merge(old, u"Search paths");
}

void TPluginSearchPathList::Merge(const TCustomSettings& settings, StringView list) {
  // HostPath has to be set before, as it replaces the macro in stored paths.
  for (int i = 0; i < settings.GetItemCount(list); ++i) {
    TPluginSearchPath path{ExpandPathMacro(settings.GetStringItem(list, u"path", i), HostPath, HostPathMacro),
                           settings.GetIntItem(list, u"plugclass", i), settings.GetBoolItem(list, u"custom", i),
                           settings.GetBoolItem(list, u"selected", i)};
    const TPluginFormat* format = PluginFormats().FindFormatForKind(path.Kind);
    // The stored selection counts only for formats that check folders, and there the folder must
    // also be scannable. For the others the path is selected whatever was stored.
    path.Selected =
        !format || !format->Has(FormatFlag::ChecksFolders) || (path.Selected && format->CanScanFolder(path.Path));
    // Native plug-ins are only searched for in the host's own folders. Of a stored path, only the selection is used.
    const int index = IsNativeKind(path.Kind) ? IndexOfKind(path.Kind) : IndexOfPath(path.Kind, path.Path);
    if (index >= 0) {
      paths_[static_cast<std::size_t>(index)].Selected = path.Selected;
    } else if (!IsNativeKind(path.Kind)) {
      AddPath(std::move(path));
    }
  }
}

std::vector<String> TPluginSearchPathList::GetFormatPaths(const TPluginFormat& format, unsigned filter) const {
  std::vector<String> folders;
  // The filter bits add up: Effects with Unselected, 1 + 4 = 5, returns effect folders whether
  // selected or not, and leaves out those of generators.
  for (const TPluginSearchPath& path : paths_) {
    if (!path.Selected && !(filter & SearchFilter::Unselected)) continue;
    if (IsEffectKind(path.Kind) && !(filter & SearchFilter::Effects)) continue;
    if (IsGeneratorKind(path.Kind) && !(filter & SearchFilter::Generators)) continue;
    if (format.IsOwnKind(path.Kind)) folders.push_back(path.Path);
  }
  return folders;
}

}  // namespace meshlo
