/*
 * Compares MD5 digests with known values while feeding the same text in pieces of different sizes,
 * since callers may split their data anywhere.
 */
#include "core/md5.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

namespace
{

std::string DigestOf(std::string_view text, size_t piece)
{
    MD5Context context;
    MD5Init(context);
    // The last piece may be shorter, and empty text leads to no update at all.
    for (; !text.empty(); text.remove_prefix(std::min(piece, text.size())))
        MD5Update(context, text.data(), std::min(piece, text.size()));
    uint8_t digest[16];
    MD5Final(digest, context);
    std::string hex;
    for (const uint8_t byte : digest)
        for (const int digit : {byte >> 4, byte & 15})
            hex += "0123456789abcdef"[digit];
    return hex;
}

}   // namespace

TEST(MD5, DoesNotDependOnTheBlockSize)
{
    // MD5 works on blocks of 64 bytes. The 62-byte text leaves no room for the padding and length
    // in its block, and 80 bytes cross a block boundary.
    const std::pair<std::string, const char *> cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789",
         "d174ab98d277d9f5a5611c2c9f419d9f"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
         "57edf4a22be3c955ac49da2e2107b67a"},
        {std::string(1000, 'x'), "398533d48111e9f664b1f64cb10c4b63"},
    };
    for (const auto &[text, digest] : cases)
        for (const size_t piece : {1, 7, 64, 100, 1000})
            EXPECT_EQ(DigestOf(text, piece), digest) << text.size() << " bytes in pieces of " << piece;
}
