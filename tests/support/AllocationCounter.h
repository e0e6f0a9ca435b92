#pragma once

#include <atomic>
#include <cstddef>

#ifdef __SANITIZE_ADDRESS__
/// Counts this thread's calls of malloc. Other threads are left out, because the C library allocates memory to run
/// them.
extern constinit thread_local std::size_t allocationCount;
#else
/// Counts the calls of operator new in all threads. The operator is replaced only in programs that read this variable.
extern std::atomic<std::size_t> allocationCount;
#endif

template <class Work>
std::size_t CountAllocations(Work work) {
  const std::size_t before = allocationCount;
  work();
  return allocationCount - before;
}
