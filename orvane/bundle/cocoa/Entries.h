#pragma once

#include "bindings/abi/CocoaBridge.h"

// Declares every entry with the type by which the plug-in calls it. A definition with another type does not compile.

namespace meshlo {

extern "C" {
#define MESHLO_ENTRY(name, ...)   \
  using name##Type = __VA_ARGS__; \
  __attribute__((visibility("default"))) name##Type name;
MESHLO_COCOA_ENTRIES(MESHLO_ENTRY)
#undef MESHLO_ENTRY
}

}  // namespace meshlo
