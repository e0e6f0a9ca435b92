#include "host/PluginFile.h"

#include <dlfcn.h>

#include <cerrno>
#include <filesystem>
#include <optional>
#include <tuple>

#include "host/HostObject.h"
#include "platform/Files.h"
#include "platform/GuardedCall.h"
#include "plugindb/PluginLocator.h"
#include "plugindb/PluginScanner.h"
#include "runtime/Exceptions.h"
#include "runtime/Text.h"

namespace meshlo::host {
namespace {

struct FileExtension {
  StringView Text;
  std::int32_t Kind;
};
constexpr FileExtension FileExtensions[] = {{u"_x64.dylib", PluginKind::NativeEffect},
                                            {u".vst3", PluginKind::Vst3Effect},
                                            {u".so", PluginKind::Vst2Effect},
                                            {u".vst", PluginKind::Vst2Effect},
                                            {u".dll", PluginKind::Vst2Effect}};

/// Returns nullptr if the plug-in crashes. It will crash again when Meshlo loads it, and Meshlo reports that. The
/// library stays loaded, because Meshlo needs it next.
TVanticPlug* CreatePlug(const std::string& path, TVanticPlugHost& host) {
  const SavedSignalHandlers signals;
  void* const library = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) throw Exception("The plug-in could not be loaded: " + std::string(::dlerror()));
  auto* create = reinterpret_cast<CreatePlugInstanceFunction*>(::dlsym(library, CreatePlugInstanceName));
  if (!create) throw Exception("\"" + path + "\" is not a plug-in: it does not export " + CreatePlugInstanceName + ".");
  TVanticPlug* plug = nullptr;
  TryGuardedCall([&] { plug = create(&host, 0); });
  return plug;
}

/// Returns whether a native plug-in is a generator. Only an instance provides this information.
bool IsGenerator(const std::string& path) {
  HostObject host;
  TVanticPlug* const plug = CreatePlug(path, host);
  bool generator = false;
  TryGuardedCall([&] {
    if (!plug) return;
    generator = plug->Info && plug->Info->Flags & PlugFlag::Generator;
    plug->DestroySelf();
  });
  return generator;
}

/// Finds a native plug-in by name, even if it was installed after the last scan.
std::optional<PluginFile> FindInstalled(const std::string& name) {
  InitPluginScanner(ToUtf16(MainFolder()), false);
  TPluginScanner& scanner = *PluginScanner();
  const String info = ToUtf16(name) + u"|name=" + ToUtf16(name);
  for (const std::int32_t kind : {PluginKind::NativeEffect, PluginKind::NativeGenerator}) {
    TPluginIdentity identity;
    const String path = ParsePluginID(
        LocatePlugin(scanner.Installed.Folders.Database, scanner.SearchPaths, info, PluginBits::Bits64, kind),
        identity);
    // A relative path would be a file of that name in the current folder, which is not an installed plug-in.
    if (IsUnambiguousPath(path)) return PluginFile{kind, name, ToUtf8(path)};
  }
  return {};
}

/// Finds a plug-in in the database. Its unique name there comes first, then the name that the plug-in gives itself,
/// then plug-ins that have loaded successfully, then newer formats. Plug-ins whose files were deleted after the last
/// scan are skipped.
std::optional<PluginFile> FindInDatabase(StringView name) {
  TInstalledPluginList& list = PluginScanner()->Installed;
  list.LoadExisting();
  TPluginFileInfo* best = nullptr;
  std::tuple<bool, bool, int> bestRank;
  for (const auto& plugin : list.Plugins()) {
    for (const auto& [slot, file] : plugin->Files()) {
      const bool isOwnName = SameText(plugin->Name, name);
      if ((!isOwnName && !SameText(file->Name, name)) || file->ScanFlags & ScanFlag::Failed) continue;
      const std::tuple rank(isOwnName, (file->ScanFlags & ScanFlag::Verified) != 0, KindRank(file->Kind));
      if (best && rank <= bestRank) continue;
      const TPluginFormat* const format = PluginFormats().FindFormatForKind(file->Kind);
      if (!format || !format->PluginFileExists(*file)) continue;
      best = file.get();
      bestRank = rank;
    }
  }
  if (!best) return {};
  PluginFile plugin{best->Kind, ToUtf8(best->Name), ToUtf8(best->FileName)};
  plugin.ClassId = best->GetGUID();
  return plugin;
}

}  // namespace

std::string MainFolder() {
  return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path().string() + "/Resources/OV/";
}

PluginFile FindPluginFile(const std::string& name) {
  namespace fs = std::filesystem;
  std::error_code ignored;
  const bool isName = name.find('/') == std::string::npos;
  if (isName) {
    if (const auto plugin = FindInstalled(name)) return *plugin;
    if (const auto plugin = FindInDatabase(ToUtf16(name))) return *plugin;
  }
  fs::path path = fs::absolute(name, ignored).lexically_normal();
  if (!path.has_filename()) path = path.parent_path();  // the path of a bundle may end with a slash
  if (!fs::exists(path, ignored)) {
    throw Exception(
        "There is no plug-in \"" + name + "\"." +
        (isName ? " To find new plug-ins, use \"" + std::string(program_invocation_name) + " plugins --scan\"." : ""));
  }
  const String file = ToUtf16(path.filename().string());
  for (const FileExtension& extension : FileExtensions) {
    if (!EndsWithText(file, extension.Text)) continue;
    PluginFile plugin{extension.Kind, ToUtf8(file.substr(0, file.size() - extension.Text.size())), path.string()};
    if (plugin.Kind == PluginKind::NativeEffect && IsGenerator(plugin.Path)) plugin.Kind = PluginKind::NativeGenerator;
    return plugin;
  }
  throw Exception("\"" + name + "\" is not a plug-in of a known format.");
}

}  // namespace meshlo::host
