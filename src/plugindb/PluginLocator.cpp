#include "plugindb/PluginLocator.h"

#include "platform/Files.h"
#include "plugindb/InstalledPluginList.h"
#include "plugindb/PluginFormat.h"

namespace meshlo {
namespace {

/// Calls `take` with the key and the value of each field. Returns the path before them.
template <class Take>
String ParseFields(StringView text, Take take) {
  constexpr StringView fields[] = {u"name=", u"class=", u"vstid=", u"magic=", u"guid="};
  std::vector<String> parts;
  bool isText = false;  // the last part is the path or the name, which may contain "|"
  for (const String& part : Split(text, u'|')) {
    const String start = Trim(part);
    const bool isField = std::ranges::any_of(fields, [&](StringView field) { return StartsWithText(start, field); });
    if (isText && !isField) {
      parts.back() += u'|' + part;
    } else {
      isText = parts.empty() || StartsWithText(start, fields[0]);
      parts.push_back(part);
    }
  }
  for (std::size_t i = 1; i < parts.size(); ++i) {
    const String field = Trim(parts[i]);
    const std::size_t end = std::min(field.find(u'='), field.size());
    take(field.substr(0, end), Trim(StringView(field).substr(std::min(end + 1, field.size()))));
  }
  return parts[0];
}

std::int32_t ToNumber(StringView text, std::int32_t fallback) {
  return static_cast<std::int32_t>(TextToInt(text, fallback));
}

TPluginFileInfo ParsePluginInfo(StringView info) {
  TPluginFileInfo file;
  file.Kind = PluginKind::None;
  // Projects may come from systems where paths have backslashes.
  file.FileName = ParseFields(ReplaceAll(info, u"\\", u"/"), [&file](StringView key, StringView value) {
    if (SameText(key, u"name")) file.Name = value;
    if (SameText(key, u"class")) file.Kind = ToNumber(value, PluginKind::None);
    if (SameText(key, u"vstid")) file.UniqueId = static_cast<std::uint32_t>(TextToInt(value, 0));
    if (SameText(key, u"guid")) TextToGuid(value, file.GUID);
  });
  return file;
}

TGuid MakeVst3ID(const TPluginFileInfo& file) {
  const bool derive = IsEmptyGuid(file.GUID) && IsVst2Kind(file.Kind);
  return derive ? MakeVST2ClassGUID(file.Name, file.UniqueId, false) : file.GUID;
}

std::int32_t Vst3KindOf(const TPluginFileInfo& file) {
  return KindFor(IsEffectKind(file.Kind), PluginKind::Vst3Effect);
}
bool MayBeVst3(const TPluginFormat& format, const TPluginFileInfo& file) {
  return !IsVst3Kind(file.Kind) && format.AcceptsKind(PluginKind::Vst3Effect);
}

/// Returns the path of an info file in "Plugin IDs/", or an empty string if the plug-in has no identifier.
String PluginIDFileName(std::int32_t kind, std::uint8_t bitSize, std::uint32_t uniqueId, const TGuid& guid) {
  const StringView suffix = bitSize == PluginBits::Bits64 ? u" [64bit].NFO" : u".NFO";
  if (IsVst2Kind(kind) && uniqueId != 0)
    return u"VST/" + IntToText(static_cast<std::int32_t>(uniqueId)) + String(suffix);
  if (IsVst3Kind(kind) && !IsEmptyGuid(guid)) return u"VST3/" + GuidToText(guid) + String(suffix);
  return {};
}

/// Returns whether an info file describes another plug-in than the wanted VST 2 plug-in. This is the case if it has VST
/// 2 identifiers, some of which may be part of a VST 3 class, but not the wanted one.
bool DescribesOther(const TInstalledPlugin& plugin, const TPluginFileInfo& wanted) {
  bool hasWanted = false, hasOther = false;
  for (const auto& [slot, file] : plugin.Files()) {
    const std::uint32_t uniqueId = IsVst2Kind(file->Kind) ? file->UniqueId : GetVST2UniqueId(file->GUID);
    hasWanted = hasWanted || uniqueId == wanted.UniqueId;
    hasOther = hasOther || uniqueId != 0;
  }
  return IsVst2Kind(wanted.Kind) && wanted.UniqueId != 0 && hasOther && !hasWanted;
}

/// Returns the plug-in file of this kind that an info file lists, or nullptr if that file does not exist.
const TPluginFileInfo* FindExisting(const TInstalledPlugin& plugin, std::int32_t kind, std::uint8_t bitSize) {
  const TPluginFileInfo* file = plugin.FindFile(kind, bitSize);
  const TPluginFormat* format = file ? PluginFormats().FindFormatForKind(file->Kind) : nullptr;
  return format && format->PluginFileExists(*file) ? file : nullptr;
}

}  // namespace

String ParsePluginID(StringView text, TPluginIdentity& identity) {
  identity = {};
  return ParseFields(text, [&identity](StringView key, StringView value) {
    if (SameText(key, u"class")) identity.Kind = ToNumber(value, PluginKind::None);
    if (SameText(key, u"magic")) identity.UniqueId = static_cast<std::uint32_t>(TextToInt(value, 0));
    if (SameText(key, u"guid")) TextToGuid(value, identity.GUID);
  });
}

String FormatPluginID(StringView path, const TPluginIdentity& identity) {
  String text(path);
  if (identity.Kind == PluginKind::None) return text;
  text += u"|class=" + IntToText(identity.Kind);
  if (identity.UniqueId != 0) text += u"|magic=" + IntToText(static_cast<std::int32_t>(identity.UniqueId));
  if (!IsEmptyGuid(identity.GUID)) text += u"|guid=" + GuidToText(identity.GUID);
  return text;
}

bool IsInstalledPlugin(StringView name, std::int32_t kind, StringView file) {
  const TPluginFormat* format = PluginFormats().FindFormatForKind(kind);
  if (!format) return false;
  TPluginFileInfo plugin;
  plugin.Name = name;
  plugin.Kind = kind;
  TPluginIdentity identity;
  for (const TPluginSearchFolder& folder : format->GetDefaultSearchPaths()) {
    const String places[] = {folder.Path};
    if (folder.Kind == kind && format->LocatePluginFile(places, plugin, identity) == file) return true;
  }
  return false;
}

String LocatePlugin(StringView databaseFolder, TPluginSearchPathList& searchPaths, StringView info,
                    std::uint8_t bitSize, std::int32_t kind) {
  return TPluginLocator(databaseFolder, searchPaths).Locate(info, bitSize, kind);
}

TPluginLocator::TPluginLocator(StringView databaseFolder, TPluginSearchPathList& searchPaths)
    : searchPaths_(searchPaths),
      folders_{String(databaseFolder), searchPaths.HostPath},
      verifiedIDs_(InstalledPath(databaseFolder, VerifiedIDsFile)) {
  LoadVerifiedIDs();
}

String TPluginLocator::Locate(StringView info, std::uint8_t bitSize, std::int32_t kind) {
  searchPaths_.Load();
  TPluginFileInfo file = ParsePluginInfo(info);
  if (file.Name.empty()) file.Name = ExtractFileNameNoExt(file.FileName);
  if (file.Kind == PluginKind::None) file.Kind = kind;
  if (file.Kind == PluginKind::None) file.Kind = KindFromExtension(file.FileName);
  file.BitSize = bitSize;

  const TPluginFormat* const format = PluginFormats().FindFormatForKind(file.Kind);
  if (!format) return {};
  std::vector<String> folders;
  if (format->Has(FormatFlag::FileBased)) {
    // The folders of VST plug-ins contain both effects and instruments.
    const bool isNative = IsNativeKind(file.Kind) && kind != PluginKind::None;
    const bool effects = !isNative || IsEffectKind(file.Kind), generators = !isNative || !effects;
    folders = searchPaths_.GetFormatPaths(
        *format, (effects ? SearchFilter::Effects : 0u) | (generators ? SearchFilter::Generators : 0u));
  }

  // If libraries may contain several plug-ins, search by file name before identifier. WaveShells are the exception.
  using Self = TPluginLocator;
  using Attempt = Located (Self::*)(const Wanted&);
  static constexpr Attempt nameFirst[] = {&Self::ByPath,   &Self::ByFileName, &Self::ByVerifiedID,
                                          &Self::ByIDFile, &Self::ByVst3ID,   &Self::ByInfoFile},
                           identifierFirst[] = {&Self::ByPath,   &Self::ByVerifiedID, &Self::ByIDFile,
                                                &Self::ByVst3ID, &Self::ByFileName,   &Self::ByInfoFile};
  const bool isShell = format->Has(FormatFlag::HasShells) && FindText(file.FileName, u"waveshell") == String::npos;
  const Wanted wanted{std::move(file), *format, std::move(folders)};
  for (const Attempt attempt : isShell ? nameFirst : identifierFirst) {
    const Located found = (this->*attempt)(wanted);
    if (!found.Path.empty() || found.Identity.Kind != PluginKind::None) {
      return FormatPluginID(found.Path, found.Identity);
    }
  }
  return {};
}

TPluginLocator::Located TPluginLocator::ByPath(const Wanted& wanted) {
  const TPluginFileInfo& file = wanted.File;
  const bool isThere = wanted.Format.Has(FormatFlag::FileBased) && wanted.Format.PluginFileExists(file) &&
                       !IsOtherPlugin(wanted, file.FileName);
  return isThere ? Located{file.FileName, {file.Kind, file.UniqueId, file.GUID, file.BitSize}} : Located();
}

/// Searches one folder at a time, because the first file with that name may be another plug-in.
TPluginLocator::Located TPluginLocator::ByFileName(const Wanted& wanted) {
  Located found;
  if (!wanted.Format.Has(FormatFlag::FileBased)) {
    found.Path = wanted.Format.LocatePluginFile(wanted.Folders, wanted.File, found.Identity);
    return found;
  }
  for (const String& folder : wanted.Folders) {
    found.Path = wanted.Format.LocatePluginFile({&folder, 1}, wanted.File, found.Identity);
    if (!found.Path.empty() && !IsOtherPlugin(wanted, found.Path)) return found;
  }
  return {};
}

TPluginLocator::Located TPluginLocator::ToLocated(const TPluginFileInfo* file) {
  return file ? Located{file->FileName, {file->Kind, file->UniqueId, file->GUID, file->BitSize}} : Located();
}

TPluginLocator::Located TPluginLocator::ByVerifiedID(const Wanted& wanted) {
  return ToLocated(FindVerifiedID(wanted.Format, wanted.File).get());
}

/// Searches the host's folder, which has an info file for each identifier.
TPluginLocator::Located TPluginLocator::ByIDFile(const Wanted& wanted) {
  const TPluginFileInfo& file = wanted.File;
  if (!wanted.Format.Has(FormatFlag::HasIdentifiers)) return {};
  const String folder = InstalledPath(folders_.Database, PluginIDsFolder);
  String name = PluginIDFileName(file.Kind, file.BitSize, file.UniqueId, file.GUID);
  if (MayBeVst3(wanted.Format, file) && (name.empty() || !FileExistsNotDir(folder + name))) {
    name = PluginIDFileName(PluginKind::Vst3Effect, file.BitSize, 0, MakeVst3ID(file));
  }
  const auto plugin = ReadPluginInfoFile(folder + name, folders_, true);
  if (!plugin || DescribesOther(*plugin, file)) return {};
  for (const std::int32_t kind : {Vst3KindOf(file), file.Kind}) {
    const TPluginFileInfo* const found = FindExisting(*plugin, kind, file.BitSize);
    if (!found) continue;
    // In another format, the plug-in has another identifier.
    const Wanted own =
        wanted.Format.IsOwnKind(kind) ? wanted : Wanted{*found, *PluginFormats().FindFormatForKind(kind), {}};
    if (!IsOtherPlugin(own, found->FileName)) return ToLocated(found);
  }
  return {};
}

/// Searches for the VST 3 version of a VST 2 plug-in.
TPluginLocator::Located TPluginLocator::ByVst3ID(const Wanted& wanted) {
  TPluginFileInfo other = wanted.File;
  const TPluginFormat* const vst3 = PluginFormats().FindFormatForKind(Vst3KindOf(other));
  if (!vst3 || !MayBeVst3(wanted.Format, other)) return {};
  other.GUID = MakeVst3ID(other);
  other.Kind = Vst3KindOf(other);
  return ToLocated(FindVerifiedID(*vst3, other).get());
}

/// Searches the database for an info file with the name that the plug-in's file had on the other machine.
TPluginLocator::Located TPluginLocator::ByInfoFile(const Wanted& wanted) {
  const String name = WideChangeFileExt(ExtractFileName(wanted.File.FileName), u".NFO");
  const auto plugin = ReadPluginInfoFile(FindFileInTree(name, InstalledPath(folders_.Database, {})), folders_, false);
  const TPluginFileInfo* found = plugin ? plugin->FindFile(wanted.File.Kind, wanted.File.BitSize) : nullptr;
  if (!found) return {};
  if (wanted.Format.PluginFileExists(*found)) {
    return IsOtherPlugin(wanted, found->FileName) ? Located() : Located{found->FileName, {}};
  }
  Wanted renamed = wanted;
  renamed.File.FileName = found->FileKey;
  return ByFileName(renamed);
}

bool TPluginLocator::IsOtherPlugin(const Wanted& wanted, StringView path) {
  const String id = wanted.Format.GetPluginIDText(wanted.File);
  if (id.empty() || verifiedIDs_.Lines().Count() == 0) return false;
  if (const auto own = FindVerifiedID(wanted.Format, wanted.File); own && SameText(own->FileName, path)) return false;
  // Keep the database in memory, because reading it takes long, and each module of a project may need it while the
  // project opens.
  static TInstalledPluginList list;
  static std::vector<TPluginFileInfo> known;
  list.Folders = folders_;
  if (!list.IsCurrent()) {
    list.Clear();
    list.LoadExisting();
    known = list.CollectFiles();
  }
  bool isKnown = false;
  for (const TPluginFileInfo& file : known) {
    if (!wanted.Format.IsOwnKind(file.Kind) || !SameText(file.FileName, path)) continue;
    const String other = wanted.Format.GetPluginIDText(file);
    // In projects saved on Debian 13, the identifiers of LSP's plug-ins may lack the last letter.
    const bool lacksLetter = IsVst2Kind(file.Kind) && wanted.File.UniqueId == (file.UniqueId & 0xFFFFFF00);
    if (other.empty() || lacksLetter || SameText(other, id)) return false;
    isKnown = true;
  }
  return isKnown;
}

void TPluginLocator::LoadVerifiedIDs() {
  try {
    if (FileExistsNotDir(verifiedIDs_.FileName)) verifiedIDs_.Load();
  } catch (const Exception&) {  // the plug-in may be found in other ways
  }
  // Older databases had other identifiers for AudioUnits.
  const TPluginFormat* const audioUnits = PluginFormats().FindFormatForKind(PluginKind::AudioUnitEffect);
  constexpr StringView prefix = u"AU:64:";
  TStringList& lines = verifiedIDs_.Lines();
  for (int i = 0; audioUnits && i < lines.Count(); ++i) {
    const String id = StartsWithText(lines[i], prefix) ? lines.Name(i).substr(prefix.size()) : String();
    if (id.find_first_not_of(u"0123456789") == String::npos) continue;
    const String info = lines.ValueFromIndex(i);
    const auto file =
        LoadIDInfoFile(ResolveInstalledPath(folders_.Database, info), PluginKind::AudioUnitEffect, PluginBits::Bits64);
    if (!file || IsEmptyGuid(file->GUID)) continue;
    lines.Put(i, VerifiedIDKey(audioUnits->GetPluginIDText(*file), file->Kind, file->BitSize) + u"=" + info);
  }
}

std::unique_ptr<TPluginFileInfo> TPluginLocator::FindVerifiedID(const TPluginFormat& format,
                                                                const TPluginFileInfo& file) const {
  const String id = format.GetPluginIDText(file);
  if (id.empty()) return nullptr;
  String info = verifiedIDs_.ReadString(VerifiedIDKey(id, file.Kind, file.BitSize));
  if (info.empty()) info = verifiedIDs_.ReadString(id);
  if (info.empty()) return nullptr;
  auto found = LoadIDInfoFile(ResolveInstalledPath(folders_.Database, info), file.Kind, file.BitSize);
  // The list may be older than the info files. The file that it names may now describe another plug-in.
  return found && SameText(format.GetPluginIDText(*found), id) ? std::move(found) : nullptr;
}

std::unique_ptr<TPluginFileInfo> TPluginLocator::LoadIDInfoFile(StringView path, std::int32_t kind,
                                                                std::uint8_t bitSize) const {
  const auto plugin = ReadPluginInfoFile(path, folders_, true);
  const TPluginFileInfo* file = plugin ? FindExisting(*plugin, kind, bitSize) : nullptr;
  return file ? std::make_unique<TPluginFileInfo>(*file) : nullptr;
}

}  // namespace meshlo
