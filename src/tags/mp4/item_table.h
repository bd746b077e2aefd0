#pragma once

#include "tags/mp4/boxes.h"

namespace lib4pm
{

// The data types of an item's value.
enum DataType : uint32_t {
    BinaryData = 0,   // also texts of programs that state no type
    TextData = 1,
    UTF16Data = 2,
    GIFData = 12,
    JPEGData = 13,
    PNGData = 14,
    IntegerData = 21,
    UnsignedData = 22,
    BMPData = 27
};

constexpr wchar_t StandardNameSpace[] = L"com.apple.iTunes";

// Freeform items that a DJ program looks for under its own names.
constexpr struct {
    std::wstring_view NameSpace;
    std::wstring_view Name;
    std::wstring_view Field;   // as in other formats
} ItemsOfPrograms[] = {{L"com.serato.dj", L"markersv2", L"SERATO_MARKERS_V2"},
                       {L"com.serato.dj", L"beatgrid", L"SERATO_BEATGRID"}};

// Returns whether the payload of a "data" box is a text that isn't empty.
inline bool HoldsText(ByteView data)
{
    return data.size() > 8 && stream_reader_mem(data).ReadU32BE() == TextData;
}

// Returns an empty text if the value is none.
XStr TextOf(uint32_t type, ByteView value);
int64_t IntegerOf(ByteView value);

struct TextItem {
    uint32_t Code;
    std::wstring_view Field;
};

// Few programs know these codes. They are written only to files that have them already.
constexpr uint32_t RareCodes[] = {"grup"_box,    "\251st3"_box, "\251arg"_box, "\251prd"_box,
                                  "\251prf"_box, "\251ope"_box, "\251cpy"_box, "\251aut"_box,
                                  "\251isr"_box, "\251lab"_box, "\251url"_box, "\251des"_box};

// If two codes have the same field, the first one that is not rare is written.
constexpr TextItem TextItems[] = {
    {"aART"_box, L"Album Artist"},      {"\251alb"_box, L"Album"},
    {"\251nam"_box, L"Title"},          {"\251ART"_box, L"Artist"},
    {"\251wrt"_box, L"Composer"},       {"\251con"_box, L"Conductor"},
    {"\251day"_box, L"Year"},           {"\251enc"_box, L"Encoded by"},
    {"\251too"_box, L"Encoding Tool"},  {"\251cmt"_box, L"Comment"},
    {"\251gen"_box, L"Genre"},          {"\251grp"_box, L"Grouping"},
    {"\251sol"_box, L"Soloist"},        {"\251src"_box, L"Creduts"},
    {"\251thx"_box, L"Thanks"},         {"\251xpd"_box, L"Exectutive Producer"},
    {"\251prd"_box, L"Producer"},       {"\251prf"_box, L"Performer"},
    {"\251pub"_box, L"Publisher"},      {"\251ope"_box, L"Original Artist"},
    {"\251mak"_box, L"Record Company"}, {"\251sne"_box, L"Sound Engineer"},
    {"\251des"_box, L"Description"},    {"\251equ"_box, L"Equalization Preset"},
    {"\251lnt"_box, L"Liner Notes"},    {"grup"_box, L"Grouping"},
    {"\251st3"_box, L"Subtitle"},       {"\251ard"_box, L"Art Director"},
    {"\251arg"_box, L"Arranger"},       {"\251lyr"_box, L"Lyrics"},
    {"\251cpy"_box, L"Copyright"},      {"\251aut"_box, L"Author"},
    {"\251isr"_box, L"ISRC"},           {"\251lab"_box, L"Label"},
    {"cprt"_box, L"Copyright"},         {"\251cak"_box, L"Copyright Acknowledgements"},
    {"catg"_box, L"Category"},          {"keyw"_box, L"Keyword"},
    {"desc"_box, L"Description"},       {"tvnn"_box, L"TV Network Name"},
    {"tvsh"_box, L"TV Show Name"},      {"tven"_box, L"TV Episode Number"},
    {"purd"_box, L"Purchase Date"},     {"soal"_box, L"Album Sort"},
    {"soar"_box, L"Artist Sort"},       {"soaa"_box, L"Album Artist Sort"},
    {"soco"_box, L"ComposerSort"},      {"sonm"_box, L"Title Sort"},
    {"ldes"_box, L"Long Description"},  {"\251mvn"_box, L"Movement Name"},
    {"\251wrk"_box, L"Work"},           {"\251dir"_box, L"Director"},
    {"\251nrt"_box, L"Narrator"},       {"sosn"_box, L"TV Show Sort"},
    {"purl"_box, L"Podcast URL"},       {"egid"_box, L"Podcast ID"},
    {"apID"_box, L"AppleStoreAccount"}, {"xid "_box, L"AppleXID"},
    {"\251url"_box, L"Website"},
};

struct NumberItem {
    uint32_t Code;
    std::wstring_view Field;
    uint8_t Width;   // number of bytes to write
    enum { Plain, Flag, Tempo, Rating, MediaKind } Kind = Plain;
};

constexpr NumberItem NumberItems[] = {
    {"plID"_box, L"PlayListID", 8},
    {"atID"_box, L"AlbumTitleID", 4},
    {"cnID"_box, L"AppleStoreCatalogID", 4},
    {"cmID"_box, L"ComposerID", 4},
    {"sfID"_box, L"AppleStoreCountry", 4},
    {"geID"_box, L"GenreID", 4},
    {"\251mvc"_box, L"Movement Count", 2},
    {"\251mvi"_box, L"Movement Number", 2},
    {"tmpo"_box, L"Tempo", 2, NumberItem::Tempo},
    {"rtng"_box, L"Content Rating", 1, NumberItem::Rating},
    {"stik"_box, L"MediaType", 1, NumberItem::MediaKind},
    {"cpil"_box, L"Compilation", 1, NumberItem::Flag},
    {"pgap"_box, L"Play Gap", 1, NumberItem::Flag},
    {"tvsn"_box, L"TV Season", 4},
    {"tves"_box, L"TV Episode", 4},
    {"pcst"_box, L"Podcast", 1, NumberItem::Flag},
    {"shwm"_box, L"Show Work Movement", 1, NumberItem::Flag},
};

// Names for values of "rtng" and "stik".
struct NamedNumber {
    int64_t Number;
    std::wstring_view Name;
};

constexpr NamedNumber Ratings[] = {{0, L"None"}, {2, L"Clean"}, {4, L"Explicit"}};

constexpr NamedNumber MediaKinds[] = {
    {0, L"Movie"},      {1, L"Music"},    {2, L"Audiobook"}, {5, L"Bookmark"},  {6, L"Music Video"},
    {9, L"Short Film"}, {10, L"TV Show"}, {11, L"Booklet"},  {14, L"Ringtone"}, {21, L"Podcast"}};

inline std::span<const NamedNumber> NamedNumbers(const NumberItem &item)
{
    if (item.Kind == NumberItem::Rating)
        return Ratings;
    if (item.Kind == NumberItem::MediaKind)
        return MediaKinds;
    return {};
}

}   // namespace lib4pm
