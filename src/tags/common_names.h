#pragma once

#include "core/text/string_list.h"

class NTag;

// The names that other programs give to the fields of the container, where a format leaves the choice to
// them: in Matroska, Core Audio, Windows Media, Speex and APE tags, and in what ffmpeg reports.

// "album_artist", "ALBUMARTIST" and "WM/AlbumArtist" are all "Album Artist". Other names stay as they are.
XStr FieldOfCommonName(const XStr &name);
XStr CommonNameOfField(const XStr &field);   // "album_artist"

// "author" and "publisher" mean the artist and the label in some formats; in others they are fields beside
// them.
enum class CommonNames { Synonyms, All };

// Gives the fields that were read under such names their own. Of several for one field the others keep
// theirs.
void UseFieldNames(NTag &tags, CommonNames names = CommonNames::All);
// Which of a file's names hold the field: all of them have to go when it gets a new value.
XStrList FindNamesOfField(const XStrList &names, const XStr &field, CommonNames known = CommonNames::All);
