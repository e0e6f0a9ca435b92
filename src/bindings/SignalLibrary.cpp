/*
 * Binds the signal-processing library's functions by name to global pointers, and splits long
 * scalings into calls of a size they accept. One entry list is included repeatedly under different
 * macros: to define the pointers, to number the slots of uncalled primitives, and to fill both.
 * BindIppLibrary has to succeed before the pointers are used, and keeps its outcome for later
 * calls.
 */
#include "bindings/SignalLibrary.h"

#include <algorithm>
#include <cstdio>
#include <limits>
#include <string>

#include "bindings/DynamicLibrary.h"
#include "platform/FloatingPoint.h"

namespace meshlo {

#define ENTRY(Result, Name, Arguments) Result(*Name) Arguments = nullptr;
#include "bindings/abi/SignalEntries.inc"

namespace {

// Looked up so that an incomplete library is noticed; no code calls them.
enum OtherPrimitive : int {
#define OTHER(Name) Other_##Name,
#include "bindings/abi/SignalEntries.inc"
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
  if (library) return complete;
  library = LoadCVLibrary(u"dsp_vexv2.dylib");
  if (!library) return false;
  complete = true;
  auto find = [](const char* name) {
    void* entry;
    // One miss leaves the result false, but passing false keeps the library loaded, so the
    // remaining names are still looked up and reported.
    complete &= LoadIppFunction(entry, name, false);
    return entry;
  };
#define ENTRY(Result, Name, Arguments) Name = reinterpret_cast<decltype(Name)>(find(#Name));
// Bypasses find, so a missing one becomes null without a message and without failing the binding.
#define EXTRA(Result, Name, Arguments) Name = reinterpret_cast<decltype(Name)>(GetProcAddress(library, #Name));
#define OTHER(Name) others[Other_##Name] = find(#Name);
#include "bindings/abi/SignalEntries.inc"
  // Loading a library may change how this thread computes.
  ResetFPUState();
  ResetSSEState();
  return complete;
}

bool LoadIppFunction(void*& slot, const char* name, bool unloadOnFailure) {
  slot = GetProcAddress(library, name);
  if (!slot) slot = GetProcAddress(library, (std::string("legacy90") + name).c_str());
  if (slot) return true;
  if (unloadOnFailure) UnloadIppLibrary();
  std::printf("IPP function not found: %s\n", name);
  return false;
}

void UnloadIppLibrary() {
  if (library) FreeLibrary(library);
  library = nullptr;
}

LibraryHandle GetIppLibraryHandle() { return library; }

void IppsScaleFloats(float* values, std::int64_t count, float factor) {
  while (count > 0) {
    // The primitive takes an int count: 5000000000 floats go as 2147483647, 2147483647 and
    // 705032706.
    const std::int64_t step = std::min(count, MaxCount);
    ippsMulC_32f_I(factor, values, static_cast<int>(step));
    values += step;
    count -= step;
  }
}

}  // namespace meshlo
