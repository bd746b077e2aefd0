#pragma once

#include "tags/id3/fields.h"

// The frame for each field, in the order in which frames are written.
namespace id3fields
{

enum Kind {
    Text,
    Texts,   // several values: separate texts in version 2.4, separated by slashes in older versions
    Number,
    Flag,
    Url,
    Date,
    Year,
    PartOfDate,   // that TYER doesn't hold: day and month, or time
    OriginalYear,
    Genre,
    Rating,
    Lyrics,
    MovementNumber,   // with the count, which is a field of its own
    RecordingId,      // of MusicBrainz; other programs use this frame for their own identifiers
    Podcast,          // a flag
    FeedUrl,          // some players store it like a text
    People,           // see people.h
    Comment,
    UserText,
    UserUrl
};

enum Versions { All, UpTo23, From24 };

struct Rule {
    char Name[5];
    const wchar_t *Field;
    Kind HowStored;
    Versions In = All;

    constexpr uint32_t Id() const { return id3parser::frameId(Name); }
    bool IsFor(int version) const { return In == All || (In == From24) == (version == 4); }
};

// clang-format off
inline constexpr Rule Rules[] = {
    {"TIT1", L"Grouping", Text},
    {"TIT2", L"Title", Text},
    {"TIT3", L"Subtitle", Text},
    {"TSST", L"Set subtitle", Text},
    {"TALB", L"Album", Text},
    {"TSRC", L"ISRC", Text},
    {"TENC", L"Encoded by", Text},
    {"TCOP", L"Copyright", Text},
    {"TPRO", L"Produced notice", Text},
    {"TPUB", L"Label", Texts},
    {"TOWN", L"File owner/licensee", Text},
    {"TRSN", L"Internet radio station name", Text},
    {"TRSO", L"Internet radio station owner", Text},
    {"TSSE", L"Encoder Settings", Text},
    {"TBPM", L"Tempo", Text},
    {"TMED", L"Source", Text},
    {"TKEY", L"Initial key", Text},
    {"TSOT", L"Title Sort", Text},
    {"TSOP", L"Artist Sort", Texts},
    {"TSOA", L"Album Sort", Text},
    {"TSO2", L"Album Artist Sort", Texts},
    {"TSOC", L"ComposerSort", Texts},
    {"GRP1", L"Grouping", Text},
    {"MVNM", L"Movement Name", Text},
    {"MVIN", L"Movement Number", MovementNumber},
    {"TLEN", L"Length", Text},
    {"TLAN", L"Language", Texts},
    {"TMOO", L"Mood", Text},
    {"USLT", L"Lyrics", Lyrics},
    {"TCON", L"Genre", Genre},
    {"WCOM", L"Commercial information", Url},
    {"WCOP", L"License", Url},
    {"WOAF", L"Official audio file webpage", Url},
    {"WOAR", L"Website", Url},
    {"WOAS", L"Official audio source webpage", Url},
    {"WORS", L"Official internet radio station homepage", Url},
    {"WPAY", L"Payment", Url},
    {"WPUB", L"Official publisher webpage", Url},
    {"TCMP", L"Compilation", Flag},
    {"TDRC", L"Year", Date, From24},
    {"TYER", L"Year", Year, UpTo23},
    {"TDAT", L"Year", PartOfDate, UpTo23},
    {"TIME", L"Year", PartOfDate, UpTo23},
    {"TDOR", L"Original Date", Date, From24},
    {"TORY", L"Original Date", OriginalYear, UpTo23},
    {"TIPL", L"", People},
    {"IPLS", L"", People},
    {"TRDA", L"Recording dates", Text, UpTo23},
    {"TMCL", L"", People},
    {"TDRL", L"Release date", Date},
    {"TRCK", L"Track", Number},
    {"TPOS", L"Disc", Number},
    {"TOPE", L"Original Artist", Texts},
    {"TOLY", L"Original Lyricist", Texts},
    {"TOAL", L"Original Album", Text},
    {"TOFN", L"Original Filename", Text},
    {"TPE1", L"Artist", Texts},
    {"TPE2", L"Album Artist", Texts},
    {"TPE3", L"Conductor", Texts},
    {"TPE4", L"Remixer", Texts},
    {"TCOM", L"Composer", Texts},
    {"TEXT", L"Lyricist", Texts},
    {"POPM", L"Rating", Rating},
    {"UFID", L"MusicBrainz Track Id", RecordingId},
    {"TCAT", L"Category", Text},
    {"TKWD", L"Keyword", Text},
    {"TDES", L"Long Description", Text},
    {"TGID", L"Podcast ID", Text},
    {"PCST", L"Podcast", Podcast},
    {"WFED", L"Podcast URL", FeedUrl},
    // These three frames may occur several times with different descriptions.
    {"COMM", L"Comment", Comment},
    {"TXXX", L"", UserText},
    {"WXXX", L"User defined URL link", UserUrl},
};
// clang-format on

// The values of POPM for the ratings 0 to 10.
inline constexpr uint8_t RatingBytes[] = {0, 13, 1, 32, 64, 96, 128, 160, 196, 228, 255};
// What other programs write for some of them.
inline constexpr std::pair<uint8_t, int> OtherRatingBytes[] = {
    {13, 1}, {51, 2}, {54, 3}, {102, 4}, {118, 5}, {153, 6}, {186, 7}, {204, 8}, {242, 9}};

inline constexpr std::wstring_view MovementCount = L"Movement Count";
inline constexpr std::wstring_view UnnamedText = L"User defined text";   // without a description
inline constexpr std::string_view RecordingIdOwner = "http://musicbrainz.org";
// Other identifiers have the name of their owner in that of the field.
inline constexpr std::wstring_view IdentifierPrefix = L"Unique file identifier ";

const Rule *FindRule(uint32_t id);
// Returns the field of a frame. The options can change that of TPE2 and TIT1.
std::wstring_view FieldOf(const Rule &rule, const ID3FieldOptions &options);

// Returns whether the tag has another frame for the grouping: see ID3FieldOptions.
bool HasWorkInTIT1(std::span<const id3parser::frame> frames);

// Returns whether the frame belongs to a year: version 2.3 has none for a month without its day.
bool HoldsMonth(const id3parser::frame &item);

XStr Join(const std::vector<XStr> &values, std::wstring_view separator);
bool IsReplayGain(std::wstring_view field);
// User texts that separate several values with slashes in version 2.3.
bool SeparatesValuesBySlashes(std::wstring_view field);
// Removes the number that some programs append to names: "name[2]".
XStr WithoutIndex(std::wstring_view name);

}   // namespace id3fields
