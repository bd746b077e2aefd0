#pragma once

#include <string_view>

// The genres that files store as numbers. Every format has the same list, but spells and ends it in its own
// way.
enum class GenreList {
    ID3v1,   // 0 to 127; MP4's "gnre" too
    ID3v2,   // 0 to 125
    MP4      // 0 to 147, as the MP4 library names them
};

std::wstring_view GenreName(int code, GenreList list);   // empty for a code that the list does not have
int GenreCode(std::wstring_view name, GenreList list);   // -1 when the list does not have the name
