#pragma once

#include "runtime/Text.h"

// For which processors a plug-in was built. Nothing here raises: what cannot be read is unknown.

namespace meshlo {

enum TArchitecture : std::uint8_t { archUnknown, archIntel, archARM, archUniversal };
enum TBitSize : std::uint8_t { bitUnknown, bit16, bit32, bit64 };

/// Of a library (Mach-O or ELF, 64 bits) or of a bundle folder, which can hold several. Universal: both processors.
TArchitecture GetExecutableArchitecture(StringView path);
/// bit64 or bitUnknown: 32-bit libraries count as unknown.
TBitSize GetExecutableBitSize(StringView path);
/// Whether it is a library or bundle at all, for whichever processor and system.
inline bool IsMacExecutable(StringView path) { return GetExecutableArchitecture(path) != archUnknown; }

/// As written to plug-in info files: "", "Intel", "Apple", "Apple + Intel".
StringView ArchitectureName(TArchitecture architecture);
TArchitecture ArchitectureFromName(StringView name);

}  // namespace meshlo
