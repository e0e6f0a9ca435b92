#pragma once

#include <cstddef>

namespace meshlo {

/// The heap that the host's libraries share, as "VXGetMemoryManager" returns it. One library may free a block that
/// another has allocated. All functions may be called on any thread.
struct MemoryManager {
  std::size_t NeedsLock;
  void* (*Allocate)(std::size_t size);
  std::size_t (*Free)(void* block);                         // returns the freed size
  std::size_t (*FreeSized)(void* block, std::size_t size);  // returns the freed size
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
