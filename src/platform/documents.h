#pragma once

#include <string>

// Functions for opening and describing documents.

// This program opens a file or URL with the application that the user chose for it.
inline constexpr const char *DocumentOpener = "xdg-open";

// Returns a description such as "FLAC audio" in the user's language; empty if the type is unknown.
std::string DescribeFileType(const std::string &path);
