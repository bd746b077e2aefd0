/*
 * Converts between code points and the bytes or units used outside: UTF-8, Windows-1252, UTF-16
 * and path bytes. FromUTF8 and PathFromOS share Decode, which alternates between CopyAscii and a
 * decoder passed as a function. That decoder determines what an invalid sequence does: with
 * DecodeText it ends the text, while DecodePath turns its first byte into a character that
 * PathToOS restores. ToUTF8 and PathToOS both write through EncodeCharacter, which takes its sizes
 * from EncodedSize.
 */
#include "core/text/text.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace
{

using Byte = unsigned char;

// Copies ASCII characters in blocks of eight, since most text consists of them.
void CopyAscii(const Byte *&at, const Byte *end, wchar_t *&out)
{
    // Needs room at out for one character per remaining byte. A block with any high bit set is
    // left to the loop below, which copies up to the first byte that isn't ASCII.
    for (uint64_t chunk; end - at >= 8; at += 8, out += 8) {
        std::memcpy(&chunk, at, 8);
        if (chunk & 0x8080808080808080)
            break;
        for (int i = 0; i < 8; ++i)
            out[i] = at[i];
    }
    while (at != end && *at < 0x80)
        *out++ = *at++;
}

struct CodePoint {
    uint32_t Value;
    size_t Bytes;   // 0 for an invalid sequence
};

// Decodes the original form of UTF-8, with up to 6 bytes and 31 bits, including surrogates.
CodePoint DecodeSequence(const Byte *at, const Byte *end)
{
    // The smallest values that need 2, 3, … 6 bytes.
    static constexpr uint32_t smallest[] = {0x80, 0x800, 0x10000, 0x200000, 0x4000000};

    // The leading one bits of the first byte give the length: 0xC3 has two. A continuation byte
    // has one, 0xFE and 0xFF have seven and eight; these are rejected.
    const size_t count = static_cast<size_t>(std::countl_one(*at));
    if (count < 2 || count > 6 || static_cast<size_t>(end - at) < count)
        return {};
    // 0xC3 0xA9 gives 3 from the first byte, then 3 << 6 | 0x29 = 0xE9.
    uint32_t value = *at & (0x7Fu >> count);
    for (size_t i = 1; i < count; ++i) {
        if ((at[i] & 0xC0) != 0x80)
            return {};
        value = value << 6 | (at[i] & 0x3F);
    }
    // Rejects overlong forms: 0xC0 0x80 has the value 0, which needs no second byte.
    return value < smallest[count - 2] ? CodePoint{} : CodePoint{value, count};
}

CodePoint DecodeText(const Byte *at, const Byte *end)
{
    return DecodeSequence(at, end);
}

// Returns invalid bytes as single characters.
CodePoint DecodePath(const Byte *at, const Byte *end)
{
    const CodePoint c = DecodeSequence(at, end);
    // Encoded surrogates count as invalid here. Otherwise 0xED 0xB2 0x80 would become U+DC80, and
    // PathToOS would return the single byte 0x80.
    const bool unicode = c.Bytes && (c.Value < 0xD800 || (c.Value >= 0xE000 && c.Value <= 0x10FFFF));
    return unicode ? c : CodePoint{0xDC00u + *at, 1};
}

std::wstring Decode(std::string_view bytes, CodePoint (*decodeOther)(const Byte *, const Byte *))
{
    bytes = bytes.substr(0, bytes.find('\0'));
    // A character takes at least one byte, so this is large enough; the unused rest is cut off
    // below.
    std::wstring text(bytes.size(), L'\0');
    const Byte *at = reinterpret_cast<const Byte *>(bytes.data());
    const Byte *const end = at + bytes.size();
    wchar_t *out = text.data();
    while (at != end) {
        CopyAscii(at, end, out);
        for (; at != end && *at >= 0x80; ++out) {
            const CodePoint c = decodeOther(at, end);
            if (c.Bytes == 0) {
                at = end;
                break;
            }
            *out = static_cast<wchar_t>(c.Value);
            at += c.Bytes;
        }
    }
    text.resize(static_cast<size_t>(out - text.data()));
    return text;
}

// Values from 2^31 can't be encoded and are skipped.
size_t EncodedSize(uint32_t c)
{
    return c < 0x80        ? 1
           : c < 0x800     ? 2
           : c < 0x10000   ? 3
           : c < 0x200000  ? 4
           : c < 0x4000000 ? 5
           : c >> 31       ? 0
                           : 6;
}

char *EncodeCharacter(uint32_t c, char *out)
{
    const size_t size = EncodedSize(c);
    if (size == 1) {
        *out = static_cast<char>(c);
    } else {
        // Fills the last bytes first, six bits each, and leaves the top bits for the first byte.
        // For 0xE9 the last byte is 0xA9; the low byte of 0xFF00 >> 2 is 0xC0, and the remaining 3
        // makes it 0xC3.
        for (size_t i = size; i-- > 1; c >>= 6)
            out[i] = static_cast<char>(0x80 | (c & 0x3F));
        if (size)
            out[0] = static_cast<char>(0xFF00 >> size | c);
    }
    return out + size;
}

// The characters 0x80 to 0x9F of Windows-1252. The five undefined ones keep their numbers, so that bytes of
// other encodings that were decoded as Windows-1252 can be restored.
constexpr wchar_t AnsiTable[] =
    L"\u20AC\x81\u201A\u0192\u201E\u2026\u2020\u2021\u02C6\u2030\u0160\u2039\u0152\x8D\u017D\x8F"
    L"\x90\u2018\u2019\u201C\u201D\u2022\u2013\u2014\u02DC\u2122\u0161\u203A\u0153\x9D\u017E\u0178";
// 32 characters and the final zero. A missing entry would shift the numbers of those after it.
static_assert(std::size(AnsiTable) == 33);

char AnsiByte(wchar_t c)
{
    if (c < 0x80 || (c >= 0xA0 && c <= 0xFF))
        return static_cast<char>(c);
    const wchar_t *found = std::find(AnsiTable, AnsiTable + 32, c);
    return found == AnsiTable + 32 ? '_' : static_cast<char>(0x80 + (found - AnsiTable));
}

}   // namespace

XStr XStr::FromUTF8(std::string_view bytes)
{
    return Decode(bytes, DecodeText);
}

XStr PathFromOS(std::string_view bytes)
{
    return Decode(bytes, DecodePath);
}

std::string XStr::ToUTF8() const
{
    size_t size = 0;
    uint32_t bits = 0;
    // The sum must match what EncodeCharacter writes, as that doesn't check the buffer. bits stays
    // below 0x80 only if every character is ASCII.
    for (const wchar_t c : text_) {
        size += EncodedSize(static_cast<uint32_t>(c));
        bits |= static_cast<uint32_t>(c);
    }
    std::string bytes(size, '\0');
    if (bits < 0x80) {
        std::ranges::copy(text_, bytes.begin());
    } else {
        char *out = bytes.data();
        for (const wchar_t c : text_)
            out = EncodeCharacter(static_cast<uint32_t>(c), out);
    }
    return bytes;
}

std::string PathToOS(std::wstring_view path)
{
    std::string bytes;
    bytes.reserve(path.size());
    for (const wchar_t c : path) {
        if (c >= 0xDC80 && c <= 0xDCFF) {
            bytes += static_cast<char>(c - 0xDC00);
        } else {
            char character[6];
            bytes.append(character, EncodeCharacter(static_cast<uint32_t>(c), character));
        }
    }
    return bytes;
}

XStr XStr::FromAnsi(std::string_view bytes)
{
    bytes = bytes.substr(0, bytes.find('\0'));
    std::wstring text(bytes.size(), L'\0');
    std::ranges::transform(bytes, text.begin(), [](char c) -> wchar_t {
        // char can be signed; without the cast, 0xE9 could become a negative character.
        const Byte byte = static_cast<Byte>(c);
        return byte >= 0x80 && byte < 0xA0 ? AnsiTable[byte - 0x80] : byte;
    });
    return text;
}

std::string XStr::ToAnsi() const
{
    std::string bytes(text_.size(), '\0');
    std::ranges::transform(text_, bytes.begin(), AnsiByte);
    return bytes;
}

XStr XStr::FromUTF16(std::u16string_view units)
{
    units = units.substr(0, units.find(u'\0'));
    std::wstring text;
    text.reserve(units.size());
    for (size_t i = 0; i < units.size(); ++i) {
        wchar_t c = units[i];
        const bool high = c >= 0xD800 && c < 0xDC00;
        // 0xD83D 0xDE00 gives 0x10000 + (0x3D << 10) + 0x200 = 0x1F600. A surrogate without its
        // partner is kept as it is.
        if (high && i + 1 < units.size() && units[i + 1] >= 0xDC00 && units[i + 1] < 0xE000)
            c = 0x10000 + ((c & 0x3FF) << 10) + (units[++i] & 0x3FF);
        text += c;
    }
    return text;
}

std::u16string XStr::ToUTF16() const
{
    std::u16string units;
    units.reserve(text_.size());
    for (const wchar_t unit : text_) {
        const uint32_t c = static_cast<uint32_t>(unit);
        if (c < 0x10000) {
            units += static_cast<char16_t>(c);
        } else if (c <= 0x10FFFF) {
            units += static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
            // Subtracting 0x10000 wouldn't change the low ten bits, so c is used directly.
            units += static_cast<char16_t>(0xDC00 + (c & 0x3FF));
        } else {
            units += u'?';
        }
    }
    return units;
}
