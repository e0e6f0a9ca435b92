#pragma once

#include <cstddef>

namespace meshlo {

/// The heap that the host's modules share, as "VXGetMemoryManager" fills it: a block that one of them allocated may be
/// freed by another. All entries work from any thread.
struct MemoryManager {
  std::size_t NeedsLock;
  void* (*Allocate)(std::size_t size);
  std::size_t (*Free)(void* block);                         // answers the freed size
  std::size_t (*FreeSized)(void* block, std::size_t size);  // answers the freed size
  void* (*AllocateZeroed)(std::size_t size);
  void* (*Reallocate)(void** block, std::size_t size);
  std::size_t (*BlockSize)(void* block);
  void (*ThreadStart)();
  void (*ThreadEnd)();
  void (*HeapRelocation)();
  void (*HeapStatus)();
  void (*DetailedHeapStatus)();
};
static_assert(sizeof(MemoryManager) == 12 * sizeof(void*));

using GetMemoryManagerFunction = void(MemoryManager* manager);

}  // namespace meshlo
