/*
 * Raises two glibc malloc thresholds to 32 MiB, once per process; without glibc it does nothing.
 */
#include "core/freed_memory.h"

#include <cstdlib>   // defines __GLIBC__
#ifdef __GLIBC__
#include <malloc.h>
#endif

void KeepFreedMemory()
{
#ifdef __GLIBC__
    constexpr int bytes = 32 << 20;
    [[maybe_unused]] static const bool done =
        mallopt(M_MMAP_THRESHOLD, bytes) && mallopt(M_TRIM_THRESHOLD, bytes);
#endif
}
