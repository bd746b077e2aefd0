#pragma once

// Compiles a function for all 64-bit processors and again for those with AVX2. The program chooses at
// start-up. The thread sanitizer doesn't support this, because it is initialised later.
#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__) && !defined(__SANITIZE_THREAD__)
#define VELLUMSONG_WIDE_VECTORS [[gnu::target_clones("avx2", "default")]]
#else
#define VELLUMSONG_WIDE_VECTORS
#endif
