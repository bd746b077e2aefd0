/*
 * Translates between the ids of list entries and the names of tag fields, in both directions.
 * Track, album and ISRC are handled before the table is searched, as their ids depend on the
 * user's choice or have several spellings. Everything else has one row in the table, which serves
 * both directions.
 */
#include "formats/wave/list_fields.h"

#include <algorithm>

namespace
{

struct Entry {
    std::string_view Id;
    const wchar_t *Field;
};
// Each id and each field occurs once. A second row for either would never be found by the search
// for it, as the first match wins.
constexpr Entry Entries[] = {
    {"IARL", L"Archival Location"},
    {"IART", L"Artist"},
    {"ICMS", L"Commissioned"},
    {"ICMT", L"Comment"},
    {"ICOP", L"Copyright"},
    {"ICRD", L"Year"},
    {"ICRP", L"Cropped"},
    {"IDIM", L"Dimensions"},
    {"IDPI", L"DPI"},
    {"IENG", L"Engineer"},
    {"IGNR", L"Genre"},
    {"IKEY", L"Keywords"},
    {"ILGT", L"Lightness"},
    {"ILNG", L"Language"},
    {"IMED", L"Medium"},
    {"INAM", L"Title"},
    {"IPLT", L"Palette Setting"},
    {"ISBJ", L"Subject"},
    {"ISFT", L"Encoded By"},
    {"ISHP", L"Sharpness"},
    {"ISRF", L"Source"},
    {"ITCH", L"Technician"},
    {"TLEN", L"Length"},
    {"TURL", L"URL"},
    {"TVER", L"Version"},
    {"TORG", L"Label"},
    {"LOCA", L"Location"},
    {"DISP", L"Sound Scheme Title"},
};

}   // namespace

XStr FieldOfListEntry(std::string_view id, const ListNames &names)
{
    // All these spellings are read whatever the user chose; the choice in names.Track counts only
    // for writing.
    if (id == "ITRK" || id == "itrk" || id == "TRCK" || id == "IPRT")
        return L"Track";
    if (id == "IPRD")
        return names.AlbumIsISRC ? L"Product" : L"Album";
    if (id == "ISRC")
        return names.AlbumIsISRC ? L"Album" : L"ISRC";
    // Ids are compared exactly, so "iart" is unknown, whereas field names are compared without
    // regard to case below.
    const auto entry = std::ranges::find(Entries, id, &Entry::Id);
    return entry == std::end(Entries) ? L"" : entry->Field;
}

std::string ListEntryOfField(std::wstring_view field, const ListNames &names)
{
    if (WStrEqualNoCase(field, L"Track"))
        return std::string(names.Track);
    if (WStrEqualNoCase(field, L"Album"))
        return names.AlbumIsISRC ? "ISRC" : "IPRD";
    if (WStrEqualNoCase(field, L"ISRC"))
        return names.AlbumIsISRC ? "" : "ISRC";   // the entry already holds the album
    const auto entry = std::ranges::find_if(
        Entries, [&](const Entry &known) { return WStrEqualNoCase(field, known.Field); });
    return entry == std::end(Entries) ? std::string() : std::string(entry->Id);
}
