#include "core/sha1.h"

#include "core/byte_order.h"

#include <bit>

using State = std::array<uint32_t, 5>;

static void Compress(State &state, const uint8_t *block)
{
    uint32_t schedule[80];
    for (int t = 0; t < 80; ++t)
        schedule[t] =
            t < 16 ? ReadBigEndian(block + 4 * t)
                   : std::rotl(schedule[t - 3] ^ schedule[t - 8] ^ schedule[t - 14] ^ schedule[t - 16], 1);

    constexpr uint32_t constants[] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};
    State working = state;
    for (int t = 0; t < 80; ++t) {
        const auto [a, b, c, d, e] = working;
        const int round = t / 20;
        const uint32_t mixed = round == 0   ? (b & c) | (~b & d)
                               : round == 2 ? (b & c) | (b & d) | (c & d)
                                            : b ^ c ^ d;
        working = {std::rotl(a, 5) + mixed + e + constants[round] + schedule[t], a, std::rotl(b, 30), c, d};
    }
    for (size_t i = 0; i < state.size(); ++i)
        state[i] += working[i];
}

std::array<uint8_t, 20> SHA1Digest(std::string_view bytes)
{
    XMem padded(bytes.begin(), bytes.end());
    padded.push_back(0x80);
    while (padded.size() % 64 != 56)
        padded.push_back(0);
    AppendBigEndian(padded, uint64_t{bytes.size()} * 8, 8);

    State state = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
    for (size_t at = 0; at < padded.size(); at += 64)
        Compress(state, &padded[at]);

    std::array<uint8_t, 20> digest;
    for (size_t i = 0; i < digest.size(); ++i)
        digest[i] = static_cast<uint8_t>(state[i / 4] >> (24 - 8 * (i % 4)));
    return digest;
}
