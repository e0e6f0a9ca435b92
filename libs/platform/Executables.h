#pragma once

#include <span>
#include <string_view>

#include "runtime/Text.h"

// Finds out what is in plug-in files without loading them. No function throws an exception: what cannot be read is
// unknown.

/// Where bundles keep their libraries for this machine.
#ifdef __aarch64__
#define MESHLO_BUNDLE_FOLDER "Contents/aarch64-linux"
#else
#define MESHLO_BUNDLE_FOLDER "Contents/x86_64-linux"
#endif

namespace meshlo {

enum TArchitecture : std::uint8_t { archUnknown, archIntel, archARM, archUniversal };

/// Returns the processors for which a 64-bit Mach-O or ELF library was built. For a bundle folder, combines those of
/// all libraries inside. archUniversal means both processors.
TArchitecture GetExecutableArchitecture(StringView path);
/// Returns whether this is a library or a bundle, for any processor and system.
inline bool IsMacExecutable(StringView path) { return GetExecutableArchitecture(path) != archUnknown; }

/// Returns the library for this machine in a bundle folder. If the path is a file, returns the path itself. Returns an
/// empty string if there is no library.
String FindBundleLibrary(StringView path);
/// Returns whether this is a file, or a folder that really is a bundle. Some ordinary folders have the name of a
/// bundle, and contain several plug-ins.
bool IsFileOrBundle(StringView path);
/// Returns whether a library exports any of these functions. Also returns true if that cannot be determined, for
/// example for libraries of another system.
bool MayExport(StringView library, std::span<const std::string_view> functions);

/// Returns the name that plug-in info files use: "", "Intel", "Apple" or "Apple + Intel".
StringView ArchitectureName(TArchitecture architecture);
TArchitecture ArchitectureFromName(StringView name);

}  // namespace meshlo
