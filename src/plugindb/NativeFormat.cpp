#include "plugindb/NativeFormat.h"

#include "bindings/Registry.h"
#include "bindings/ShellExecute.h"
#include "platform/Executables.h"
#include "platform/Files.h"
#include "plugindb/NfoFile.h"
#include "settings/Translation.h"
#include "window/Application.h"
#include "window/Form.h"

namespace meshlo {
namespace {

constexpr StringView EffectsFolder = u"Plugins/Vantic/Effects/", GeneratorsFolder = u"Plugins/Vantic/Generators/";
constexpr int ShowNormally = 5;

String ReadPluginFolderVendor(StringView folder) {
  TNFOFile info(String(folder) + u"plugin.NFO");
  try {
    if (FileExistsNotDir(info.FileName)) info.Load();
  } catch (const Exception&) {
  }
  return info.ReadString(u"ps_vendorname");
}

}  // namespace

String FindNativeLibrary(StringView folder, StringView name) {
  StringView base = name;
  if (EndsWithText(base, u"_x64")) base.remove_suffix(4);
  for (const StringView file : {StringView(u"libVanticPlug"), base}) {
    const String path = String(folder) + String(file) + u"_x64.dylib";
    if (FileExistsNotDir(path)) return path;
  }
  return {};
}

std::vector<TPluginSearchFolder> TPluginFormatOV::GetDefaultSearchPaths() const {
  return {{BasePath + String(EffectsFolder), PluginKind::NativeEffect},
          {BasePath + String(GeneratorsFolder), PluginKind::NativeGenerator}};
}

bool TPluginFormatOV::CanScanFolder(StringView folder) const {
  return (StartsWithText(folder, BasePath + String(EffectsFolder)) ||
          StartsWithText(folder, BasePath + String(GeneratorsFolder))) &&
         TPluginFormat::CanScanFolder(folder);
}

bool TPluginFormatOV::IsSamePlugin(TPluginFileInfo& a, TPluginFileInfo& b, unsigned) const {
  return a.Kind == b.Kind && SameText(ExtractFilePath(a.FileName), ExtractFilePath(b.FileName));
}

void TPluginFormatOV::ListPlugins(StringView folder, std::int32_t kind, std::vector<TPluginFileInfo>& files) {
  for (const String& name : ListSubfolders(folder)) {
    const String place = String(folder) + name + u"/";
    TPluginFileInfo file;
    file.FileName = place + name + u"_x64.dylib";
    if (!FileExistsNotDir(file.FileName)) file.FileName = FindNativeLibrary(place, name);
    if (file.FileName.empty()) continue;
    file.Name = name;
    file.Kind = kind;
    file.PlugType = IsEffectKind(kind) ? PluginType::Effect : PluginType::Generator;
    file.BitSize = PluginBits::Bits64;
    file.Arch = GetExecutableArchitecture(file.FileName);
    file.FileKey = LowerCase(name);
    file.ScanFlags = ScanFlag::Verified;
    file.Vendor = ReadPluginFolderVendor(place);
    files.push_back(std::move(file));
  }
}

String TPluginFormatOV::GetPluginNameFromFile(StringView fileName) const {
  const String folder = ExtractFolderName(fileName);
  return folder.empty() ? String(fileName) : folder;
}

bool TPluginFormatOV::PluginFileExists(const TPluginFileInfo& file) const {
  const StringView suffix = file.BitSize == PluginBits::Bits64 ? u"_x64" : u"";
  const String folder = ExtractFilePath(file.FileName);
  const String candidates[] = {file.FileName, folder + file.Name + String(suffix) + u".dylib",
                               folder + u"VanticPlug" + String(suffix) + u".dylib"};
  return std::ranges::any_of(candidates, [](const String& path) { return FileExistsNotDir(path); });
}

String TPluginFormatOV::LocatePluginFile(std::span<const String> folders, const TPluginFileInfo& file,
                                         TPluginIdentity& identity) const {
  identity = {};
  if (file.Name.empty() || file.Name != ValidateFileName(file.Name)) return {};  // must be a single path element
  for (const String& folder : folders) {
    const String path = FindNativeLibrary(folder + file.Name + u"/", file.Name);
    if (path.empty()) continue;
    identity.Kind = file.Kind;
    identity.BitSize = PluginBits::Bits64;
    return path;
  }
  return {};
}

String BuildManagerCommandLine(bool deepScan, StringView hostFolder, StringView caption, StringView vstFolder) {
  const auto quoted = [](StringView text) { return u"\"" + ReplaceAll(text, u"\"", u"\"\"") + u"\""; };
  String parameters = u"-ovpath " + quoted(hostFolder) + u" -ovcaption " + quoted(caption);
  if (deepScan) parameters += u" -deepscan";
  if (DirectoryExists(vstFolder)) parameters += u" -vstpath " + quoted(vstFolder);
  return parameters;
}

String LaunchPluginManager(StringView hostFolder) {
  const String name = TRegIniFile(u"Software\\Corvalis\\Shared").ReadString(u"Paths", u"Plugin manager", {});
  const String program = String(hostFolder) + u"System/Tools/" + name;
  if (name.empty()) return TranslateText(u"The settings do not name a plug-in manager");
  if (!FileExistsNotDir(program) && !DirectoryExists(program)) {
    return FormatText(TranslateText(u"The plug-in manager \"%s\" is missing"), {program});
  }
  const TCustomForm* form = Application ? Application->MainForm() : nullptr;
  const String caption = form ? form->Caption() : String();
  const std::int64_t answer =
      ShellExecute(u"open", program, BuildManagerCommandLine(true, hostFolder, caption, {}), {}, ShowNormally);
  return answer > ShellErrors ? String() : FormatText(TranslateText(u"Cannot start \"%s\""), {program});
}

}  // namespace meshlo
