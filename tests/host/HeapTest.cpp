/*
 * Checks that LeaveHeap lets a signal handler allocate after the C library has aborted over damage
 * in its own heap.
 */
#include "host/Heap.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <thread>

#include "support/Sanitizer.h"

using namespace meshlo;

namespace {

char* volatile old = nullptr;

/// The C library holds the lock of the heap when it finds damage.
void UseHeap(int) {
  host::LeaveHeap();
  auto* const grown = static_cast<char*>(std::realloc(old, 9000));
  void* const zeros = std::calloc(10, 500);
  void* const aligned = ::operator new (5000, std::align_val_t{64});
  // The old block had 5000 bytes, so index 4999 shows that realloc has copied it to the end.
  const bool isGood = grown[4999] == 'x' && zeros && reinterpret_cast<std::uintptr_t>(aligned) % 64 == 0;
  for (void* block : {static_cast<void*>(grown), zeros, aligned}) std::free(block);
  ::_exit(isGood ? 0 : 1);
}

}  // namespace

TEST(HeapDeathTest, GivesMemoryOfAllKindsWhileTheOldOneIsLocked) {
  if (IsSanitized) GTEST_SKIP() << "the sanitizer has another heap";
  const auto freeTwice = [] {
    ::alarm(10);
    std::thread(::pause).detach();  // a program with one thread locks nothing
    std::signal(SIGABRT, UseHeap);
    old = static_cast<char*>(std::malloc(5000));
    old[4999] = 'x';
    void* volatile piece = std::malloc(5000);
    void* volatile next = std::malloc(5000);
    std::free(piece);
    // The second free of the same block makes the C library abort, which runs UseHeap. Its exit
    // code 0 is what the test expects.
    std::free(piece);
    std::free(next);
  };
  EXPECT_EXIT(freeTwice(), testing::ExitedWithCode(0), "");
}
