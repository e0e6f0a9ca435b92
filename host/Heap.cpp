#include "host/Heap.h"

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
void meshlo::host::LeaveHeap() {}  // theirs is another
#else

#include <malloc.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <cstring>

namespace {

constexpr std::size_t RoomSize = std::size_t{1} << 36;  // of addresses: what is not used costs nothing

std::atomic<std::size_t*> room = nullptr;  // for new memory; none while the heap is in use

/// The size stands in front, with the mark of a mapped block, where malloc_usable_size looks for it.
void* Take(std::size_t size, std::size_t alignment = 16) {
  constexpr std::size_t mapped = 2;
  const std::size_t words = ((size + alignment) / 16 + 1) * 2;
  std::size_t* const start = room.fetch_add(words);
  const std::size_t skipped = -reinterpret_cast<std::uintptr_t>(start + 2) % alignment / sizeof(std::size_t);
  std::size_t* const block = start + skipped;
  block[1] = (words - skipped) * sizeof(std::size_t) | mapped;
  return block + 2;
}

}  // namespace

void meshlo::host::LeaveHeap() {
  void* const memory =
      ::mmap(nullptr, RoomSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory != MAP_FAILED) room = static_cast<std::size_t*>(memory);
}

#pragma GCC visibility push(default)
extern "C" {

// The C library's own, under their other names.
void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* __libc_realloc(void* block, std::size_t size);
void* __libc_memalign(std::size_t alignment, std::size_t size);
void __libc_free(void* block);

void* malloc(std::size_t size) { return room ? Take(size) : __libc_malloc(size); }
void* calloc(std::size_t count, std::size_t size) { return room ? Take(count * size) : __libc_calloc(count, size); }
void* realloc(void* block, std::size_t size) {
  if (!room) return __libc_realloc(block, size);
  return std::memcpy(Take(size), block, std::min(size, ::malloc_usable_size(block)));
}
void* memalign(std::size_t alignment, std::size_t size) {
  return room ? Take(size, std::max<std::size_t>(alignment, 16)) : __libc_memalign(alignment, size);
}
void* aligned_alloc(std::size_t alignment, std::size_t size) { return ::memalign(alignment, size); }
int posix_memalign(void** block, std::size_t alignment, std::size_t size) {
  void* const taken = ::memalign(alignment, size);
  if (!taken) return ENOMEM;
  *block = taken;
  return 0;
}
void free(void* block) {
  if (!room) __libc_free(block);
}
}
#pragma GCC visibility pop
#endif
