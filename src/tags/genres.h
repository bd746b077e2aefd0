#pragma once

#include <string_view>

// The genres that ID3 tags and MP4 files store as numbers, 0 to 191: those of ID3v1 and all later extensions.
std::wstring_view GenreName(int code);   // empty for unknown codes
// Returns -1 for unknown names. Spellings of other programs are known, too.
int GenreCode(std::wstring_view name);
