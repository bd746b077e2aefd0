#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// The 8-bit texts of web addresses and protocols.

int FindHexDigit(wchar_t digit);   // its value, or -1

namespace KL
{

int hexDigitValue(char digit);   // throws invalid_input
std::string toHexString(uint64_t value, size_t minimumDigits = 1);
std::string bytesToHex(const void *bytes, size_t count);   // lower case

constexpr std::string_view KeptInPaths = "_-!.~'()*/";
constexpr std::string_view KeptInNames = "-_.~";
// Letters and digits stay, and so do the characters to keep.
std::string percentEncode(std::string_view text, std::string_view kept);
std::string percentDecode(std::string_view text);   // a "%" without two digits behind it stays
std::string formDecode(std::string_view text);      // the same, and "+" is a blank
bool looksFormEncoded(std::string_view text);

}   // namespace KL
