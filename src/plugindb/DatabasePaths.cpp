#include "plugindb/DatabasePaths.h"

#include "hosting/PluginKinds.h"
#include "platform/FileNames.h"

namespace meshlo {

String InstalledRelativePath(StringView databaseFolder, StringView path) {
  const String root = InstalledPath(databaseFolder, {});
  const std::size_t position = FindText(path, root);
  return String(position == StringView::npos ? path : path.substr(position + root.size()));
}

String InstalledPath(StringView databaseFolder, StringView relativePath) {
  String path(databaseFolder);
  IncludeTrailingSlash(path);
  return path.append(u"Installed/").append(relativePath);
}

String ResolveInstalledPath(StringView databaseFolder, StringView path) {
  return InstalledPath(databaseFolder, InstalledRelativePath(databaseFolder, path));
}

String VerifiedIDKey(StringView identifier, std::int32_t kind, std::uint8_t bitSize) {
  const StringView bits = bitSize == PluginBits::Bits32 ? u"32" : bitSize == PluginBits::Bits64 ? u"64" : u"";
  return KindName(KindFor(true, kind), true).append(u":").append(bits).append(u":").append(identifier);
}

}  // namespace meshlo
