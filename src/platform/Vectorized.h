#pragma once

// Before a function with a hot loop: compiles it for plain and for newer processors as well, and the loader takes the
// best form for the machine at hand. Both forms compute the same values. What such a function calls in its loop has to
// be inlined into it.
#if defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define MESHLO_VECTORIZED __attribute__((target_clones("default", "arch=x86-64-v3")))
#else
#define MESHLO_VECTORIZED
#endif
#define MESHLO_INLINE __attribute__((always_inline)) inline
