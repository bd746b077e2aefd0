#pragma once

#include "tags/id3/fields.h"

// The frame for each field, in the order in which frames are written.
namespace id3fields
{

enum Kind {
    Text,
    Texts,   // several values: separate texts in version 2.4, separated by slashes in older versions
    Number,
    Url,
    Date,
    Year,
    DayAndMonth,
    OriginalYear,
    Genre,
    Rating,
    Lyrics,
    Comment,
    UserText,
    UserUrl
};

enum Versions { All, UpTo23, From24 };

struct Rule {
    char Name[5];
    const wchar_t *Field;
    Kind HowRead;
    Versions In = All;

    constexpr uint32_t Id() const { return id3parser::frameId(Name); }
    bool IsFor(int version) const { return In == All || (In == From24) == (version == 4); }
};

// clang-format off
inline constexpr Rule Rules[] = {
    {"TIT1", L"Content Group", Texts},
    {"TIT2", L"Title", Text},
    {"TIT3", L"Subtitle", Text},
    {"TSST", L"Set subtitle", Text},
    {"TALB", L"Album", Text},
    {"TSRC", L"ISRC", Text},
    {"TENC", L"Encoded by", Text},
    {"TCOP", L"Copyright", Text},
    {"TPUB", L"Label", Texts},
    {"TOWN", L"File owner/licensee", Text},
    {"TRSN", L"Internet radio station name", Text},
    {"TRSO", L"Internet radio station owner", Text},
    {"TSSE", L"Encoder Settings", Text},
    {"TBPM", L"BPM", Text},
    {"TMED", L"Source", Text},
    {"TKEY", L"Initial key", Text},
    {"TSOT", L"Title Sort", Text},
    {"TSOP", L"Artist Sort", Texts},
    {"TSOA", L"Album Sort", Text},
    {"TSO2", L"Album Artist Sort", Texts},
    {"TSOC", L"ComposerSort", Texts},
    {"GRP1", L"iTunes Grouping", Text},
    {"TLEN", L"Length", Text},
    {"TLAN", L"Language(s)", Texts},
    {"USLT", L"Lyrics", Lyrics},
    {"TCON", L"Genre", Genre},
    {"WCOM", L"Commercial information", Url},
    {"WCOP", L"Copyright/Legal infromation", Url},
    {"WOAF", L"Official audio file webpage", Url},
    {"WOAR", L"Official artist/performer webpage", Url},
    {"WOAS", L"Official audio source webpage", Url},
    {"WORS", L"Official internet radio station homepage", Url},
    {"WPAY", L"Payment", Url},
    {"WPUB", L"Official publisher webpage", Url},
    {"TCMP", L"Compilation", Text},
    {"TDRC", L"Year", Date, From24},
    {"TYER", L"Year", Year, UpTo23},
    {"TDAT", L"Year", DayAndMonth, UpTo23},
    {"TDOR", L"Original release year", Date, From24},
    {"TORY", L"Original release year", OriginalYear, UpTo23},
    {"TIPL", L"Involved People", Texts, From24},
    {"TRDA", L"Recording dates", Text, UpTo23},
    {"TMCL", L"Musician Credits", Texts, From24},
    {"TDRL", L"Release date", Date},
    {"TRCK", L"Track", Number},
    {"TPOS", L"Disc", Number},
    {"TOPE", L"Original artist(s)/performer(s)", Texts},
    {"TOAL", L"Original album/movie/show title", Texts},
    {"TPE1", L"Artist", Texts},
    {"TPE2", L"Album Artist", Texts},
    {"TPE3", L"Conductor", Texts},
    {"TPE4", L"Interpreted, remixed, or otherwise modified by", Texts},
    {"TCOM", L"Composer", Texts},
    {"TEXT", L"Lyricist/Text writer", Texts},
    {"POPM", L"Rating", Rating},
    // These three frames may occur several times with different descriptions.
    {"COMM", L"Comment", Comment},
    {"TXXX", L"", UserText},
    {"WXXX", L"User defined URL link", UserUrl},
};
// clang-format on

// The values of POPM for the ratings 0 to 10.
inline constexpr uint8_t RatingBytes[] = {0, 0, 1, 32, 64, 96, 128, 160, 196, 228, 255};

const Rule *FindRule(uint32_t id);
// Returns the field of a frame. The options can change that of TPE2 and TIT1.
std::wstring_view FieldOf(const Rule &rule, const ID3FieldOptions &options);

XStr Join(const std::vector<XStr> &values, std::wstring_view separator);
bool IsReplayGain(std::wstring_view field);
// User texts that separate several values with slashes in version 2.3.
bool KeepsSlashes(std::wstring_view field);
// Removes the number that some programs append to names: "name[2]".
XStr WithoutIndex(std::wstring_view name);
bool IsTimestamp(std::wstring_view text);
bool Matches(std::wstring_view text, std::wstring_view pattern);   // "#" matches a digit

}   // namespace id3fields
