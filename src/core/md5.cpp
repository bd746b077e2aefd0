/*
 * Computes MD5 digests step by step. A context goes through MD5Init, any number of MD5Update calls
 * and MD5Final, which pads the data through MD5Update as well. Full 64-byte blocks are mixed into
 * the state directly from the caller's memory; a remainder waits in Pending until later data
 * completes it. Length counts all bytes so far, and its value modulo 64 is the fill level of
 * Pending.
 */
#include "core/md5.h"

#include <algorithm>
#include <bit>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "MD5 reads its words as they stand in memory.");

namespace
{

constexpr uint32_t InitialState[4] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};

// floor(2^32 * |sin(i + 1)|)
constexpr uint32_t Sines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};

constexpr int Rotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

template <int Round>
uint32_t Mix(uint32_t b, uint32_t c, uint32_t d)
{
    if constexpr (Round == 0)
        return d ^ (b & (c ^ d));
    else if constexpr (Round == 1)
        // The two terms have no common bits; a sum allows more parallel execution than "or".
        return (d & b) + (~d & c);
    else if constexpr (Round == 2)
        return b ^ c ^ d;
    else
        return c ^ (b | ~d);
}

template <int Round>
void RunRound(uint32_t &a, uint32_t &b, uint32_t &c, uint32_t &d, const uint32_t *words)
{
    // Each round visits all 16 words in its own order. In round 1, step 3 reads word (5 * 3 + 1) %
    // 16 = 0.
    constexpr int factors[4] = {1, 5, 3, 7}, offsets[4] = {0, 1, 5, 0};
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) {
        const uint32_t word = words[(factors[Round] * i + offsets[Round]) % 16];
        const uint32_t sum = a + Sines[Round * 16 + i] + word + Mix<Round>(b, c, d);
        // The variables shift by one place per step, so this order keeps each old value until it
        // has been passed on. After 16 steps, a multiple of four, each has its own role again.
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, Rotations[Round][i % 4]);
    }
}

void AddBlock(uint32_t (&state)[4], const uint8_t *bytes)
{
    uint32_t words[16];
    // Copying avoids a misaligned read, as the caller's data may start at any address.
    memcpy(words, bytes, sizeof words);
    // These are copies, because the old state is added to the result below.
    auto [a, b, c, d] = state;
    RunRound<0>(a, b, c, d, words);
    RunRound<1>(a, b, c, d, words);
    RunRound<2>(a, b, c, d, words);
    RunRound<3>(a, b, c, d, words);
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
}

}   // namespace

void MD5Init(MD5Context &context)
{
    context = {};
    std::ranges::copy(InitialState, context.State);
}

void MD5Update(MD5Context &context, const void *data, size_t length)
{
    if (length == 0)
        return;   // data may be null
    auto *bytes = static_cast<const uint8_t *>(data);
    const size_t pending = context.Length % 64;
    context.Length += length;
    if (pending) {
        const size_t added = std::min(length, 64 - pending);
        memcpy(context.Pending + pending, bytes, added);
        // The block is still incomplete, so the bytes just stay in Pending.
        if (pending + added < 64)
            return;
        AddBlock(context.State, context.Pending);
        bytes += added;
        length -= added;
    }
    for (; length >= 64; bytes += 64, length -= 64)
        AddBlock(context.State, bytes);
    // Fewer than 64 bytes are left here, so they fit and start at the front of Pending.
    memcpy(context.Pending, bytes, length);
}

void MD5Final(uint8_t (&digest)[16], MD5Context &context)
{
    static constexpr uint8_t padding[64] = {0x80};
    // Must be taken before the padding, which MD5Update adds to Length.
    const uint64_t bits = context.Length * 8;
    // Pads to 56 bytes modulo 64, so that the 8 bytes of the bit count complete a block. With 55
    // bytes pending this adds 1 byte, with 56 it adds 64, the most possible and the size of the
    // array.
    MD5Update(context, padding, 1 + (119 - context.Length % 64) % 64);
    MD5Update(context, &bits, sizeof bits);
    memcpy(digest, context.State, sizeof digest);
    context = {};
}
