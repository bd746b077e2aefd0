#pragma once

#include "core/json.h"
#include "metadata/disc_metadata.h"

// What the providers share in turning an answer into tags.

// Text from outside as one value of a field: trimmed, of limited length, without control characters.
XStr CleanText(std::wstring_view text);
XStr TextOf(const XJSON::Object &object, std::wstring_view member);    // cleaned; empty when it is no string
int NumberOf(const XJSON::Object &object, std::wstring_view member);   // 0 when it is no count

// Adds the cleaned value, unless that is empty.
void AddField(NTag &tag, const wchar_t *name, std::wstring_view value);
XStr YearOf(const XStr &date);   // of "2012-08-31"

// Gives each track the album's fields that it lacks. The "Album Artist" is the artist of a track without one,
// or marks a compilation.
void AddAlbumFields(TrackTags &tracks, NTag album);
