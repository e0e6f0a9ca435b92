/*
 * Binds a signal-processing library at run time and wraps some of its primitives for 64-bit
 * counts. SignalEntries.inc is included three times: to define the function pointers, to number
 * the other entries, and to look all of them up by name. BindIppLibrary has to succeed before a
 * wrapper calls through a pointer, since the pointers start as null.
 */
#include "platform/SignalLibrary.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <limits>
#include <string>

namespace meshlo {

#define ENTRY(Result, Name, Arguments) Result(*Name) Arguments = nullptr;
#include "platform/abi/SignalEntries.inc"

namespace {

// Looked up so that an incomplete library is noticed; no code calls them.
enum OtherPrimitive : int {
#define OTHER(Name) Other_##Name,
#include "platform/abi/SignalEntries.inc"
  OtherCount
};
void* others[OtherCount];

constexpr std::int64_t MaxCount = std::numeric_limits<std::int32_t>::max();

void* library = nullptr;
bool complete = false;

/// The folder of this library's own file and those above it, each with its shared-libraries folder.
void* OpenLibrary(const std::string& name) {
  Dl_info info;
  if (!dladdr(reinterpret_cast<void*>(&OpenLibrary), &info) || !info.dli_fname) return nullptr;
  // From "/A/B/c.dylib" the search visits "/A/B", then "/A", then the root, with three places in
  // each.
  std::string folder = info.dli_fname;
  for (std::size_t end; (end = folder.rfind('/')) != std::string::npos;) {
    folder.resize(end);
    for (const char* below : {"/", "/Shared/", "/Resources/OV/Shared/"}) {
      if (void* handle = dlopen((folder + below + name).c_str(), RTLD_LAZY | RTLD_GLOBAL)) return handle;
    }
  }
  return nullptr;
}

}  // namespace

bool StartSignalLibrary() { return BindIppLibrary(); }
void EndSignalLibrary() { UnloadIppLibrary(); }

bool BindIppLibrary() {
  // A library that was not found is searched for again; an incomplete one stays open and keeps
  // answering false.
  if (library) return complete;
  library = OpenLibrary("dsp_vexv2_x64.dylib");
  if (!library) return false;
  complete = true;
  // A miss does not end the binding, so that every missing name gets printed.
  auto bind = [](void*& slot, const char* name) { complete &= LoadIppFunction(slot, name, false); };
#define ENTRY(Result, Name, Arguments) bind(reinterpret_cast<void*&>(Name), #Name);
#define OTHER(Name) bind(others[Other_##Name], #Name);
#include "platform/abi/SignalEntries.inc"
  return complete;
}

bool LoadIppFunction(void*& slot, const char* name, bool unloadOnFailure) {
  slot = dlsym(library, name);
  // For example "legacy90ippsMove_8u" when "ippsMove_8u" is missing.
  if (!slot) slot = dlsym(library, (std::string("legacy90") + name).c_str());
  if (slot) return true;
  if (unloadOnFailure) UnloadIppLibrary();
  std::printf("IPP function not found: %s\n", name);
  return false;
}

void UnloadIppLibrary() {
  if (library) dlclose(library);
  library = nullptr;
}

void* GetIppLibraryHandle() { return library; }

void IppsMoveBytes(const void* source, void* dest, std::int64_t count) {
  // The primitive gets an int count; from 2147483647 bytes on, memmove does the work and allows
  // overlap.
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
    // The limit above counts floats, but memmove wants bytes.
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
  // Goes in steps that fit an int: 3000000000 floats take one of 2147483647 and one of 852516353.
  // A count of 0 or less changes nothing.
  while (count > 0) {
    const std::int64_t step = std::min(count, MaxCount);
    ippsMulC_32f_I(factor, values, static_cast<int>(step));
    values += step;
    count -= step;
  }
}

}  // namespace meshlo
