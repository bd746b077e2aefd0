#pragma once

#include <cstddef>
#include <cstdint>

// Computes MD5 over data that arrives in blocks.
struct MD5Context {
    uint32_t State[4];
    uint64_t Length;
    uint8_t Pending[64];
};

void MD5Init(MD5Context &context);
void MD5Update(MD5Context &context, const void *bytes, size_t length);
void MD5Final(uint8_t (&digest)[16], MD5Context &context);   // also clears the context
