#pragma once

#include "core/text/string_list.h"

// The profile value "WriteTagElements" lists the tag fields that a rip writes, and options for their format.
// The items are separated by carriage returns.

struct RipTagElement {
    const wchar_t *Name;
    bool IsDefault;
};

// Fields that are not in this list are always written.
inline constexpr RipTagElement RipTagElements[] = {
    {L"Corrivex Result", true},
    {L"Album Art", true},
    {L"Album Artist", true},
    {L"Comment", true},
    {L"Compilation Flag", true},
    {L"Composer", true},
    {L"Conductor", true},
    {L"Disc Number", true},
    {L"Genre", true},
    {L"Style", true},
    {L"Instrument", true},
    {L"Custom", true},
    {L"Period", true},
    {L"Orchestra", true},
    {L"Soloists", true},
    {L"Chorus", true},
    {L"Catalog #", true},
    {L"Artist Sort", false},
    {L"Album Artist Sort", false},
    {L"Album Sort", false},
    {L"SoloistsSort", false},
    {L"ComposerSort", false},
    {L"ConductorSort", false},
    {L"Rating", true},
    {L"ISRC", true},
    {L"UPC", true},
    {L"Source (ie CD (Lossless))", true},
    {L"Encoded By", true},
    {L"Encoder", true},
    {L"Encoder Settings", true},
    {L"Label", true},
    {L"Length", false},
    {L"Raw CD TOC", false},
    {L"CDDB Disc ID", false},
    {L"MBID", false},
    {L"Checksum", false},
    {L"Profile", false},
    {L"Pre-Emphasis", false},
    {L"HDCD", false},
};

struct RipTagOption {
    enum Forms { WithoutCount, TwoDigits, YearOnly, SingleValue };

    const wchar_t *Name;
    const wchar_t *Field;
    Forms Form;
};

// In the order in which they are applied.
inline constexpr RipTagOption RipTagOptions[] = {
    {L"Track number without track count  (ie 2 not 2/9)", L"track", RipTagOption::WithoutCount},
    {L"Pad track number to 2 digits (ie 02)", L"track", RipTagOption::TwoDigits},
    {L"Disc number without disc count  (ie 1 not 1/3)", L"disc", RipTagOption::WithoutCount},
    {L"Pad disc number to 2 digits (ie 01)", L"disc", RipTagOption::TwoDigits},
    {L"Force no date on year (ie 2004 not 2004 03 23)", L"year", RipTagOption::YearOnly},
    {L"Disallow multi Artists", L"artist", RipTagOption::SingleValue},
    {L"Disallow multi Composers", L"composer", RipTagOption::SingleValue},
    {L"Disallow multi Conductors", L"conductor", RipTagOption::SingleValue},
    {L"Disallow multi Genres", L"genre", RipTagOption::SingleValue},
    {L"Disallow multi Styles", L"style", RipTagOption::SingleValue},
};

// Splits the profile value. For an empty value, it returns the default elements.
XStrList ChosenTagElements(const XStr &writeTagElements);
bool IsFieldChosen(const XStr &field, const XStrList &chosen);
