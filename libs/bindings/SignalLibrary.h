#pragma once

#include <cstdint>

#include "bindings/LibraryLocator.h"
#include "bindings/abi/SignalTypes.h"

namespace meshlo {

// The host's signal-processing library, bound by name at start-up. Its primitives are called through function pointers
// with the same names, such as ippsMulC_32f(source, gain, dest, frames). Counts are in elements. Callers do not check
// the pointers for null, because StartSignalLibrary fails if a primitive is missing. Only the primitives for complex
// transforms of any length ("DFT") may be null.
#define ENTRY(Result, Name, Arguments) extern Result(*Name) Arguments;
#include "bindings/abi/SignalEntries.inc"

/// Call this on the main thread, before audio runs. Returns false if the library or one of its primitives is missing.
bool StartSignalLibrary();
void EndSignalLibrary();

/// Binds the library. If it was not found, later calls search for it again. Otherwise, they return the first result.
bool BindIppLibrary();
/// Looks up a primitive by its name, and then by its name with the prefix for retired primitives. If it is missing,
/// prints its name to standard output.
bool LoadIppFunction(void*& slot, const char* name, bool unloadOnFailure);
void UnloadIppLibrary();
/// Returns nullptr while the library is not bound.
LibraryHandle GetIppLibraryHandle();

// These accept counts of more than 32 bits, which the primitives do not. Source and destination of a move may overlap.
void IppsMoveBytes(const void* source, void* dest, std::int64_t count);
void IppsMoveFloats(const float* source, float* dest, std::int64_t count);
void IppsZeroBytes(void* dest, std::int64_t count);
void IppsScaleFloats(float* values, std::int64_t count, float factor);

}  // namespace meshlo
