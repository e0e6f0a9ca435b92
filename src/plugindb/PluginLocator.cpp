#include "plugindb/PluginLocator.h"

#include "platform/Files.h"
#include "plugindb/NativeFormat.h"
#include "plugindb/PresetList.h"

namespace meshlo {
namespace {

/// Calls `take` with the key and the value of each field after the first "|". The answer is what stands before it.
template <class Take>
String ParseFields(StringView text, Take take) {
  const std::vector<String> parts = Split(text, u'|');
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
  file.PlugClass = PluginKind::None;
  // Projects come from other systems, too.
  file.FileName = ParseFields(ReplaceAll(info, u"\\", u"/"), [&file](StringView key, StringView value) {
    if (SameText(key, u"name")) file.Name = value;
    if (SameText(key, u"class")) file.PlugClass = ToNumber(value, PluginKind::None);
    if (SameText(key, u"vstid")) file.Magic = static_cast<std::uint32_t>(TextToInt(value, 0));
    if (SameText(key, u"guid")) TextToGuid(value, file.GUID);
  });
  return file;
}

bool IsVst3(std::int32_t kind) { return FamilyOf(kind) == PluginKind::Vst3Effect; }
bool IsVst2(std::int32_t kind) { return FamilyOf(kind) == PluginKind::Vst2Effect; }

TGuid MakeVst3ID(const TPluginFileInfo& file) {
  const bool derive = IsEmptyGuid(file.GUID) && IsVst2(file.PlugClass);
  return derive ? MakeVST2ClassGUID(file.Name, file.Magic, false) : file.GUID;
}

/// Below "Plugin IDs/"; empty for a plug-in without an identifier.
String PluginIDFileName(std::int32_t kind, std::uint8_t bitSize, std::uint32_t magic, const TGuid& guid) {
  const StringView ending = bitSize == PluginBits::Bits64 ? u" [64bit].NFO" : u".NFO";
  if (IsVst2(kind) && magic != 0) return u"VST/" + IntToText(static_cast<std::int32_t>(magic)) + String(ending);
  if (IsVst3(kind) && !IsEmptyGuid(guid)) return u"VST3/" + GuidToText(guid) + String(ending);
  return {};
}

}  // namespace

String ParsePluginID(StringView text, TPluginIdentity& identity) {
  identity = {};
  return ParseFields(text, [&identity](StringView key, StringView value) {
    if (SameText(key, u"class")) identity.Kind = ToNumber(value, PluginKind::None);
    if (SameText(key, u"magic")) identity.Magic = static_cast<std::uint32_t>(TextToInt(value, 0));
    if (SameText(key, u"guid")) TextToGuid(value, identity.GUID);
  });
}

String FormatPluginID(StringView path, const TPluginIdentity& identity) {
  String text(path);
  if (identity.Kind == PluginKind::None) return text;
  text += u"|class=" + IntToText(identity.Kind);
  if (identity.Magic != 0) text += u"|magic=" + IntToText(static_cast<std::int32_t>(identity.Magic));
  if (!IsEmptyGuid(identity.GUID)) text += u"|guid=" + GuidToText(identity.GUID);
  return text;
}

bool IsInstalledPlugin(StringView name, std::int32_t kind, StringView file) {
  const TPluginFormat* format = PluginFormats().FindFormatForKind(kind);
  if (!format) return false;
  TPluginFileInfo plugin;
  plugin.Name = name;
  plugin.PlugClass = kind;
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
      verifiedIDs_(InstalledPath(databaseFolder, VerifiedIDsFile)) {}

String TPluginLocator::Locate(StringView info, std::uint8_t bitSize, std::int32_t kind) {
  searchPaths_.Load();
  TPluginFileInfo file = ParsePluginInfo(info);
  if (file.Name.empty()) file.Name = ExtractFileNameNoExt(file.FileName);
  if (file.PlugClass == PluginKind::None) file.PlugClass = kind;
  if (file.PlugClass == PluginKind::None) file.PlugClass = KindFromExtension(file.FileName);
  file.BitSize = bitSize;

  const TPluginFormat* const format = PluginFormats().FindFormatForKind(file.PlugClass);
  std::vector<String> folders;
  if (format && format->Has(FormatFlag::FileBased)) {
    // The folders of VST plug-ins hold both roles.
    const bool isNative = IsNativeKind(file.PlugClass) && kind != PluginKind::None;
    const bool effects = !isNative || IsEffectKind(file.PlugClass), generators = !isNative || !effects;
    folders = searchPaths_.GetFormatPaths(
        *format, (effects ? SearchFilter::Effects : 0u) | (generators ? SearchFilter::Generators : 0u));
  }
  TPluginIdentity identity;
  String path = LocateByFormat(format, folders, file, identity);
  if (format && !format->Has(FormatFlag::FileBased) && path.empty() && identity.Kind != PluginKind::None) {
    return FormatPluginID({}, identity);
  }
  if (path.empty()) {
    const String infoName = WideChangeFileExt(ExtractFileName(file.FileName), u".NFO");
    const auto preset =
        ReadPluginInfoFile(FindFileInTree(infoName, InstalledPath(folders_.Database, {})), folders_, false);
    if (const TPluginFileInfo* found = preset ? preset->FindFile(file.PlugClass, bitSize) : nullptr) {
      if (format && format->PluginFileExists(*found)) {
        path = found->FileName;
      } else {
        file.FileName = found->FileKey;
      }
    }
  }
  if (path.empty()) path = LocateByFormat(format, folders, file, identity);

  const TPluginFormat* const foundFormat = PluginFormats().FindFormatForKind(identity.Kind);
  TPluginFileInfo found;
  found.FileName = path;
  if (foundFormat && !foundFormat->PluginFileExists(found)) {
    path.clear();
    identity.Kind = PluginKind::None;
  }
  return FormatPluginID(path, identity);
}

/// Shells go by their identifiers last, except those that have a library of plug-ins for each identifier.
String TPluginLocator::LocateByFormat(const TPluginFormat* format, const std::vector<String>& folders,
                                      TPluginFileInfo& file, TPluginIdentity& identity) {
  identity = {};
  if (!format) return {};
  const bool ownSearchFirst =
      format->Has(FormatFlag::HasShells) && FindText(file.FileName, u"waveshell") == String::npos;
  for (const bool ownSearch : {ownSearchFirst, !ownSearchFirst}) {
    if (!ownSearch && !format->Has(FormatFlag::HasIdentifiers)) continue;
    const String path =
        ownSearch ? format->LocatePluginFile(folders, file, identity) : LocateByID(*format, file, identity);
    if (!path.empty() || identity.Kind != PluginKind::None) return path;
  }
  return {};
}

String TPluginLocator::LocateByID(const TPluginFormat& format, TPluginFileInfo& file, TPluginIdentity& identity) {
  identity = {};
  try {
    if (verifiedIDs_.Lines().Count() == 0 && FileExistsNotDir(verifiedIDs_.FileName)) verifiedIDs_.Load();
  } catch (const Exception&) {  // there are other ways
  }
  auto found = FindVerifiedID(format, file);

  const std::int32_t vst3Kind = KindFor(IsEffectKind(file.PlugClass), PluginKind::Vst3Effect);
  const bool mayBeVst3 = !IsVst3(file.PlugClass) && format.AcceptsKind(PluginKind::Vst3Effect);
  if (!found) {
    const String folder = InstalledPath(folders_.Database, PluginIDsFolder);
    String name = PluginIDFileName(file.PlugClass, file.BitSize, file.Magic, file.GUID);
    if (mayBeVst3 && (name.empty() || !FileExistsNotDir(folder + name))) {
      name = PluginIDFileName(PluginKind::Vst3Effect, file.BitSize, 0, MakeVst3ID(file));
    }
    if (!name.empty()) {
      found = LoadIDPresetFile(folder + name, vst3Kind, file.BitSize);
      if (!found) found = LoadIDPresetFile(folder + name, file.PlugClass, file.BitSize);
    }
  }
  const TPluginFormat* const vst3 = PluginFormats().FindFormatForKind(vst3Kind);
  if (!found && mayBeVst3 && vst3) {
    TPluginFileInfo other = file;
    other.PlugClass = vst3Kind;
    other.GUID = MakeVst3ID(file);
    found = FindVerifiedID(*vst3, other);
  }
  if (!found) return {};
  identity = {found->PlugClass, found->Magic, found->GUID, found->BitSize};
  return found->FileName;
}

std::unique_ptr<TPluginFileInfo> TPluginLocator::FindVerifiedID(const TPluginFormat& format,
                                                                const TPluginFileInfo& file) const {
  const String id = format.GetPluginIDText(file);
  if (id.empty()) return nullptr;
  String info = verifiedIDs_.ReadString(VerifiedIDKey(id, file.PlugClass, file.BitSize));
  if (info.empty()) info = verifiedIDs_.ReadString(id);
  if (info.empty()) return nullptr;
  auto found = LoadIDPresetFile(ResolveInstalledPath(folders_.Database, info), file.PlugClass, file.BitSize);
  // The list may be older than the info files, whose names may belong to other plug-ins now.
  return found && SameText(format.GetPluginIDText(*found), id) ? std::move(found) : nullptr;
}

std::unique_ptr<TPluginFileInfo> TPluginLocator::LoadIDPresetFile(StringView path, std::int32_t kind,
                                                                  std::uint8_t bitSize) const {
  const auto preset = ReadPluginInfoFile(path, folders_, true);
  const TPluginFileInfo* file = preset ? preset->FindFile(kind, bitSize) : nullptr;
  const TPluginFormat* format = file ? PluginFormats().FindFormatForKind(file->PlugClass) : nullptr;
  return format && format->PluginFileExists(*file) ? std::make_unique<TPluginFileInfo>(*file) : nullptr;
}

}  // namespace meshlo
