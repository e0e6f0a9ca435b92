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

/// Whether the library has the heap by which modules hand blocks of memory to each other. This program hands over none
/// and lives on its own heap, but stays inert beside a library without it: the answer is false then, with a line on
/// standard output.
bool FindBridgeMemoryManager();

}  // namespace meshlo
