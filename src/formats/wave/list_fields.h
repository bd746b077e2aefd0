#pragma once

#include "core/text/text.h"

#include <string>

// Maps the entries of a WAV file's LIST chunk and a Wave64 file's summary list to tag fields. Programs use
// different entries for the album and the track number, so the user chooses which ones are written.
struct ListNames {
    bool AlbumIsISRC = false;   // else "IPRD"
    std::string_view Track = "ITRK";
};

XStr FieldOfListEntry(std::string_view id, const ListNames &names);              // empty: unknown
std::string ListEntryOfField(std::wstring_view field, const ListNames &names);   // empty: none
