#pragma once

#include <cstdint>

#include "runtime/Text.h"

namespace meshlo {

/// The library of a native plug-in in its own folder, which ends with "/". Empty when there is none.
String FindNativeLibrary(StringView folder, StringView name);

/// Once, by the first instance: where the host and its plug-ins stand.
void InitPluginDatabase(StringView hostFolder);

/// The file of an installed native plug-in of that name, empty when none is found.
String LocatePluginFile(StringView databaseFolder, StringView name, std::int32_t kind);

}  // namespace meshlo
