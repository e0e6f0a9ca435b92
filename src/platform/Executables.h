#pragma once

#include <span>
#include <string_view>

#include "runtime/Text.h"

// For which processors a plug-in was built. Nothing here raises: what cannot be read is unknown.

namespace meshlo {

enum TArchitecture : std::uint8_t { archUnknown, archIntel, archARM, archUniversal };

/// Of a library (Mach-O or ELF, 64 bits) or of a bundle folder, which can hold several. Universal: both processors.
TArchitecture GetExecutableArchitecture(StringView path);
/// Whether it is a library or bundle at all, for whichever processor and system.
inline bool IsMacExecutable(StringView path) { return GetExecutableArchitecture(path) != archUnknown; }

/// The library that a bundle folder holds for this machine; the path itself when it is no folder. Empty when there is
/// none.
String FindBundleLibrary(StringView path);
/// False for a folder that is no bundle, though it may be named like one, as some that hold several plug-ins are.
bool IsFileOrBundle(StringView path);
/// Whether a library exports one of these functions. True also when that cannot be told, as for libraries of another
/// system.
bool MayExport(StringView library, std::span<const std::string_view> functions);

/// As written to plug-in info files: "", "Intel", "Apple", "Apple + Intel".
StringView ArchitectureName(TArchitecture architecture);
TArchitecture ArchitectureFromName(StringView name);

}  // namespace meshlo
