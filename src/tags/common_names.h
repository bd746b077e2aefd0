#pragma once

#include "core/text/string_list.h"

class NTag;

// Field names of other programs, for formats that allow any name: Matroska, Core Audio, Windows Media, Speex
// and APE tags, and the output of ffmpeg.

// Returns the field for a name: "album_artist", "ALBUMARTIST" and "WM/AlbumArtist" are all "Album Artist".
// Unknown names are returned unchanged.
XStr FieldOfCommonName(const XStr &name);
XStr CommonNameOfField(const XStr &field);   // returns "album_artist", for example

// Returns the field whose total has this name: "Track" for "TRACKTOTAL". Empty for other names.
XStr FieldWithTotal(const XStr &name);

// In some formats, "author" and "publisher" mean the artist and the label. In others, they are separate
// fields.
enum class CommonNames { Synonyms, All };

// Renames fields that were read with such names. If several of them mean the same field, only the first one
// is renamed.
void UseFieldNames(NTag &tags, CommonNames names = CommonNames::All);
// Returns all names in a file that mean this field. They must be removed when the field gets a new value.
XStrList FindNamesOfField(const XStrList &names, const XStr &field, CommonNames known = CommonNames::All);
