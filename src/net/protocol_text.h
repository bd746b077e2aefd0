#pragma once

#include "core/threads/streams.h"

#include <vector>

// Lines, numbers and words of text protocols. Case is that of ASCII letters.

namespace KL
{

// Drops every CR, and takes nothing from the stream behind the LF. False when the stream ends first. Throws
// invalid_input for a line longer than the limit.
bool tryReadLine(streamIn &stream, std::string &line, size_t limit);
std::string readLine(streamIn &stream, size_t limit);   // the end of the stream throws too

// These throw invalid_input for any other character, and overflow. An empty text is 0.
unsigned decimalDigitValue(char digit);
uint64_t parseDecimal(std::string_view digits);
uint64_t parseHex(std::string_view digits);

std::string toDecimalString(uint64_t value, size_t minimumDigits = 1);
std::string randomHexString();   // 128 lower-case digits that nobody can guess

std::vector<std::string> splitString(std::string_view text,
                                     std::string_view separator);   // keeps empty pieces
// Parted by commas and blanks that stand outside double quotes.
std::vector<std::string_view> splitTokens(std::string_view text);
std::string_view trimmed(std::string_view text);   // of blanks and control bytes
std::string lowerCase(std::string_view text);
bool equalsNoCase(std::string_view a, std::string_view b);
bool startsWithNoCase(std::string_view text, std::string_view start);
bool hasControlBytes(std::string_view text);

}   // namespace KL
