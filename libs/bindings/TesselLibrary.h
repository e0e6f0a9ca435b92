#pragma once

#include "bindings/DynamicLibrary.h"

namespace meshlo {

/// Returns the platform bridge library. It contains the heap that the host's libraries share, the settings registry,
/// and drag and drop. This library has a search of its own, because other folders are found through its registry. If it
/// is missing, prints a message to standard output and returns nullptr. The library is never closed.
LibraryHandle GetTesselLibrary();

/// Returns an entry of the library, or nullptr if the library or the entry is missing.
template <class Function>
Function* TesselEntry(const char* name) {
  return Entry<Function>(GetTesselLibrary(), name);
}

/// Returns whether the bridge library contains the heap through which libraries pass blocks of memory to each other.
/// This plug-in uses its own heap and passes no blocks, but it does not start without the shared heap. If the heap is
/// missing, prints a message to standard output.
bool FindBridgeMemoryManager();

}  // namespace meshlo
