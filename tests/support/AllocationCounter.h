#pragma once

#include <atomic>
#include <cstddef>

#ifdef __SANITIZE_ADDRESS__
/// Calls of malloc by this thread: those of others are also what the C library needs to run them.
extern constinit thread_local std::size_t allocationCount;
#else
/// Calls of operator new by any thread. A program that reads it gets an operator that counts.
extern std::atomic<std::size_t> allocationCount;
#endif

template <class Work>
std::size_t CountAllocations(Work work) {
  const std::size_t before = allocationCount;
  work();
  return allocationCount - before;
}
