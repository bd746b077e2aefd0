/*
 * Provides the small text operations that network protocols need: reading lines, converting
 * numbers, splitting lists and comparing without case. The functions keep no state between calls.
 * Lines that are too long and bad decimal digits throw invalid_input, and numbers beyond 64 bits
 * throw overflow. Letter case is handled for ASCII only, independent of the locale.
 */
#include "net/protocol_text.h"

#include "core/random.h"
#include "core/text/web_text.h"

#include <algorithm>

namespace KL
{

bool tryReadLine(streamIn &stream, std::string &line, size_t limit)
{
    line.clear();
    size_t dropped = 0;
    // Reading single bytes leaves everything after the line feed in the stream for the next
    // reader.
    for (char c; stream.read(&c, 1) == 1;) {
        if (c == '\n')
            return true;
        // CRs are dropped wherever they occur and don't count towards the line. Their separate
        // count still ends an endless run of them.
        if (c == '\r' ? dropped++ > limit : line.size() == limit)
            throw invalid_input();
        if (c != '\r')
            line += c;
    }
    // The stream ended without a line feed; line keeps the incomplete text.
    return false;
}

std::string readLine(streamIn &stream, size_t limit)
{
    std::string line;
    if (!tryReadLine(stream, line, limit))
        throw invalid_input();
    return line;
}

unsigned decimalDigitValue(char digit)
{
    if (digit < '0' || digit > '9')
        throw invalid_input();
    return static_cast<unsigned>(digit - '0');
}

static uint64_t ParseNumber(std::string_view digits, unsigned base, auto valueOf)
{
    // An empty text yields 0. For "42" the value goes 0, 4, 4 * 10 + 2 = 42.
    uint64_t value = 0;
    for (const char digit : digits)
        if (__builtin_mul_overflow(value, base, &value) ||
            __builtin_add_overflow(value, valueOf(digit), &value))
            throw overflow();
    return value;
}

uint64_t parseDecimal(std::string_view digits)
{
    return ParseNumber(digits, 10, decimalDigitValue);
}

uint64_t parseHex(std::string_view digits)
{
    return ParseNumber(digits, 16, hexDigitValue);
}

std::string toDecimalString(uint64_t value, size_t minimumDigits)
{
    std::string text = std::to_string(value);
    // For 7 with three digits, 3 - 1 = 2 zeros give "007". The min keeps the subtraction from
    // wrapping when the text is already longer.
    return text.insert(0, minimumDigits - std::min(minimumDigits, text.size()), '0');
}

std::string randomHexString()
{
    std::string text;
    while (text.size() < 128)
        text += MakeRandomHexId().Lower().ToUTF8();
    return text;
}

std::vector<std::string> splitString(std::string_view text, std::string_view separator)
{
    std::vector<std::string> parts;
    // "a,,b" gives "a", "" and "b", and an empty text gives one empty part. The separator must not
    // be empty, or find would match at 0 forever.
    for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + separator.size()))
        parts.emplace_back(text.substr(0, end));
    parts.emplace_back(text);
    return parts;
}

// The tokens are views into text, so its characters must outlive them.
std::vector<std::string_view> splitTokens(std::string_view text)
{
    std::vector<std::string_view> tokens;
    bool quoted = false;
    // Running one step past the last character lets the end of the text close the last token.
    for (size_t start = 0, at = 0; at <= text.size(); ++at) {
        if (at == text.size() || (!quoted && (text[at] == ',' || text[at] == ' '))) {
            // Skips the gap between adjacent separators: a, b="c d" gives a and b="c d", with the
            // quotes kept.
            if (at > start)
                tokens.push_back(text.substr(start, at - start));
            start = at + 1;
        } else if (text[at] == '"') {
            quoted = !quoted;
        }
    }
    return tokens;
}

std::string_view trimmed(std::string_view text)
{
    // The cast keeps bytes from 0x80 up, as in UTF-8, from comparing as negative and being
    // trimmed.
    while (!text.empty() && static_cast<uint8_t>(text.front()) <= ' ')
        text.remove_prefix(1);
    while (!text.empty() && static_cast<uint8_t>(text.back()) <= ' ')
        text.remove_suffix(1);
    return text;
}

static char ToLower(char c)
{
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c;
}

std::string lowerCase(std::string_view text)
{
    std::string lower(text);
    std::ranges::transform(lower, lower.begin(), ToLower);
    return lower;
}

bool equalsNoCase(std::string_view a, std::string_view b)
{
    return std::ranges::equal(a, b, {}, ToLower, ToLower);
}

bool startsWithNoCase(std::string_view text, std::string_view start)
{
    // substr stops at the end of a shorter text, which then differs in length and doesn't match.
    return equalsNoCase(text.substr(0, start.size()), start);
}

bool hasControlBytes(std::string_view text)
{
    // Tabs, CR and LF count as control bytes; bytes from 0x80 up don't.
    return std::ranges::any_of(text, [](uint8_t c) { return c < ' ' || c == 0x7F; });
}

}   // namespace KL
