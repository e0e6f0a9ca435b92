#include "plugindb/PluginLocator.h"

#include "hosting/PluginKinds.h"
#include "platform/Files.h"

namespace meshlo {
namespace {

String& HostFolder() {
  static String folder;
  return folder;
}

}  // namespace

void InitPluginDatabase(StringView hostFolder) { HostFolder() = hostFolder; }

String FindNativeLibrary(StringView folder, StringView name) {
  StringView base = name;
  if (EndsWithText(base, u"_x64")) base.remove_suffix(4);
  for (const StringView file : {StringView(u"libVanticPlug"), base}) {
    const String path = String(folder) + String(file) + u"_x64.dylib";
    if (FileExistsNotDir(path)) return path;
  }
  return {};
}

String LocatePluginFile(StringView, StringView name, std::int32_t kind) {
  if (name.empty() || name != ValidateFileName(name)) return {};  // one path element
  const StringView role = IsEffectKind(kind) ? u"Effects/" : u"Generators/";
  const String folder = HostFolder() + u"Plugins/Vantic/" + String(role) + String(name) + u"/";
  return FindNativeLibrary(folder, name);
}

}  // namespace meshlo
