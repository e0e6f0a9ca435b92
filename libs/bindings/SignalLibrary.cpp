/*
 * Binds the signal primitives to global function pointers and adds helpers for counts above 32
 * bits. The list in SignalEntries.inc is included several times with different macros, to define
 * the pointers, number the unused entries and look them all up. Nothing here is locked, so binding
 * and unloading must not overlap with each other or with processing.
 */
#include "bindings/SignalLibrary.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <limits>
#include <string>

#include "bindings/DynamicLibrary.h"
#include "platform/FloatingPoint.h"

namespace meshlo {

#define ENTRY(Result, Name, Arguments) Result(*Name) Arguments = nullptr;
#include "bindings/abi/SignalEntries.inc"

namespace {

// These are only looked up to detect an incomplete library. No code calls them.
enum OtherPrimitive : int {
#define OTHER(Name) Other_##Name,
#include "bindings/abi/SignalEntries.inc"
  // Comes after the last entry, and so equals their number.
  OtherCount
};
void* others[OtherCount];

constexpr std::int64_t MaxCount = std::numeric_limits<std::int32_t>::max();

LibraryHandle library = nullptr;
bool complete = false;

}  // namespace

bool StartSignalLibrary() { return BindIppLibrary(); }
void EndSignalLibrary() { UnloadIppLibrary(); }

bool BindIppLibrary() {
  // An incomplete library stays open, and later calls return false again without another search.
  if (library) return complete;
  library = LoadCVLibrary(u"dsp_vexv2.dylib");
  if (!library) return false;
  complete = true;
  auto find = [](const char* name) {
    void* entry;
    // Passes false so that the library stays open for the remaining lookups, and each missing name
    // is printed.
    complete &= LoadIppFunction(entry, name, false);
    return entry;
  };
#define ENTRY(Result, Name, Arguments) Name = reinterpret_cast<decltype(Name)>(find(#Name));
// These may be missing: they do not affect `complete`, and their pointers are then null.
#define EXTRA(Result, Name, Arguments) Name = reinterpret_cast<decltype(Name)>(GetProcAddress(library, #Name));
#define OTHER(Name) others[Other_##Name] = find(#Name);
#include "bindings/abi/SignalEntries.inc"
  // Loading a library can change the floating-point settings of this thread.
  ResetFPUState();
  ResetSSEState();
  return complete;
}

bool LoadIppFunction(void*& slot, const char* name, bool unloadOnFailure) {
  slot = GetProcAddress(library, name);
  // For "ippsMove_8u", the second attempt is "legacy90ippsMove_8u".
  if (!slot) slot = GetProcAddress(library, (std::string("legacy90") + name).c_str());
  if (slot) return true;
  if (unloadOnFailure) UnloadIppLibrary();
  std::printf("IPP function not found: %s\n", name);
  return false;
}

// The function pointers keep their values, so no primitive may be called after this until the
// library is bound again.
void UnloadIppLibrary() {
  if (library) FreeLibrary(library);
  library = nullptr;
}

LibraryHandle GetIppLibraryHandle() { return library; }

void IppsMoveBytes(const void* source, void* dest, std::int64_t count) {
  // The primitives take an int. Larger counts go to the standard function, which must be memmove
  // because the ranges may overlap.
  if (count < MaxCount) {
    ippsMove_8u(static_cast<const std::uint8_t*>(source), static_cast<std::uint8_t*>(dest), static_cast<int>(count));
  } else {
    std::memmove(dest, source, static_cast<std::size_t>(count));
  }
}

void IppsMoveFloats(const float* source, float* dest, std::int64_t count) {
  if (count < MaxCount) {
    ippsMove_32f(source, dest, static_cast<int>(count));
  } else {
    std::memmove(dest, source, static_cast<std::size_t>(count) * sizeof(float));
  }
}

void IppsZeroBytes(void* dest, std::int64_t count) {
  if (count < MaxCount) {
    ippsZero_8u(static_cast<std::uint8_t*>(dest), static_cast<int>(count));
  } else {
    std::memset(dest, 0, static_cast<std::size_t>(count));
  }
}

void IppsScaleFloats(float* values, std::int64_t count, float factor) {
  while (count > 0) {
    // No standard function scales floats, so large counts are split. 5,000,000,000 values take two
    // steps of 2,147,483,647 and one of 705,032,706. A count of zero or less does nothing.
    const std::int64_t step = std::min(count, MaxCount);
    ippsMulC_32f_I(factor, values, static_cast<int>(step));
    values += step;
    count -= step;
  }
}

}  // namespace meshlo
