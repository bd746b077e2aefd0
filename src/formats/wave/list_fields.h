#pragma once

#include "core/text/text.h"

#include <string>

// Which tag fields the entries of a WAV file's LIST chunk and of a Wave64 file's summary list stand for.
// Programs disagree on two: the user chooses how the album and the track number are written.
struct ListNames {
    bool AlbumIsISRC = false;   // else "IPRD"
    std::string_view Track = "ITRK";
};

XStr FieldOfListEntry(std::string_view id, const ListNames &names);              // empty: unknown
std::string ListEntryOfField(std::wstring_view field, const ListNames &names);   // empty: none
