/*
 * Converts packed samples one at a time, with the swap chosen by their size.
 */
#include "formats/aiff/byte_order.h"

#include <cstring>

template <class Sample, class Swap>
static void SwapEach(const uint8_t *from, uint8_t *to, size_t bytes, Swap swap)
{
    // Bytes after the last whole sample are not written: of 7 bytes with 24 bits, byte 6 is left
    // out.
    for (size_t at = 0; at + sizeof(Sample) <= bytes; at += sizeof(Sample)) {
        Sample sample;
        // The pointers may be unaligned for the type, and the local copy allows both buffers to be
        // the same.
        std::memcpy(&sample, from + at, sizeof sample);
        sample = swap(sample);
        std::memcpy(to + at, &sample, sizeof sample);
    }
}

void SwapSampleBytes(const uint8_t *from, uint8_t *to, size_t bytes, uint32_t bits)
{
    struct Sample24 {
        uint8_t Bytes[3];
    };
    switch (bits) {
    case 8:
        // Flipping the top bit moves the zero level: signed 0 becomes 128, and -128 becomes 0.
        return SwapEach<uint8_t>(from, to, bytes, [](uint8_t s) { return static_cast<uint8_t>(s ^ 0x80); });
    case 16:
        return SwapEach<uint16_t>(from, to, bytes, [](uint16_t s) { return __builtin_bswap16(s); });
    case 24:
        return SwapEach<Sample24>(from, to, bytes, [](Sample24 s) {
            return Sample24{{s.Bytes[2], s.Bytes[1], s.Bytes[0]}};
        });
    case 32:
        return SwapEach<uint32_t>(from, to, bytes, [](uint32_t s) { return __builtin_bswap32(s); });
    default:
        return SwapEach<uint64_t>(from, to, bytes, [](uint64_t s) { return __builtin_bswap64(s); });
    }
}
