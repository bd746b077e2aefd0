#pragma once

#include "core/json.h"
#include "metadata/disc_metadata.h"

// Functions that all providers use to convert a response to tags.

// Makes external text safe as the value of a field: trimmed, of limited length and
// without control characters.
XStr CleanText(std::wstring_view text);
XStr TextOf(const XJSON::Object &object, std::wstring_view member);    // cleaned; empty if it is not a string
int NumberOf(const XJSON::Object &object, std::wstring_view member);   // 0 if it is not a positive number

// Adds the cleaned value if it is not empty.
void AddField(NTag &tag, const wchar_t *name, std::wstring_view value);
XStr YearOf(const XStr &date);   // "2012" for "2012-08-31"

// Adds the fields of the album to each track that does not have them. The "Album Artist" also becomes the
// artist of tracks without one, unless it says that the album is a compilation.
void AddAlbumFields(TrackTags &tracks, NTag album);
