#pragma once

#include <string_view>

// Genres that files store as numbers. The lists of the formats have different spellings and lengths.
enum class GenreList {
    ID3v1,   // 0 to 127; also for "gnre" in MP4 files
    ID3v2,   // 0 to 125
    MP4      // 0 to 147, in the spelling of MP4 tags
};

std::wstring_view GenreName(int code, GenreList list);   // empty for unknown codes
int GenreCode(std::wstring_view name, GenreList list);   // -1 for unknown names
