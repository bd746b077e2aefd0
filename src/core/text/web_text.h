#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// Functions for the 8-bit texts of URLs and internet protocols.

int FindHexDigit(wchar_t digit);   // returns its value, or -1

namespace KL
{

int hexDigitValue(char digit);   // throws invalid_input
std::string toHexString(uint64_t value, size_t minimumDigits = 1);
std::string bytesToHex(const void *bytes, size_t count);   // lower case

constexpr std::string_view KeptInPaths = "_-!.~'()*/";
constexpr std::string_view KeptInNames = "-_.~";
// Encodes all characters except ASCII letters, digits and those in kept.
std::string percentEncode(std::string_view text, std::string_view kept);
std::string percentDecode(std::string_view text);   // keeps a "%" that two hexadecimal digits don't follow
std::string formDecode(std::string_view text);      // also converts "+" to a blank
bool looksFormEncoded(std::string_view text);

}   // namespace KL
