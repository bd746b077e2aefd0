#pragma once

// Compiles a loop twice, for every 64-bit processor and for those with AVX2; the program picks when it
// starts. The thread sanitizer is not ready yet at that moment.
#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__) && !defined(__SANITIZE_THREAD__)
#define VELLUMSONG_WIDE_VECTORS [[gnu::target_clones("avx2", "default")]]
#else
#define VELLUMSONG_WIDE_VECTORS
#endif
