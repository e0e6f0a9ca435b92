#pragma once

#include "bindings/DynamicLibrary.h"
#include "bindings/abi/MemoryManager.h"

namespace meshlo {

/// The platform bridge library: the heap that the host's modules share, the settings registry, drag and drop. Found by
/// a search of its own, since other places are found through its registry. nullptr, with a line on standard output,
/// when it is missing. Never closed.
LibraryHandle GetTesselLibrary();

/// One of its entries, nullptr when the library or the entry is missing.
template <class Function>
Function* TesselEntry(const char* name) {
  return Entry<Function>(GetTesselLibrary(), name);
}

/// False, with a line on standard output, when the shared heap cannot be had: the program then stays inert.
bool InstallBridgeMemoryManager();
void RestoreMemoryManager();

/// While it is installed: the heap for blocks that one module allocates and another frees. Everything else lives on the
/// program's own heap.
const MemoryManager& SharedHeap();

}  // namespace meshlo
