#pragma once

#include <string>

// What the desktop knows of the user's files.

// The program that opens a file or an address with the application that the user chose for it.
inline constexpr const char *DocumentOpener = "xdg-open";

// "FLAC audio", in the user's language; empty when the desktop doesn't know the type.
std::string DescribeFileType(const std::string &path);
