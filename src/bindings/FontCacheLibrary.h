#pragma once

#include "bindings/DynamicLibrary.h"

namespace meshlo {

/// The host's font-cache library, opened by the first call. It also holds the shared thread bank, the shared animation
/// timer, the loader of the time-stretch engine and the creation of VST3 plug-ins. nullptr when it is missing.
LibraryHandle FontCacheLibrary();

/// One of its entries, nullptr when the library or the entry is missing.
template <class Function>
Function* FontCacheEntry(const char* name) {
  return Entry<Function>(FontCacheLibrary(), name);
}

}  // namespace meshlo
