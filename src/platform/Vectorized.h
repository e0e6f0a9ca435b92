#pragma once

// Before a function with a hot loop: compiles it for plain and for newer processors as well, and the loader takes the
// best form for the machine at hand. Both forms compute the same values. What such a function calls in its loop has to
// be inlined into it.
#if defined(__x86_64__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define MESHLO_VECTORIZED __attribute__((target_clones("default", "arch=x86-64-v3")))
/// Also for processors with vectors of 64 bytes, where the loop asks for them by type.
#define MESHLO_VECTORIZED_WIDE __attribute__((target_clones("default", "arch=x86-64-v3", "arch=x86-64-v4")))
#else
#define MESHLO_VECTORIZED
#define MESHLO_VECTORIZED_WIDE
#endif
#define MESHLO_INLINE __attribute__((always_inline)) inline
