/*
 * Converts bytes to base64 text and back. The table of digit values is computed from the encoder's
 * alphabet, so that the two directions cannot disagree. The encoder pads its text to complete
 * groups of four, while the decoder needs no padding and skips whatever is not a digit.
 */
#include "core/text/text.h"

#include <array>

namespace
{

constexpr char Alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// The value of each character as a base64 digit, or -1.
constexpr auto DigitValues = [] {
    std::array<int8_t, 256> values;
    values.fill(-1);
    for (int i = 0; i < 64; i++)
        values[static_cast<uint8_t>(Alphabet[i])] = static_cast<int8_t>(i);
    return values;
}();

int DigitValue(char c)
{
    return DigitValues[static_cast<uint8_t>(c)];
}

}   // namespace

std::string Base64Encode(const void *bytes, size_t count)
{
    const unsigned char *in = static_cast<const unsigned char *>(bytes);
    // The text starts out full of = and the digits overwrite it from the left, so that the rest is
    // the padding: the single byte 0x4D gives the digits 19 and 16, thus TQ==.
    std::string text((count + 2) / 3 * 4, '=');
    char *out = text.data();
    for (; count >= 3; count -= 3, in += 3) {
        const unsigned group = in[0] << 16 | in[1] << 8 | in[2];
        for (int shift = 18; shift >= 0; shift -= 6)
            *out++ = Alphabet[group >> shift & 63];
    }
    if (count) {
        const unsigned group = in[0] << 16 | (count == 2 ? in[1] << 8 : 0);
        *out++ = Alphabet[group >> 18];
        *out++ = Alphabet[group >> 12 & 63];
        if (count == 2)
            *out = Alphabet[group >> 6 & 63];
    }
    return text;
}

bool Base64Decode(std::string_view text, std::string &out)
{
    out.resize(text.size() / 4 * 3 + 3);
    char *to = out.data();
    unsigned group = 0;
    size_t digits = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        // Most text consists of complete groups of four digits, which are decoded at once.
        for (; digits % 4 == 0 && i + 4 <= text.size(); i += 4) {
            const int a = DigitValue(text[i]), b = DigitValue(text[i + 1]), c = DigitValue(text[i + 2]),
                      d = DigitValue(text[i + 3]);
            if ((a | b | c | d) < 0)
                break;
            *to++ = static_cast<char>(a << 2 | b >> 4);
            *to++ = static_cast<char>(b << 4 | c >> 2);
            *to++ = static_cast<char>(c << 6 | d);
        }
        const int value = i < text.size() ? DigitValue(text[i]) : -1;
        if (value < 0)
            continue;
        group = group << 6 | static_cast<unsigned>(value);
        // The first digit of a group completes no byte. The next three leave 4, 2 and 0 surplus
        // bits, which are shifted out: 19 and 16 make 1232, and 1232 >> 4 is 0x4D again.
        if (++digits % 4 != 1)
            *to++ = static_cast<char>(group >> (8 - digits % 4 * 2) % 8);
    }
    out.resize(static_cast<size_t>(to - out.data()));
    // A single digit left over has only six bits and cannot hold a byte.
    return digits % 4 != 1;
}
