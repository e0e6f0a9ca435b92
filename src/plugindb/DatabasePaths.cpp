/*
 * Builds the folder names, paths and lookup keys of the plug-in database purely as text, without
 * touching the disk. InstalledPath defines the root, InstalledRelativePath cuts that root off
 * again, and ResolveInstalledPath chains the two.
 */
#include "plugindb/DatabasePaths.h"

#include "hosting/PluginKinds.h"
#include "platform/FileNames.h"

namespace meshlo {

String KindFolder(std::int32_t kind) {
  switch (FamilyOf(kind)) {
    case PluginKind::Vst2Effect:
      return u"VST/";
    case PluginKind::Vst3Effect:
      return u"VST3/";
    case PluginKind::NativeEffect:
      return u"Vantic/";
    case PluginKind::AudioUnitEffect:
      return u"AudioUnit/";
    default:
      return {};
  }
}

String RoleKindFolder(std::int32_t kind, KnownState effect, KnownState generator) {
  const String folder = KindFolder(kind);
  if (effect == KnownState::Yes) return u"Effects/" + folder;
  if (generator == KnownState::Yes) return u"Generators/" + folder;
  return folder;
}

// With the database "/data/", "/data/Installed/VST3/a.nfo" becomes "VST3/a.nfo". A path that does
// not contain the root is returned unchanged.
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

// Joins kind name, bit size and identifier with colons. An unknown bit size leaves the middle part
// empty but keeps both colons, so the identifier stays the third part.
String VerifiedIDKey(StringView identifier, std::int32_t kind, std::uint8_t bitSize) {
  const StringView bits = bitSize == PluginBits::Bits32 ? u"32" : bitSize == PluginBits::Bits64 ? u"64" : u"";
  return KindName(KindFor(true, kind), true).append(u":").append(bits).append(u":").append(identifier);
}

}  // namespace meshlo
