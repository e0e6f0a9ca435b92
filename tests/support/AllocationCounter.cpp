/*
 * Counts heap allocations in one of two ways, chosen at compile time: hooks of the address
 * sanitizer add to a counter per thread, or replaced global operators add to an atomic one shared
 * by all threads.
 */
#include "support/AllocationCounter.h"

#include <cstdlib>
#include <new>

#ifdef __SANITIZE_ADDRESS__
constinit thread_local std::size_t allocationCount = 0;

extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*allocated)(const volatile void*, std::size_t),
                                                         void (*freed)(const volatile void*));

// The sanitizer defines all new and delete operators and checks that they match, so its hooks are used instead.
[[gnu::constructor]] static void CountAllocationsOfTheSanitizer() {
  __sanitizer_install_malloc_and_free_hooks([](const volatile void*, std::size_t) { ++allocationCount; },
                                            [](const volatile void*) {});
}
#else
std::atomic<std::size_t> allocationCount{0};

void* operator new(std::size_t size) {
  ++allocationCount;
  // malloc(0) may return null, which would look like a failure, so an empty request takes one
  // byte.
  if (void* memory = std::malloc(size ? size : 1)) return memory;
  throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
#endif
