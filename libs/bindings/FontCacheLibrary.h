#pragma once

#include "bindings/DynamicLibrary.h"

namespace meshlo {

/// Returns the host's font-cache library, which the first call opens, or nullptr if it is missing. The library also
/// contains the shared thread bank, the shared animation timer, and the loaders of the time-stretch engine and of VST 3
/// plug-ins.
LibraryHandle FontCacheLibrary();

/// Returns an entry of the library, or nullptr if the library or the entry is missing.
template <class Function>
Function* FontCacheEntry(const char* name) {
  return Entry<Function>(FontCacheLibrary(), name);
}

}  // namespace meshlo
