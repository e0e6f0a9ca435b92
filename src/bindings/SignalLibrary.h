#pragma once

#include <cstdint>

#include "bindings/LibraryLocator.h"
#include "bindings/abi/SignalTypes.h"

namespace meshlo {

// The host's signal-processing library, bound by name at start-up. Its primitives are called through pointers of their
// own names, as in ippsMulC_32f(source, gain, dest, frames); counts are in elements. Nobody tests a pointer before the
// call: StartSignalLibrary fails when one is missing. Only those for complex transforms of any length ("DFT") may be
// null.
#define ENTRY(Result, Name, Arguments) extern Result(*Name) Arguments;
#include "bindings/abi/SignalEntries.inc"

/// Main thread, before audio runs. False when the library or one of its primitives is missing.
bool StartSignalLibrary();
void EndSignalLibrary();

/// Binds once; later calls answer the outcome of the first binding. A library that was not found is tried again.
bool BindIppLibrary();
/// Looks up one primitive, also under the prefix of retired ones. Says on standard output which one is missing.
bool LoadIppFunction(void*& slot, const char* name, bool unloadOnFailure);
void UnloadIppLibrary();
/// Nil while unbound.
LibraryHandle GetIppLibraryHandle();

// For counts beyond the 32 bits of a primitive. Source and destination of a move may overlap.
void IppsMoveBytes(const void* source, void* dest, std::int64_t count);
void IppsMoveFloats(const float* source, float* dest, std::int64_t count);
void IppsZeroBytes(void* dest, std::int64_t count);
void IppsScaleFloats(float* values, std::int64_t count, float factor);

}  // namespace meshlo
