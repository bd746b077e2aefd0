/*
 * Converts bytes to Base64 text and back, in groups of 3 bytes and 4 digits. The decoder skips
 * characters that are no digits, such as line breaks and padding.
 */
#include "core/text.h"

namespace
{

constexpr char alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

int DigitValue(char c)
{
    if (c >= 'A' && c <= 'Z')
        return c - 'A';
    if (c >= 'a' && c <= 'z')
        return c - 'a' + 26;
    if (c >= '0' && c <= '9')
        return c - '0' + 52;
    return c == '+' ? 62 : c == '/' ? 63 : -1;
}

}   // namespace

std::string Base64Encode(const void *bytes, size_t count)
{
    const unsigned char *in = static_cast<const unsigned char *>(bytes);
    // Each started group of 3 bytes takes 4 characters, so 4 bytes need 8. As the text is filled
    // with "=", the padding is already there.
    std::string text((count + 2) / 3 * 4, '=');
    char *out = text.data();
    for (; count >= 3; count -= 3, in += 3) {
        const unsigned group = in[0] << 16 | in[1] << 8 | in[2];
        for (int shift = 18; shift >= 0; shift -= 6)
            *out++ = alphabet[group >> shift & 63];
    }
    if (count) {
        // One byte gives two digits and two bytes give three. The byte 77 becomes the digits 19
        // and 16, thus "TQ==".
        const unsigned group = in[0] << 16 | (count == 2 ? in[1] << 8 : 0);
        *out++ = alphabet[group >> 18];
        *out++ = alphabet[group >> 12 & 63];
        if (count == 2)
            *out = alphabet[group >> 6 & 63];
    }
    return text;
}

bool Base64Decode(std::string_view text, std::string &out)
{
    out.clear();
    out.reserve(text.size() / 4 * 3 + 3);
    unsigned group = 0;
    size_t digits = 0;
    for (const char c : text) {
        const int value = DigitValue(c);
        if (value < 0)
            continue;
        group = group << 6 | static_cast<unsigned>(value);
        // From the second digit of a group on, each one completes a byte. The shift drops the bits
        // that belong to the next byte: 4, 2 and 0. For "TQ", 1232 >> 4 gives 77 again.
        if (++digits % 4 != 1)
            out += static_cast<char>(group >> (8 - digits % 4 * 2) % 8);
    }
    // A single digit left over has only 6 bits, too few for a byte.
    return digits % 4 != 1;
}
