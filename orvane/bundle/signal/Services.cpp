#include <cstdlib>

#include "bundle/signal/Entries.h"

namespace meshlo {

void* ippMalloc(int bytes) {
  constexpr std::size_t alignment = 64;
  if (bytes <= 0) return nullptr;
  return std::aligned_alloc(alignment, (static_cast<std::size_t>(bytes) + alignment - 1) / alignment * alignment);
}

void ippFree(void* memory) { std::free(memory); }

// All primitives that are looked up but never called are aliases of this function.
MESHLO_EXPORT IppStatus meshloUnsupported() { return ippStsErr; }
#define OTHER(Name) MESHLO_EXPORT IppStatus Name() __attribute__((alias("meshloUnsupported")));
#include "bindings/abi/SignalEntries.inc"

}  // namespace meshlo
