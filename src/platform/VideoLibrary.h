#pragma once

#include "platform/DynamicLibrary.h"

namespace meshlo {

/// The host's video library, opened by the first call that finds it. nullptr when it is missing.
LibraryHandle CVVideoLibrary();

/// One of its entries, nullptr when the library or the entry is missing.
template <class Function>
Function* CVVideoEntry(const char* name) {
  const LibraryHandle library = CVVideoLibrary();
  return library ? Entry<Function>(library, name) : nullptr;
}

}  // namespace meshlo
