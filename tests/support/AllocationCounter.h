#pragma once

#include <atomic>
#include <cstddef>

/// Calls of operator new by any thread. A program that reads it gets an operator that counts.
extern std::atomic<std::size_t> allocationCount;

template <class Work>
std::size_t CountAllocations(Work work) {
  const std::size_t before = allocationCount;
  work();
  return allocationCount - before;
}
