#pragma once

#include "core/threads/streams.h"

#include <vector>

// Functions for lines, numbers and words of text protocols. Only the case of ASCII letters is ignored.

namespace KL
{

// Reads one line without its line end and without any CR, and no byte after it. Returns false if the stream
// ends first. Throws invalid_input if the line exceeds the limit.
bool tryReadLine(streamIn &stream, std::string &line, size_t limit);
std::string readLine(streamIn &stream, size_t limit);   // also throws at the end of the stream

// These functions throw invalid_input for other characters, and overflow for too large numbers. An empty text
// is 0.
unsigned decimalDigitValue(char digit);
uint64_t parseDecimal(std::string_view digits);
uint64_t parseHex(std::string_view digits);

std::string toDecimalString(uint64_t value, size_t minimumDigits = 1);
std::string randomHexString();   // 128 lower-case hexadecimal digits that can't be predicted

std::vector<std::string> splitString(std::string_view text,
                                     std::string_view separator);   // keeps empty parts
// Splits at commas and blanks outside double quotes.
std::vector<std::string_view> splitTokens(std::string_view text);
std::string_view trimmed(std::string_view text);   // without surrounding blanks and control characters
std::string lowerCase(std::string_view text);
bool equalsNoCase(std::string_view a, std::string_view b);
bool startsWithNoCase(std::string_view text, std::string_view start);
bool hasControlBytes(std::string_view text);

}   // namespace KL
