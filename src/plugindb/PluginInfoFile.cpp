/*
 * Converts between the info file of a plug-in and a TInstalledPlugin. Reading accepts two layouts:
 * version 1 with a fixed key for each kind of library, and version 2 with numbered records.
 * Writing produces version 2. Library paths below the host's folder and state file paths below the
 * database folder are stored with a macro in place of the folder, so the writing and reading
 * functions must agree on keys, macros and folders for a path to survive the round trip.
 */
#include "plugindb/PluginInfoFile.h"

#include "hosting/StateFile.h"
#include "platform/Files.h"

namespace meshlo {
namespace {

constexpr std::int32_t WrittenVersion = 2;
constexpr int MaxFiles = 4096;

// The appearance of newly found plug-ins in the host's browser.
constexpr std::int32_t NewPluginIcon = 48;
constexpr StringView NewPluginColor = u"$40B6F6";

// A macro stands for a folder without its final slash, because the text after the macro brings its
// own. With the folder "/Apps/Host/", "%OVPath%/Data" becomes "/Apps/Host/Data", not
// "/Apps/Host//Data".
String WithoutSlash(StringView folder) {
  String path(folder);
  ExcludeTrailingSlash(path);
  return path;
}

/// Version 1 has one file name for each kind of library. All other values apply to the whole plug-in.
void ReadVersion1(const TNFOFile& info, TInstalledPlugin& plugin) {
  constexpr struct {
    StringView Key;
    std::int32_t Family;
    std::uint8_t BitSize;
  } variants[] = {
      {u"ps_pluginfilename_ov", PluginKind::NativeEffect, PluginBits::Bits32},
      {u"ps_pluginfilename_vst_32", PluginKind::Vst2Effect, PluginBits::Bits32},
      {u"ps_pluginfilename_vst_64", PluginKind::Vst2Effect, PluginBits::Bits64},
      {u"ps_pluginfilename_vst3_32", PluginKind::Vst3Effect, PluginBits::Bits32},
      {u"ps_pluginfilename_vst3_64", PluginKind::Vst3Effect, PluginBits::Bits64},
  };
  // These bits belong to the version 1 format. They are translated to ScanFlag one by one below,
  // so the values of ScanFlag can differ from them.
  enum : std::int32_t { Verified = 1, Failed = 2, Has64BitTwin = 8, NoPlugin = 32 };
  const bool isEffect = IsEffectKind(info.ReadInteger(u"ps_plugclass", 0));
  const std::int32_t flags = info.ReadInteger(u"ps_scanflags", 0);

  TPluginFileInfo common;
  common.Name = plugin.Name;
  common.UniqueId = static_cast<std::uint32_t>(info.ReadInteger(u"ps_magic", 0));
  common.GUID = info.ReadGUID(u"ps_guid");
  common.Vendor = info.ReadString(u"ps_vendorname");
  common.Category = info.ReadString(u"ps_category");
  if (flags & Verified) common.ScanFlags |= ScanFlag::Verified;
  if (flags & Failed) common.ScanFlags |= ScanFlag::Failed;
  if (flags & NoPlugin) common.ScanFlags |= ScanFlag::NoPlugin;

  for (const auto& variant : variants) {
    auto file = std::make_unique<TPluginFileInfo>(common);
    file->FileName = info.ReadString(variant.Key);
    if (file->FileName.empty()) continue;
    file->Kind = KindFor(isEffect, variant.Family);
    file->BitSize = variant.BitSize;
    // With this bit, one entry stands for two libraries but names just the 32-bit one. The other
    // name is derived from it: "Delay.dylib" gives "Delay_x64.dylib". The twin must be copied
    // before `file` is moved into the plug-in.
    if (IsNativeKind(file->Kind) && flags & Has64BitTwin) {
      auto twin = std::make_unique<TPluginFileInfo>(*file);
      twin->BitSize = PluginBits::Bits64;
      twin->FileName = WideChangeFileExt(file->FileName, {}) + u"_x64.dylib";
      plugin.AddFile(std::move(twin), false);
    }
    plugin.AddFile(std::move(file), false);
  }
}

void ReadVersion2(const TNFOFile& info, StringView hostFolder, TInstalledPlugin& plugin) {
  // A missing or negative count reads no records. The upper limit keeps a damaged count, such as
  // 2000000000, from causing that many lookups.
  const int count = std::min(info.ReadInteger(u"ps_files", 0), MaxFiles);
  for (int i = 0; i < count; ++i) {
    auto file = std::make_unique<TPluginFileInfo>(ReadFileRecord(info, i, hostFolder));
    // A record without a kind is skipped, but does not end the list: the records after it are
    // still read.
    if (file->Kind != PluginKind::None) plugin.AddFile(std::move(file), false);
  }
}

}  // namespace

String ExpandPathMacro(StringView text, StringView folder, StringView macro) {
  String path(text);
  const String value = WithoutSlash(folder);
  // The search goes on behind the inserted folder. If the folder's own path contained the macro,
  // searching from its start would expand it again without end.
  for (std::size_t at = 0; (at = FindText(path, macro, at)) != String::npos; at += value.size()) {
    path.replace(at, macro.size(), value);
  }
  return path;
}

String MakeMacroPath(StringView path, StringView folder, StringView macro) {
  const String base = WithoutSlash(folder);
  // The folder must end at a slash or at the end of the path. With the base "/Apps/Host",
  // "/Apps/Host/a" becomes "%OVPath%/a", but "/Apps/Host2/a" stays as it is.
  const bool isBelow = StartsWithText(path, base) && (path.size() == base.size() || path[base.size()] == u'/');
  // Every path starts with an empty base, so without the first check "/a" would get a macro
  // although no folder is known.
  if (base.empty() || !isBelow) return String(path);
  return String(macro).append(path.substr(base.size()));
}

TPluginFileInfo ReadFileRecord(const TNFOFile& info, int index, StringView hostFolder) {
  const auto key = [index](StringView name) { return TNFOFile::IndexedKey(name, index); };
  TPluginFileInfo file;
  file.Name = info.ReadString(key(u"ps_file_name"));
  file.FileName = info.ReadString(key(u"ps_file_filename"));
  // If the host's folder is unknown, the macro stays in the name.
  if (!hostFolder.empty()) file.FileName = ExpandPathMacro(file.FileName, hostFolder, HostPathMacro);
  file.Kind = info.ReadInteger(key(u"ps_file_plugclass"), PluginKind::None);
  const std::int32_t type = info.ReadInteger(key(u"ps_file_type"), 0);
  // Any other number leaves the type at the default of TPluginFileInfo.
  if (type == PluginType::Effect || type == PluginType::Generator) file.PlugType = static_cast<std::uint16_t>(type);
  file.BitSize = info.ReadBitSize(key(u"ps_file_bitsize"));
  file.Arch = info.ReadArch(key(u"ps_file_arch"));
  // Identifiers with the highest bit set are stored as negative numbers. WriteFileRecord turns
  // 4294967295 into -1, and this cast turns it back.
  file.UniqueId = static_cast<std::uint32_t>(info.ReadInteger(key(u"ps_file_magic"), 0));
  file.GUID = info.ReadGUID(key(u"ps_file_guid"));
  file.Date = info.ReadDate(key(u"ps_file_date"));
  file.Size = info.ReadInt64(key(u"ps_file_size"), 0);
  file.ScanFlags = info.ReadScanFlags(key(u"ps_file_scanflags"));
  file.Vendor = info.ReadString(key(u"ps_file_vendorname"));
  file.Category = info.ReadString(key(u"ps_file_category"));
  return file;
}

void WriteFileRecord(TNFOFile& info, int index, const TPluginFileInfo& file, StringView hostFolder) {
  const auto key = [index](StringView name) { return TNFOFile::IndexedKey(name, index); };
  info.WriteString(key(u"ps_file_name"), file.Name);
  info.WriteString(key(u"ps_file_filename"), MakeMacroPath(file.FileName, hostFolder, HostPathMacro));
  info.WriteInteger(key(u"ps_file_plugclass"), file.Kind, PluginKind::None);
  info.WriteInteger(key(u"ps_file_type"), file.PlugType, 0);
  info.WriteBitSize(key(u"ps_file_bitsize"), file.BitSize);
  info.WriteArch(key(u"ps_file_arch"), file.Arch);
  info.WriteInteger(key(u"ps_file_magic"), static_cast<std::int32_t>(file.UniqueId), 0);
  if (!IsEmptyGuid(file.GUID)) info.WriteGUID(key(u"ps_file_guid"), file.GUID);
  info.WriteDate(key(u"ps_file_date"), file.Date);
  info.WriteInteger(key(u"ps_file_size"), file.Size, 0);
  info.WriteScanFlags(key(u"ps_file_scanflags"), file.ScanFlags);
  info.WriteString(key(u"ps_file_vendorname"), file.Vendor);
  info.WriteString(key(u"ps_file_category"), file.Category);
}

std::unique_ptr<TInstalledPlugin> ReadPluginInfoFile(StringView path, const TDatabaseFolders& folders, bool findState) {
  if (!FileExistsNotDir(path)) return nullptr;
  TNFOFile info(path);
  try {
    // Callers get the same nullptr for a file that fails to load with an Exception as for a
    // missing one.
    info.Load();
  } catch (const Exception&) {
    return nullptr;
  }
  auto plugin = std::make_unique<TInstalledPlugin>();
  plugin->Name = info.ReadString(u"ps_name");
  plugin->StateFileName = ExpandPathMacro(info.ReadString(u"ps_presetfilename"), folders.Database, DatabasePathMacro);
  // A file without a version counts as version 1. A number that neither reader handles, such as 3,
  // leaves the plug-in without files, so the result is nullptr.
  const std::int32_t version = info.ReadInteger(u"fileversion", 1);
  if (version == 1) ReadVersion1(info, *plugin);
  if (version == 2) ReadVersion2(info, folders.Host, *plugin);
  if (plugin->FileCount() == 0) return nullptr;
  // A state file that exists at the stored path takes precedence. If there is none beside the info
  // file either, the stored path is kept although nothing is there.
  if (const String beside = WideChangeFileExt(path, StateFileExtension);
      findState && !FileExistsNotDir(plugin->StateFileName) && FileExistsNotDir(beside)) {
    plugin->StateFileName = beside;
  }
  plugin->UpdateKeyText();
  return plugin;
}

void WritePluginInfoFile(StringView path, const TDatabaseFolders& folders, const TInstalledPlugin& plugin) {
  TNFOFile info(path);
  info.WriteInteger(u"fileversion", WrittenVersion, 0);
  if (plugin.BestScanFlags() & ScanFlag::New) {
    const KindDescription description = plugin.Describe(true);
    info.WriteInteger(u"iconindex", NewPluginIcon, 0);
    info.WriteString(u"color", NewPluginColor);
    info.WriteString(u"tip", description.Format + u" / " + description.BitSize + u" bit");
  }
  info.WriteString(u"ps_name", plugin.Name);
  info.WriteString(u"ps_presetfilename", MakeMacroPath(plugin.StateFileName, folders.Database, DatabasePathMacro));
  info.WriteInteger(u"ps_files", plugin.FileCount(), 0);
  int index = 0;
  // Records are numbered from 0 without gaps, whatever the slots are, because ReadVersion2 looks
  // for the indices below "ps_files".
  for (const auto& [slot, file] : plugin.Files()) WriteFileRecord(info, index++, *file, folders.Host);
  info.Save();
}

}  // namespace meshlo
