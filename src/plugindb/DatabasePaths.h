#pragma once

#include <cstdint>

#include "runtime/Text.h"

// The paths in the plug-in database.

namespace meshlo {

// The file and the folder through which plug-ins are found by their identifiers. Both are in "Installed/". The folder
// belongs to the host, and is only read.
inline constexpr StringView VerifiedIDsFile = u"VerifiedIDs.nfo", PluginIDsFolder = u"Plugin IDs/";

/// A property that may not be known yet.
enum class KnownState { Yes = 0, No = 1, Unknown = 2 };
/// Returns the folder for plug-ins of this kind, such as "VST3/".
String KindFolder(std::int32_t kind);
/// Returns the KindFolder, in "Effects/" or "Generators/" if the role is known.
String RoleKindFolder(std::int32_t kind, KnownState effect, KnownState generator);

// These convert between full paths and paths relative to the database's "Installed/" folder.
String InstalledRelativePath(StringView databaseFolder, StringView path);
String InstalledPath(StringView databaseFolder, StringView relativePath);
/// Converts a path from another machine to a path in the "Installed/" folder on this one.
String ResolveInstalledPath(StringView databaseFolder, StringView path);
/// Returns the key of a plug-in in the file of verified identifiers.
String VerifiedIDKey(StringView identifier, std::int32_t kind, std::uint8_t bitSize);

}  // namespace meshlo
