#include <cerrno>
#include <cstring>
#include <filesystem>
#include <unordered_set>

#include "hosting/StateFile.h"
#include "hosting/WrapperState.h"
#include "platform/Files.h"
#include "plugindb/DraftFolder.h"
#include "plugindb/InstalledPluginList.h"
#include "plugindb/PluginFormat.h"
#include "runtime/DiskName.h"
#include "runtime/Scope.h"
#include "vantic/MakerPlugins.h"

// Writes the database. Other processes can read it at any time, and several can write it at the same time. Each
// therefore writes a folder of its own, which replaces the old one when it is complete.

namespace meshlo {
namespace {

constexpr StringView InfoExtension = u".nfo", PictureExtension = u".png";
constexpr std::size_t MaxFileNameLength = 80;

String RoleFolder(bool effect) { return effect ? u"Effects/" : u"Generators/"; }

bool IsKnown(const TInstalledPlugin& plugin) { return plugin.EffectState() != KnownState::Unknown; }

/// Returns the state with which the wrapper hosts the plug-in.
std::vector<std::byte> BuildWrapperState(const TInstalledPlugin& plugin) {
  TPluginFileInfo& file = plugin.BestFile();
  const String name = file.FileName.empty() ? plugin.Name : ExtractFileNameNoExt(file.FileName);
  // If there are several files, the wrapper searches for the one that fits the machine.
  TPluginRecord record = MakePluginRecord(plugin.BestKind, name, plugin.FileCount() == 1 ? file.FileName : String());
  record.ClassId = file.GetGUID();
  if (file.UniqueId != 0) record.Flags = PluginRecordFlag::SubPlugin;
  record.SubPluginId = static_cast<std::int32_t>(file.UniqueId);

  bool has32 = false, has64 = false;
  for (const auto& [slot, one] : plugin.Files()) {
    has32 |= one->BitSize == PluginBits::Bits32;
    has64 |= one->BitSize == PluginBits::Bits64;
  }
  TMemoryStream state;
  WriteWrapperStateData(state, record, has64 && !has32, !has64 || !has32, file.Vendor);
  return state.Take();
}

/// Returns all files with this extension in the folder and its subfolders. The paths are in lower case and have no
/// extension.
std::unordered_set<String> ListFiles(const String& folder, StringView extension) {
  TStringList files;
  const String extensions[] = {UpperCase(extension)};
  ScanFolderFiles(folder, extensions, files, ScanSubfolders | ScanHidden | ScanWithoutExtension);
  std::unordered_set<String> paths;
  for (const auto& file : files) paths.insert(LowerCase(file.Text));
  return paths;
}

void CopyNewFile(const String& from, const String& to) {
  TFileStream source(from, FileMode::Read);
  TFileStream(to, FileMode::Create).CopyFrom(source, 0);
}

/// A hard link needs no space, and keeps a picture that cannot be read. Disks without hard links get a copy.
void LinkPicture(const String& from, const String& to) {
  std::error_code error;
  std::filesystem::create_hard_link(DiskName(from), DiskName(to), error);
  if (error) CopyFolder(from, to);
}

void ReplaceFolder(const String& folder, const String& place) {
  if (ExchangeFolders(folder, place) || RenameFile(folder, place)) return;
  DeleteFolderTree(place);
  if (!RenameFile(folder, place)) throw EInOutError(u"Cannot replace folder \"" + place + u"\".");
}

}  // namespace

/// The names of existing files, which are read only once. Searching the disk for each file takes longer the more files
/// a folder has.
struct TInstalledPluginList::TStoring {
  const String Folder;  // replaces "Installed/" when it is complete
  const std::unordered_set<String> Pictures, DefaultStates;
  std::unordered_set<String> Taken{};  // used paths, in the form of ListFiles

  /// Returns a free path for the state file. The file is named after the plug-in or one of its files, or gets a number.
  String MakeStateFileName(const String& folder, const TInstalledPlugin& plugin) {
    String path;
    const auto take = [&](StringView name, StringView suffix) {
      path = folder + MakeSafeFileName(name.substr(0, MaxFileNameLength)).append(suffix);
      return Taken.insert(LowerCase(path)).second;
    };
    bool isFree = take(plugin.Name, {});
    plugin.ForEachFile([&](int, TPluginFileInfo& file) {
      isFree = isFree || take(ExtractFileNameNoExt(file.FileName), {});
      return !isFree;
    });
    for (int number = 2; !isFree; ++number) isFree = take(plugin.Name, u"_" + IntToText(number));
    return path + String(StateFileExtension);
  }
};

void TInstalledPluginList::StoreAll() {
  Log(u"Store all presets - count=" + IntToText(std::ssize(plugins_)) + u" dbpath=\"" + Folders.Database + u"\"", 1);
  const AtExit finished([this] { Log(u"Finished (store all presets)", -1); });
  const TDraftFolder draft(Folders.Database);
  const String installed = InstalledFolder(), folder = draft.Path;
  for (const bool effect : {true, false}) {
    if (!ForceDirectories(folder + RoleFolder(effect)))
      throw EInOutError(u"Cannot create folder \"" + Folders.Database + u"\". " + ToUtf16(std::strerror(errno)));
  }
  TStoring storing{folder, ListFiles(installed, PictureExtension), ListFiles(DefaultStatesFolder, StateFileExtension)};
  for (const auto& plugin : plugins_) StorePlugin(*plugin, storing);

  ForceDirectories(installed);
  for (const bool effect : {true, false}) ReplaceFolder(folder + RoleFolder(effect), installed + RoleFolder(effect));
  for (const String& other : ListSubfolders(installed)) {
    const String ours[] = {RoleFolder(true), RoleFolder(false), String(PluginIDsFolder)};
    if (std::ranges::none_of(ours, [&other](StringView name) { return SameText(other + u"/", name); }))
      DeleteFolderTree(installed + other);
  }
}

/// If it is unknown whether the plug-in is an effect or an instrument, stores it in both folders.
void TInstalledPluginList::StorePlugin(TInstalledPlugin& plugin, TStoring& storing) {
  const bool isKnown = IsKnown(plugin), isEffect = plugin.EffectState() == KnownState::Yes;
  const String old = WideChangeFileExt(plugin.StateFileName, {});
  const String picture = storing.Pictures.contains(LowerCase(old)) ? old + String(PictureExtension) : String();
  if (!isKnown || isEffect) StorePluginAs(plugin, true, storing, picture);
  if (!isKnown || !isEffect) StorePluginAs(plugin, false, storing, picture);
}

void TInstalledPluginList::StorePluginAs(TInstalledPlugin& plugin, bool effect, TStoring& storing,
                                         const String& picture) {
  Log(u"Store preset \"" + plugin.Name + u"\" - effect=" + IntToText(effect));
  const String role = storing.Folder + RoleFolder(effect), kind = role + KindFolder(plugin.BestKind);
  ForceDirectories(kind);
  const String state = storing.MakeStateFileName(kind, plugin), info = WideChangeFileExt(state, InfoExtension);
  plugin.StateFileName = InstalledFolder() + state.substr(storing.Folder.size());
  if (plugin.HasUsableFile()) SaveStateFile(plugin, effect, state, storing);
  WritePluginInfoFile(info, Folders, plugin);
  if (!picture.empty()) LinkPicture(picture, WideChangeFileExt(state, PictureExtension));
  if (!plugin.HasNewFile() || !plugin.HasUsableFile()) return;
  ForceDirectories(role + u"New/");
  for (const String& file : {state, info}) CopyNewFile(file, role + u"New/" + ExtractFileName(file));
}

void TInstalledPluginList::SaveStateFile(const TInstalledPlugin& plugin, bool effect, const String& path,
                                         const TStoring& storing) const {
  const String ready = DefaultStatesFolder + MakeSafeFileName(plugin.Name);
  if (storing.DefaultStates.contains(LowerCase(ready)) && CopyFile(ready + String(StateFileExtension), path, false)) {
    return Log(u"Save \"" + plugin.Name + u"\" - copied default preset");
  }
  TOVPluginInfo info;
  info.DisplayName = plugin.Name;
  info.IsGenerator = !effect;
  std::vector<std::byte> state;
  if (IsNativeKind(plugin.BestKind)) {
    info.PluginName = plugin.BestFile().Name.empty() ? plugin.Name : plugin.BestFile().Name;
    info.Kind = KindFor(effect, plugin.BestKind);
  } else {
    info.PluginName = WrapperPluginName;
    info.Kind = effect ? PluginKind::NativeEffect : PluginKind::NativeGenerator;
    state = BuildWrapperState(plugin);
    info.State = state;
  }
  TMemoryStream bytes;
  WriteSinglePluginStateFile(bytes, StateFileFormat, info);
  TFileStream(path, FileMode::Create).Put(bytes.Bytes());
  Log(u"Save \"" + plugin.Name + u"\": created preset file \"" + plugin.StateFileName + u"\"");
}

void TInstalledPluginList::StoreVerifiedIDs() const {
  TNFOFile ids(InstalledFolder() + String(VerifiedIDsFile));
  std::unordered_set<String> written;  // the first entry for each key is used
  for (const auto& plugin : plugins_) {
    const String info = InstalledRelativePath(Folders.Database, WideChangeFileExt(plugin->StateFileName, u".NFO"));
    for (const auto& [slot, file] : plugin->Files()) {
      const TPluginFormat* format = PluginFormats().FindFormatForKind(file->Kind);
      const String id = format ? format->GetPluginIDText(*file) : String();
      const String key = VerifiedIDKey(id, file->Kind, file->BitSize);
      if (!id.empty() && written.insert(LowerCase(key)).second) ids.WriteString(key, info);
    }
  }
  ForceDirectories(InstalledFolder());
  ReplaceFile(ids.FileName, [&ids](TFileStream& file) { ids.Lines().SaveToStream(file); });
}

}  // namespace meshlo
