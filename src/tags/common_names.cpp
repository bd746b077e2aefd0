#include "tags/common_names.h"

#include "core/text/text_tools.h"
#include "tags/rating.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <unordered_map>

namespace
{

// An empty name is that of the column before it, and finally that of the field.
struct CommonName {
    std::wstring_view Field;
    std::wstring_view Comment;   // in Vorbis comments
    std::wstring_view Ape;
    std::wstring_view Custom;          // see NamesIn::CustomFields
    std::wstring_view Matroska;        // independent of the other columns
    std::wstring_view Others;          // additional names, separated by "|"
    std::wstring_view Related = L"";   // used if the file has none of these names
};

// clang-format off
constexpr CommonName KnownNames[] = {
    {L"Album", L"", L"", L"", L"", L"album title"},
    {L"Album Artist", L"ALBUMARTIST", L"Album Artist", L"Album Artist", L"album_artist", L""},
    {L"Artist", L"", L"", L"", L"", L"", L"author"},
    {L"Track", L"TRACKNUMBER", L"Track", L"Track", L"track", L""},
    {L"Disc", L"DISCNUMBER", L"Disc", L"Disc", L"disc", L"part of set"},
    {L"Year", L"DATE", L"Year", L"Year", L"date", L"date recorded|recorded date"},
    {L"Release date", L"RELEASEDATE", L"", L"", L"release date", L"date released"},
    {L"Original Date", L"ORIGINALDATE", L"", L"", L"", L"original release year|original release date|original release time"},
    {L"Comment", L"", L"", L"", L"", L"comments"},
    {L"Lyrics", L"", L"", L"", L"", L"unsynced lyrics|unsynchronised lyrics"},
    {L"Label", L"", L"", L"", L"publisher", L"", L"publisher"},
    {L"Encoded by", L"", L"", L"", L"encoded_by", L""},
    {L"Tempo", L"BPM", L"", L"", L"", L"beats per minute"},
    {L"Compilation", L"", L"", L"", L"", L"is compilation|itunes compilation"},
    {L"Title Sort", L"TITLESORT", L"", L"", L"title-sort", L"title sort order|sort name"},
    {L"Artist Sort", L"ARTISTSORT", L"", L"", L"artist-sort", L"artist sort order|sort artist"},
    {L"Album Sort", L"ALBUMSORT", L"", L"", L"album-sort", L"album sort order|sort album"},
    {L"Album Artist Sort", L"ALBUMARTISTSORT", L"", L"", L"album_artist-sort", L"album artist sort order|sort album artist"},
    {L"ComposerSort", L"", L"", L"", L"composer-sort", L"composer sort order|sort composer"},
    {L"Catalog #", L"CATALOGNUMBER", L"", L"", L"catalog_number", L"catalog no"},

    {L"Grouping", L"", L"", L"", L"", L"content group|content group description"},
    {L"Subtitle", L"", L"", L"", L"", L"track sub-title"},
    {L"Set subtitle", L"DISCSUBTITLE", L"", L"", L"", L""},
    {L"Mood", L"", L"", L"", L"", L""},
    {L"Initial key", L"INITIALKEY", L"", L"", L"initial_key", L"key"},
    {L"Language", L"", L"", L"", L"", L"language(s)"},
    {L"Lyricist", L"", L"", L"", L"", L"lyricist/text writer|WM/Writer"},
    {L"Remixer", L"", L"MixArtist", L"REMIXER", L"remixed_by", L"remixed by|interpreted, remixed, or otherwise modified by|WM/ModifiedBy"},
    {L"Original Artist", L"ORIGINALARTIST", L"Original Artist", L"ORIGINALARTIST", L"", L"original artist(s)/performer(s)|origartist"},
    {L"Original Album", L"ORIGINALALBUM", L"", L"", L"", L"original album/movie/show title|original album title|origalbum"},
    {L"Original Filename", L"ORIGINALFILENAME", L"", L"", L"", L""},
    {L"Website", L"", L"Weblink", L"WEBSITE", L"", L"official artist/performer webpage|author url"},
    {L"License", L"", L"", L"", L"", L"copyright/legal infromation|copyright/legal information"},

    {L"Work", L"", L"", L"", L"", L""},
    {L"Movement Name", L"MOVEMENTNAME", L"", L"", L"", L""},
    {L"Movement Number", L"MOVEMENT", L"", L"", L"", L""},
    {L"Movement Count", L"MOVEMENTTOTAL", L"", L"", L"", L""},
    {L"Show Work Movement", L"SHOWMOVEMENT", L"", L"", L"", L""},
    {L"Arranger", L"", L"", L"", L"", L""},
    {L"Engineer", L"", L"", L"", L"", L""},
    {L"Mixer", L"", L"", L"", L"", L""},
    {L"DJMixer", L"", L"", L"", L"", L""},
    {L"Performer", L"", L"", L"", L"", L""},
    {L"Producer", L"", L"", L"", L"", L""},

    {L"MusicBrainz Album Artist Id", L"MUSICBRAINZ_ALBUMARTISTID", L"", L"MusicBrainz Album Artist Id", L"", L""},
    {L"MusicBrainz Album Id", L"MUSICBRAINZ_ALBUMID", L"", L"MusicBrainz Album Id", L"", L""},
    {L"MusicBrainz Album Release Country", L"RELEASECOUNTRY", L"", L"MusicBrainz Album Release Country", L"", L""},
    {L"MusicBrainz Album Status", L"RELEASESTATUS", L"MUSICBRAINZ_ALBUMSTATUS", L"MusicBrainz Album Status", L"", L""},
    {L"MusicBrainz Album Type", L"RELEASETYPE", L"MUSICBRAINZ_ALBUMTYPE", L"MusicBrainz Album Type", L"", L""},
    {L"MusicBrainz Artist Id", L"MUSICBRAINZ_ARTISTID", L"", L"MusicBrainz Artist Id", L"", L""},
    {L"MusicBrainz Disc Id", L"MUSICBRAINZ_DISCID", L"", L"MusicBrainz Disc Id", L"", L""},
    {L"MusicBrainz Original Album Id", L"MUSICBRAINZ_ORIGINALALBUMID", L"", L"MusicBrainz Original Album Id", L"", L""},
    {L"MusicBrainz Original Artist Id", L"MUSICBRAINZ_ORIGINALARTISTID", L"", L"MusicBrainz Original Artist Id", L"", L""},
    {L"MusicBrainz Release Group Id", L"MUSICBRAINZ_RELEASEGROUPID", L"", L"MusicBrainz Release Group Id", L"", L""},
    {L"MusicBrainz Release Track Id", L"MUSICBRAINZ_RELEASETRACKID", L"", L"MusicBrainz Release Track Id", L"", L""},
    {L"MusicBrainz Track Id", L"MUSICBRAINZ_TRACKID", L"", L"MusicBrainz Track Id", L"", L""},
    {L"MusicBrainz Work Id", L"MUSICBRAINZ_WORKID", L"", L"MusicBrainz Work Id", L"", L""},
    {L"Acoustid Fingerprint", L"ACOUSTID_FINGERPRINT", L"", L"Acoustid Fingerprint", L"", L""},
    {L"Acoustid Id", L"ACOUSTID_ID", L"", L"Acoustid Id", L"", L""},

    {L"Podcast URL", L"PODCASTURL", L"", L"", L"", L""},
    {L"Podcast ID", L"PODCASTID", L"", L"", L"", L""},
    {L"Long Description", L"PODCASTDESC", L"", L"", L"", L""},
    {L"TV Show Name", L"TVSHOW", L"", L"", L"", L""},
};
// clang-format on

constexpr std::wstring_view WindowsMedia = L"WM/";

// Names ignore case and the separators between words.
std::wstring ToKey(std::wstring_view name)
{
    std::wstring key;
    for (const wchar_t c : name)
        if (c != L' ' && c != L'_' && c != L'-' && c != L'/')
            key += c >= L'A' && c <= L'Z' ? static_cast<wchar_t>(c + (L'a' - L'A')) : c;
    return key;
}

class RowsByName
{
public:
    RowsByName()
    {
        for (const CommonName &row : KnownNames) {
            for (const std::wstring_view name : {row.Field, row.Comment, row.Ape, row.Custom})
                Add(name, row);
            for (const XStr &name : XStrList(row.Others, L"|"))
                Add(name, row);
        }
    }
    const CommonName *Find(std::wstring_view name) const
    {
        const auto row = rows_.find(ToKey(name));
        if (row != rows_.end())
            return row->second;
        return name.starts_with(WindowsMedia) ? Find(name.substr(WindowsMedia.size())) : nullptr;
    }

private:
    void Add(std::wstring_view name, const CommonName &row)
    {
        if (!name.empty())
            rows_.emplace(ToKey(name), &row);
    }

    std::unordered_map<std::wstring, const CommonName *> rows_;
};

const CommonName *FindRow(const XStr &name)
{
    static const RowsByName rows;
    return rows.Find(name);
}

const CommonName *FindRelatedRow(const XStr &name)
{
    const std::wstring key = ToKey(name.StartsWith(WindowsMedia) ? name.Mid(4) : name);
    const auto *const row = std::ranges::find_if(
        KnownNames, [&key](const CommonName &row) { return !key.empty() && key == row.Related; });
    return row == std::end(KnownNames) ? nullptr : row;
}

std::wstring_view FirstOf(std::initializer_list<std::wstring_view> names)
{
    return *std::ranges::find_if(names, [](std::wstring_view name) { return !name.empty(); });
}

}   // namespace

XStr FieldOfCommonName(const XStr &name, CommonNames known)
{
    const CommonName *row = FindRow(name);
    if (!row && known == CommonNames::All)
        row = FindRelatedRow(name);
    if (row)
        return name.Equals(row->Field, true) ? name : XStr(row->Field);
    return known == CommonNames::All && name.StartsWith(WindowsMedia) ? name.Mid(4) : name;
}

XStr CommonNameOfField(const XStr &field, NamesIn kind)
{
    const CommonName *const row = FindRow(field);
    if (!row)
        return field;
    const XStr own = field.Equals(row->Field, true) ? field : XStr(row->Field);
    const XStr comment = FirstOf({row->Comment, own});
    switch (kind) {
    case NamesIn::Matroska:
        return row->Matroska.empty() ? comment.Lower() : XStr(row->Matroska);
    case NamesIn::VorbisComments:
        return comment;
    case NamesIn::APE:
        return FirstOf({row->Ape, comment});
    case NamesIn::CustomFields:
        return row->Custom.empty() ? comment.Upper() : XStr(row->Custom);
    }
    return field;
}

XStr FieldWithTotal(const XStr &name)
{
    const auto is = [&name](const wchar_t *total) { return name.Equals(total, true); };
    return is(L"TRACKTOTAL") || is(L"TOTALTRACKS") ? L"Track"
           : is(L"DISCTOTAL") || is(L"TOTALDISCS") ? L"Disc"
                                                   : L"";
}

bool IsCommonField(const XStr &name)
{
    return FindRow(name) != nullptr;
}

bool KeepFullerValue(const XStr &field, XStr &value, const XStr &other)
{
    if (value.Equals(other, true))
        return true;
    if (IsOneOfNoCase(field, {L"Year", L"Original Date", L"Release date"})) {
        const bool isFuller = other.StartsWith(value);
        if (isFuller)
            value = other;
        return isFuller || value.StartsWith(other);
    }
    if (IsTempoField(field))
        return TempoWithoutUnit(value) == TempoWithoutUnit(other);
    if (!IsOneOfNoCase(field, {L"Track", L"Disc"}))
        return false;
    int64_t number, total, otherNumber, otherTotal;
    ParseNumberAndTotal(value, number, total);
    ParseNumberAndTotal(other, otherNumber, otherTotal);
    const bool isSame = number == otherNumber && (total == 0 || otherTotal == 0 || total == otherTotal);
    if (isSame && total == 0)
        value = other;
    return isSame;
}

void AddReadValue(NTag &tags, const XStr &field, XStr value, bool first)
{
    STInternalTag *const present = IsCommonField(field) ? tags.Find(field) : nullptr;
    XStrList values = present ? ValuesOf(*present) : XStrList();
    if (std::ranges::any_of(values, [&](XStr &known) { return KeepFullerValue(field, known, value); }))
        present->Value = values.Join(L"\r");
    else
        tags.AddValue(field, std::move(value), first);
}

void JoinTotals(NTag &tags)
{
    NTag totals;
    std::erase_if(tags.Tags, [&totals](STInternalTag &element) {
        const XStr field = FieldWithTotal(element.Name);
        if (!field.IsEmpty() && !element.Value.IsEmpty() && !totals.Contains(field))
            totals.Add(field, element.Value);
        return !field.IsEmpty();
    });
    for (const auto &[field, total, data, hasSeveralValues] : totals.Tags)
        if (const XStr number = tags.GetValue(field); !number.Contains(L"/"))
            tags.SetValue(field, number + L"/" + total);
}

void UseFieldNames(NTag &tags, CommonNames names)
{
    const auto rename = [&tags](const CommonName *(*find)(const XStr &)) {
        for (STInternalTag &element : tags.Tags) {
            const CommonName *const row = find(element.Name);
            STInternalTag *const present = row ? tags.Find(row->Field) : nullptr;
            if (!row || present == &element)
                continue;
            if (!present) {
                element.Name = row->Field;
            } else if (KeepFullerValue(row->Field, present->Value, element.Value)) {
                element = {};
            }
        }
        std::erase_if(tags.Tags, [](const STInternalTag &element) { return element.Name.IsEmpty(); });
    };
    rename(FindRow);
    if (names == CommonNames::All)
        rename(FindRelatedRow);
    JoinTotals(tags);
    if (STInternalTag *const rating = tags.Find(L"Rating"))
        rating->Value = ReadPlainRating(rating->Value);
}

XStrList FindNamesOfField(const XStrList &names, const XStr &field, CommonNames known)
{
    const auto select = [&names](const auto &isWanted) {
        XStrList selected;
        for (const XStr &name : names)
            if (isWanted(name))
                selected.Add(name);
        return selected;
    };
    const CommonName *const row = FindRow(field);
    if (!row || !field.Equals(row->Field, true))
        return select([&field](const XStr &name) { return name.Equals(field, true); });
    const XStrList all = select([row](const XStr &name) { return FindRow(name) == row; });
    return all.IsEmpty() && known == CommonNames::All
               ? select([row](const XStr &name) { return FindRelatedRow(name) == row; })
               : all;
}
