#pragma once

#include "core/text/string_list.h"

class NTag;

// The names that other programs give to the fields, for tags that allow any name. All readers use them, so
// that each field has the same name whatever the format.

// In some formats, "author" and "publisher" mean the artist and the label. In others, they are separate
// fields.
enum class CommonNames { Synonyms, All };

// Returns the field for a name: "album_artist", "ALBUMARTIST" and "WM/AlbumArtist" are all "Album Artist".
// Unknown names are returned unchanged.
XStr FieldOfCommonName(const XStr &name, CommonNames known = CommonNames::All);

// A "TEMPO" in words, such as "Allegro", is a field of its own: many files also have the beats per minute.
// Returns the name of that field for such a value, and otherwise the name itself.
XStr NameForValue(const XStr &name, const XStr &value);

// Names that begin with "_" are the engine's own. Fields of other programs with such names get another line,
// "＿", which CommonNameOfField changes back.
XStr FieldOfForeignName(const XStr &name);

enum class NamesIn {
    Matroska,         // and Core Audio
    VorbisComments,   // except for the names that settings select
    APE,
    CustomFields   // "TXXX" frames of ID3v2 tags and "----" items of MP4 files
};
// Returns the name for a field that most programs read: "album_artist" in Matroska files, for example.
XStr CommonNameOfField(const XStr &field, NamesIn kind = NamesIn::Matroska);

// Returns the field whose total has this name: "Track" for "TRACKTOTAL". Empty for other names.
XStr FieldWithTotal(const XStr &name);

inline constexpr const wchar_t *ReplayGainFields[] = {L"replaygain_track_gain", L"replaygain_track_peak",
                                                      L"replaygain_album_gain", L"replaygain_album_peak"};

bool IsCommonField(const XStr &name);
bool IsYes(const XStr &flag);       // "1", "yes" or "true"
bool IsFlagSet(const XStr &flag);   // also other numbers than 1, which some programs write for compilations

// Returns the album artist, if necessary from other fields. A compilation is by "Various Artists".
XStr FindAlbumArtist(const NTag &tags);

// Returns whether a song has only one such date or number. If a tag has another one under a less common name,
// it is older: other programs change only the one that they know.
bool HasOneValue(const XStr &field);
// Many programs write a field under two names. If both values say the same, such as a year and its full date,
// a number with and without its total, or a tempo and its rounded value, this keeps the fuller one in the
// first text, and returns true.
bool KeepFullerValue(const XStr &field, XStr &value, const XStr &other);
// Adds a value that was read under one of the names of a field, unless the field has it already. With first,
// it precedes the other values.
void AddReadValue(NTag &tags, const XStr &field, XStr value, bool first = false);
// Adds the fields of another tag of the same file that are missing. Where both have one, the fuller value
// stays.
void AddReadTag(NTag &tags, NTag &further);
// Moves separate totals to their numbers: "TRACKTOTAL" 12 and "Track" 3 become "Track" 3/12.
void JoinTotals(NTag &tags);

// Renames fields that were read with such names, and joins totals to their numbers. If several names mean the
// same field, it gets all their values. Related names, such as "publisher", then stay separate fields.
void UseFieldNames(NTag &tags, CommonNames names = CommonNames::All);
// Returns all names in a file that mean this field. They must be removed when the field gets a new value.
XStrList FindNamesOfField(const XStrList &names, const XStr &field, CommonNames known = CommonNames::All);
