#pragma once

// Put MESHLO_VECTORIZED before a function with a hot loop. The function is compiled twice, for all processors and for
// newer ones, and the loader chooses the best version for the machine. Both compute the same values. All functions that
// are called in the loop must be inlined.
#if defined(__x86_64__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define MESHLO_VECTORIZED __attribute__((target_clones("default", "arch=x86-64-v3")))
/// Adds a version for processors with 64-byte vectors. Only useful for loops that use vector types of that size.
#define MESHLO_VECTORIZED_WIDE __attribute__((target_clones("default", "arch=x86-64-v3", "arch=x86-64-v4")))
#else
#define MESHLO_VECTORIZED
#define MESHLO_VECTORIZED_WIDE
#endif
#define MESHLO_INLINE __attribute__((always_inline)) inline
