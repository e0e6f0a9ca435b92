/*
 * Fills a table of memory functions with ones that use the C heap, so blocks from malloc, calloc
 * and realloc can all be released by Free.
 */
#include <malloc.h>

#include <cstdlib>

#include "bindings/abi/MemoryManager.h"
#include "bundle/Export.h"

namespace {

// The size has to be read before the block is gone.
std::size_t Free(void* block) {
  const std::size_t size = ::malloc_usable_size(block);
  std::free(block);
  return size;
}

// If there is no memory, the old block and the caller's pointer stay valid.
void* Reallocate(void** block, std::size_t size) {
  if (void* moved = std::realloc(*block, size)) return *block = moved;
  return nullptr;
}

}  // namespace

MESHLO_EXPORT void VXGetMemoryManager(meshlo::MemoryManager* manager) {
  const auto nothing = [] {};
  *manager = {0,
              std::malloc,
              Free,
              [](void* block, std::size_t) { return Free(block); },
              [](std::size_t size) { return std::calloc(1, size); },
              Reallocate,
              [](void* block) { return ::malloc_usable_size(block); },
              nothing,
              nothing,
              nothing,
              nothing,
              nothing};
}
