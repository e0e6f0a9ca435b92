#pragma once

#include <cstdint>

#include "runtime/Text.h"

// Where things are in the plug-in database.

namespace meshlo {

// By identifier, below the folder "Installed/". The latter is the host's own, and only read.
inline constexpr StringView VerifiedIDsFile = u"VerifiedIDs.nfo", PluginIDsFolder = u"Plugin IDs/";

/// An answer that may not be known yet.
enum class KnownState { Yes = 0, No = 1, Unknown = 2 };
/// The folder that holds plug-ins of this kind, as "VST3/".
String KindFolder(std::int32_t kind);
/// KindFolder below "Effects/" or "Generators/".
String RoleKindFolder(std::int32_t kind, KnownState effect, KnownState generator);

/// The part of a path below the database's "Installed/" folder, and back.
String InstalledRelativePath(StringView databaseFolder, StringView path);
String InstalledPath(StringView databaseFolder, StringView relativePath);
/// Puts a path that was stored on another machine below this one's "Installed/" folder.
String ResolveInstalledPath(StringView databaseFolder, StringView path);
/// The key of the file of verified identifiers.
String VerifiedIDKey(StringView identifier, std::int32_t kind, std::uint8_t bitSize);

}  // namespace meshlo
