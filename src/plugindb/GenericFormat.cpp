#include "plugindb/GenericFormat.h"

#include "hosting/GenericInterface.h"
#include "hosting/PluginKinds.h"
#include "platform/DynamicLibrary.h"
#include "platform/Files.h"
#include "platform/GuardedCall.h"
#include "platform/Lines.h"
#include "platform/StringList.h"
#include "runtime/Scope.h"

namespace meshlo {

namespace {

bool ServesKind(StringView libraryPath, std::int32_t kind) {
  const LibraryHandle library = LoadLibrary(libraryPath);
  if (!library) return false;
  const AtExit unload([library] { FreeLibrary(library); });
  auto* create = Entry<generic::CreateFormatListFunction>(library, generic::CreateFormatListName);
  if (!create) return false;
  return ServeForeign([&] {
    generic::IFormatList* formats = create();
    bool serves = false;
    for (std::int32_t i = 0; formats && i < formats->GetCount(); ++i) {
      serves |= formats->GetFormat(i)->GetKind() == FamilyOf(kind);
    }
    if (formats) formats->Release();
    return serves;
  });
}

}  // namespace

std::vector<String> ListFormatLibraries(StringView hostFolder) {
  const String folder = String(hostFolder) + u"System/Plugin Formats/";
  std::vector<String> libraries;
  if (!FileExistsNotDir(folder + u"formats.txt")) return libraries;
  TStringList lines;
  lines.LoadFromFile(folder + u"formats.txt");
  for (const auto& line : lines) {
    String name, value;
    SplitNameValue(line.Text, name, value);
    const String path = folder + GetX64LibraryName(ExtractFileName(value));
    if (!value.empty() && FileExistsNotDir(path)) libraries.push_back(path);
  }
  return libraries;
}

String FindFormatLibrary(StringView hostFolder, std::int32_t kind) {
  for (const String& library : ListFormatLibraries(hostFolder)) {
    if (ServesKind(library, kind)) return library;
  }
  return {};
}

}  // namespace meshlo
