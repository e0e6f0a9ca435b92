#pragma once

#include <atomic>
#include <cstdlib>
#include <new>

// Replaces the program's operator new by one that counts. Include it in one file of a test program.

inline std::atomic<std::size_t> allocationCount{0};

/// Calls the work and returns how often any thread allocated meanwhile.
template <class Work>
std::size_t CountAllocations(Work work) {
  const std::size_t before = allocationCount;
  work();
  return allocationCount - before;
}

void* operator new(std::size_t size) {
  ++allocationCount;
  if (void* memory = std::malloc(size ? size : 1)) return memory;
  throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
