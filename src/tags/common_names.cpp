/*
 * Translates between the many names that tag formats and programs use for a field and the one name
 * used here, and merges the values that one field has under several names or in several tags.
 * KnownNames is the source for both directions: FindRow looks up equivalent names in an index of
 * it, and FindRelatedRow is the fallback for names that merely come close. When tags are read,
 * UseFieldNames, AddReadValue and AddReadTag bring values together, and KeepFullerValue decides
 * whether two of them mean the same. For writing, CommonNameOfField returns the name for a format,
 * and FindNamesOfField finds the names under which a file already has the field.
 */
#include "tags/common_names.h"

#include "core/text/text_tools.h"
#include "tags/artwork.h"
#include "tags/dates.h"
#include "tags/rating.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <span>
#include <unordered_map>
#include <utility>

namespace
{

// The defaults build on the members above them, so their order matters. A row with nothing but
// Field uses that name in Vorbis comments and APE tags, too, while the row of Tempo sets Comment
// to BPM and thereby also its APE name.
struct CommonName {
    std::wstring_view Field;
    std::wstring_view Comment = Field;   // in Vorbis comments
    std::wstring_view Ape = Comment;
    // Custom fields (see NamesIn) have the name of the field instead of that of the comment.
    bool IsSpelledOut = false;
    std::wstring_view Matroska = L"";   // otherwise the name of the comment in small letters
    // Additional names, separated by "|". FFmpeg gives some fields of MP3 files the names of their frames,
    // and writes these to other formats.
    std::wstring_view Others = L"";
    std::wstring_view Related = L"";   // used if the file has none of these names
};

constexpr std::wstring_view TempoMarking = L"Tempo Marking";

// The order of rows counts if two share a name: TEMPO is the comment of Tempo Marking, but finds
// the row of Tempo, which comes first. Names in the Matroska column are used for writing only, so
// one that should also be recognized when reading must be equivalent to a name in another column.
// Title and similar rows set it just to keep the capital letters.
constexpr CommonName KnownNames[] = {
    {.Field = L"Album", .Others = L"album title"},
    {.Field = L"Album Artist",
     .Comment = L"ALBUMARTIST",
     .Ape = L"Album Artist",
     .IsSpelledOut = true,
     .Matroska = L"album_artist"},
    {.Field = L"Artist", .Related = L"author"},
    {.Field = L"Track",
     .Comment = L"TRACKNUMBER",
     .Ape = L"Track",
     .IsSpelledOut = true,
     .Matroska = L"track"},
    {.Field = L"Disc",
     .Comment = L"DISCNUMBER",
     .Ape = L"Disc",
     .IsSpelledOut = true,
     .Matroska = L"disc",
     .Others = L"part of set"},
    {.Field = L"Year",
     .Comment = L"DATE",
     .Ape = L"Year",
     .IsSpelledOut = true,
     .Matroska = L"date",
     .Others = L"date recorded|recorded date"},
    {.Field = L"Release date",
     .Comment = L"RELEASEDATE",
     .Matroska = L"release date",
     .Others = L"date released"},
    {.Field = L"Original Date",
     .Comment = L"ORIGINALDATE",
     .Others = L"original release year|original release date|original release time|TDOR"},
    {.Field = L"Comment", .Others = L"comments"},
    {.Field = L"Lyrics", .Others = L"unsynced lyrics|unsynchronised lyrics|USLT"},
    {.Field = L"Label", .Matroska = L"publisher", .Related = L"publisher"},
    {.Field = L"Encoded by", .Matroska = L"encoded_by"},
    {.Field = L"Tempo", .Comment = L"BPM", .Others = L"beats per minute|TBPM"},
    {.Field = TempoMarking, .Comment = L"TEMPO", .Matroska = L"tempo_marking"},   // see NameForValue
    {.Field = L"Compilation", .Others = L"is compilation|itunes compilation|TCMP"},
    {.Field = L"Title Sort",
     .Comment = L"TITLESORT",
     .Matroska = L"title-sort",
     .Others = L"title sort order|sort name"},
    {.Field = L"Artist Sort",
     .Comment = L"ARTISTSORT",
     .Matroska = L"artist-sort",
     .Others = L"artist sort order|sort artist"},
    {.Field = L"Album Sort",
     .Comment = L"ALBUMSORT",
     .Matroska = L"album-sort",
     .Others = L"album sort order|sort album"},
    {.Field = L"Album Artist Sort",
     .Comment = L"ALBUMARTISTSORT",
     .Matroska = L"album_artist-sort",
     .Others = L"album artist sort order|sort album artist|TSO2"},
    {.Field = L"ComposerSort",
     .Matroska = L"composer-sort",
     .Others = L"composer sort order|sort composer|TSOC"},
    {.Field = L"Catalog #",
     .Comment = L"CATALOGNUMBER",
     .Ape = L"CatalogNumber",
     .Matroska = L"catalog_number",
     .Others = L"catalog no"},

    {.Field = L"Grouping", .Others = L"content group|content group description|TIT1"},
    {.Field = L"Subtitle", .Others = L"track sub-title|TIT3"},
    {.Field = L"Set subtitle", .Comment = L"DISCSUBTITLE", .Others = L"TSST"},
    {.Field = L"Mood", .Others = L"TMOO"},
    {.Field = L"Initial key", .Comment = L"INITIALKEY", .Matroska = L"initial_key", .Others = L"key|TKEY"},
    {.Field = L"Language", .Others = L"language(s)"},
    {.Field = L"Lyricist", .Others = L"lyricist/text writer|WM/Writer"},
    {.Field = L"Remixer",
     .Ape = L"MixArtist",
     .Matroska = L"remixed_by",
     .Others = L"remixed by|interpreted, remixed, or otherwise modified by|WM/ModifiedBy|TPE4"},
    {.Field = L"Original Artist",
     .Comment = L"ORIGINALARTIST",
     .Ape = L"Original Artist",
     .Others = L"original artist(s)/performer(s)|origartist|TOPE"},
    {.Field = L"Original Album",
     .Comment = L"ORIGINALALBUM",
     .Others = L"original album/movie/show title|original album title|origalbum|TOAL"},
    {.Field = L"Original Filename", .Comment = L"ORIGINALFILENAME"},
    {.Field = L"Website", .Ape = L"Weblink", .Others = L"official artist/performer webpage|author url"},
    {.Field = L"License", .Others = L"copyright/legal infromation|copyright/legal information"},

    {.Field = L"Work"},
    {.Field = L"Movement Name", .Comment = L"MOVEMENTNAME"},
    {.Field = L"Movement Number", .Comment = L"MOVEMENT"},
    {.Field = L"Movement Count", .Comment = L"MOVEMENTTOTAL"},
    {.Field = L"Show Work Movement", .Comment = L"SHOWMOVEMENT"},
    {.Field = L"Arranger"},
    {.Field = L"Engineer"},
    {.Field = L"Mixer"},
    {.Field = L"DJMixer"},
    {.Field = L"Performer"},
    {.Field = L"Producer"},

    {.Field = L"MusicBrainz Album Artist Id", .Comment = L"MUSICBRAINZ_ALBUMARTISTID", .IsSpelledOut = true},
    {.Field = L"MusicBrainz Album Id", .Comment = L"MUSICBRAINZ_ALBUMID", .IsSpelledOut = true},
    {.Field = L"MusicBrainz Album Release Country", .Comment = L"RELEASECOUNTRY", .IsSpelledOut = true},
    {.Field = L"MusicBrainz Album Status",
     .Comment = L"RELEASESTATUS",
     .Ape = L"MUSICBRAINZ_ALBUMSTATUS",
     .IsSpelledOut = true},
    {.Field = L"MusicBrainz Album Type",
     .Comment = L"RELEASETYPE",
     .Ape = L"MUSICBRAINZ_ALBUMTYPE",
     .IsSpelledOut = true},
    {.Field = L"MusicBrainz Artist Id", .Comment = L"MUSICBRAINZ_ARTISTID", .IsSpelledOut = true},
    {.Field = L"MusicBrainz Disc Id", .Comment = L"MUSICBRAINZ_DISCID", .IsSpelledOut = true},
    {.Field = L"MusicBrainz Original Album Id",
     .Comment = L"MUSICBRAINZ_ORIGINALALBUMID",
     .IsSpelledOut = true},
    {.Field = L"MusicBrainz Original Artist Id",
     .Comment = L"MUSICBRAINZ_ORIGINALARTISTID",
     .IsSpelledOut = true},
    {.Field = L"MusicBrainz Release Group Id",
     .Comment = L"MUSICBRAINZ_RELEASEGROUPID",
     .IsSpelledOut = true},
    {.Field = L"MusicBrainz Release Track Id",
     .Comment = L"MUSICBRAINZ_RELEASETRACKID",
     .IsSpelledOut = true},
    {.Field = L"MusicBrainz Track Id", .Comment = L"MUSICBRAINZ_TRACKID", .IsSpelledOut = true},
    {.Field = L"MusicBrainz Work Id", .Comment = L"MUSICBRAINZ_WORKID", .IsSpelledOut = true},
    {.Field = L"Acoustid Fingerprint", .Comment = L"ACOUSTID_FINGERPRINT", .IsSpelledOut = true},
    {.Field = L"Acoustid Id", .Comment = L"ACOUSTID_ID", .IsSpelledOut = true},

    {.Field = L"Title", .Matroska = L"Title"},
    {.Field = L"Genre", .Matroska = L"Genre"},
    {.Field = L"Composer", .Matroska = L"Composer"},
    {.Field = L"Conductor", .Matroska = L"Conductor"},
    {.Field = L"Copyright", .Matroska = L"Copyright"},
    {.Field = L"ISRC", .Matroska = L"ISRC", .Others = L"TSRC"},

    {.Field = L"Podcast URL", .Comment = L"PODCASTURL"},
    {.Field = L"Podcast ID", .Comment = L"PODCASTID"},
    {.Field = L"Long Description", .Comment = L"PODCASTDESC"},
    {.Field = L"TV Show Name", .Comment = L"TVSHOW"},

};

constexpr std::wstring_view WindowsMedia = L"WM/";
constexpr std::wstring_view ForeignPrefix = L"＿";

// Names ignore case and the separators between words.
std::wstring ToKey(std::wstring_view name)
{
    // Album Artist, ALBUMARTIST and album_artist all become albumartist. Only the letters A to Z
    // change their case.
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
            for (const std::wstring_view name : {row.Field, row.Comment, row.Ape})
                Add(name, row);
            for (const XStr &name : XStrList(row.Others, L"|"))
                Add(name, row);
        }
    }
    const CommonName *Find(std::wstring_view name) const
    {
        constexpr std::wstring_view lyrics = L"lyrics-";   // with their language, as "lyrics-eng"
        if (name.starts_with(lyrics) && name.size() == lyrics.size() + 3)
            name = L"Lyrics";
        const auto row = rows_.find(ToKey(name));
        if (row != rows_.end())
            return row->second;
        // The full name is tried first, since some rows list names with the prefix, such as
        // WM/Writer. Otherwise WM/Mood is looked up again as Mood.
        return name.starts_with(WindowsMedia) ? Find(name.substr(WindowsMedia.size())) : nullptr;
    }

private:
    void Add(std::wstring_view name, const CommonName &row)
    {
        // An existing key is not replaced by emplace, so the first row with a name keeps it.
        if (!name.empty())
            rows_.emplace(ToKey(name), &row);
    }

    std::unordered_map<std::wstring, const CommonName *> rows_;
};

// The index is built at the first call. The result points into KnownNames, so it stays valid, and
// two names belong to the same field exactly if their pointers are equal.
const CommonName *FindRow(const XStr &name)
{
    static const RowsByName rows;
    return rows.Find(name);
}

// Related is compared as it stands, so it has to be written like a key, in small letters without
// separators. Without the check for an empty key, a name such as "-" would match the first row
// that has no related name.
const CommonName *FindRelatedRow(const XStr &name)
{
    const std::wstring key = ToKey(name.StartsWith(WindowsMedia) ? name.Mid(4) : name);
    const auto *const row = std::ranges::find_if(
        KnownNames, [&key](const CommonName &row) { return !key.empty() && key == row.Related; });
    return row == std::end(KnownNames) ? nullptr : row;
}

}   // namespace

// A name that differs from that of the field only in case keeps its spelling. With
// CommonNames::All, related names are translated, too, and an unknown name loses the prefix of
// Windows Media, so WM/Foo becomes Foo.
XStr FieldOfCommonName(const XStr &name, CommonNames known)
{
    const CommonName *row = FindRow(name);
    if (!row && known == CommonNames::All)
        row = FindRelatedRow(name);
    if (row)
        return name.Equals(row->Field, true) ? name : XStr(row->Field);
    return known == CommonNames::All && name.StartsWith(WindowsMedia) ? name.Mid(4) : name;
}

// Programs use TEMPO for beats per minute as well as for words. With the value "Allegro" it
// becomes Tempo Marking, while 120 or an empty value leaves the name as it is.
XStr NameForValue(const XStr &name, const XStr &value)
{
    const bool isNumber = value.ToInt64() != 0 || MatchesPattern(value.Left(1), L"#");
    return name.Equals(L"TEMPO", true) && !value.IsEmpty() && !isNumber ? XStr(TempoMarking) : name;
}

// Elements of the engine itself start with an underscore. A field from a file that does so, too,
// gets a wide underscore instead, so that it can't be mistaken for one of them. ForeignNameOfField
// reverses this for writing.
XStr FieldOfForeignName(const XStr &name)
{
    const bool isStoredByEngine = IsAlbumArtName(name) || IsOneOfNoCase(name, {L"_crc", L"_cdtoc"});
    return name.StartsWith(L"_") && !isStoredByEngine ? ForeignPrefix + name.Mid(2) : name;
}

static XStr ForeignNameOfField(XStr field)
{
    field.ReplacePrefix(ForeignPrefix, L"_");
    return field;
}

// Accepts equivalent names as well, since it starts from the row. Album Artist becomes
// album_artist in Matroska, ALBUMARTIST in Vorbis comments and Album Artist in APE tags and custom
// fields. Label becomes LABEL in custom fields, as its row isn't spelled out. Unknown fields keep
// their name, except for the wide underscore.
XStr CommonNameOfField(const XStr &field, NamesIn kind)
{
    const CommonName *const row = FindRow(field);
    if (!row)
        return ForeignNameOfField(field);
    switch (kind) {
    case NamesIn::Matroska:
        return row->Matroska.empty() ? XStr(row->Comment).Lower() : XStr(row->Matroska);
    case NamesIn::VorbisComments:
        return field.Equals(row->Comment, true) ? field : XStr(row->Comment);
    case NamesIn::APE:
        return field.Equals(row->Ape, true) ? field : XStr(row->Ape);
    case NamesIn::CustomFields:
        return row->IsSpelledOut ? XStr(row->Field) : XStr(row->Comment).Upper();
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

bool IsYes(const XStr &flag)
{
    return IsOneOfNoCase(flag, {L"1", L"yes", L"true"});
}

// Numbers other than 1 count as set here, unlike in IsYes.
bool IsFlagSet(const XStr &flag)
{
    return flag.ToInt64() != 0 || IsYes(flag);
}

XStr FindAlbumArtist(const NTag &tags)
{
    const XStr artist = tags.GetValue(L"Album Artist");
    if (!artist.IsEmpty())
        return artist;
    return tags.IsCompilation() ? XStr(L"Various Artists") : tags.GetValue(L"Artist");
}

static bool IsDateField(const XStr &field)
{
    return IsOneOfNoCase(field, {L"Year", L"Original Date", L"Release date"});
}

bool HasOneValue(const XStr &field)
{
    return IsDateField(field) || IsTempoField(field) ||
           IsOneOfNoCase(field, {L"Track", L"Disc", L"Compilation"});
}

// Many programs write 0 for a date or number that is unknown.
static bool IsUnknown(const XStr &value)
{
    // True for values made of nothing but zeros and separators, such as 0/0, and for empty ones.
    return TempoWithoutUnit(value).Text().find_first_not_of(L"0.-/ ") == std::wstring::npos;
}

// Returns true if both values mean the same, and then value holds the fuller one. If it returns
// false, value is unchanged and the caller has to decide about the other. Fields that may have
// several values match only if the texts are equal except for case.
bool KeepFullerValue(const XStr &field, XStr &value, const XStr &other)
{
    if (value.Equals(other, true))
        return true;
    // Two set flags match however they are written, so 1 and yes are one value. A set and an unset
    // one differ.
    if (field.Equals(L"Compilation", true))
        return IsFlagSet(value) && IsFlagSet(other);
    if (!HasOneValue(field))
        return false;
    if (IsUnknown(other))
        return true;
    if (IsUnknown(value)) {
        value = other;
        return true;
    }
    if (IsDateField(field)) {
        const XStr date = ToTimestamp(value), otherDate = ToTimestamp(other);
        // 2004 and 2004-05-17 are one date, and the longer one is kept. If both timestamps are
        // equal, the spelling of the other value is taken.
        const bool isFuller = otherDate.StartsWith(date) || YearWithoutDate(otherDate) == date;
        if (isFuller)
            value = other;
        return isFuller || date.StartsWith(otherDate) || YearWithoutDate(date) == otherDate;
    }
    if (IsTempoField(field)) {
        const double tempo = ParseDouble(value), otherTempo = ParseDouble(other);
        const bool isWhole = tempo == std::floor(tempo), isOtherWhole = otherTempo == std::floor(otherTempo);
        const double whole = isWhole ? tempo : otherTempo, exact = isWhole ? otherTempo : tempo;
        // Some programs store only whole numbers, either cut off or rounded. So 127 and 128 both
        // match 127.98, which replaces them, but 128 and 129 are different tempos. A tempo of 0
        // matches nothing here.
        const bool isRounded = tempo != 0 && isWhole != isOtherWhole &&
                               (whole == std::floor(exact) || whole == std::round(exact));
        if (isRounded && isWhole)
            value = other;
        return isRounded || (tempo != 0 && tempo == otherTempo);
    }
    int64_t number, total, otherNumber, otherTotal;
    ParseNumberAndTotal(value, number, total);
    ParseNumberAndTotal(other, otherNumber, otherTotal);
    XStr side, otherSide, totalText, otherTotalText;
    SplitNumberAndTotal(value, side, totalText);
    SplitNumberAndTotal(other, otherSide, otherTotalText);
    const bool hasOtherText = HasMoreThanNumber(otherSide);
    // Equal numbers are not enough if both sides contain further text. Then the texts themselves
    // have to match.
    const bool isOneNumber =
        number != 0 && number == otherNumber && !(HasMoreThanNumber(side) && hasOtherText);
    // A missing total fits every other one, but 3/10 and 3/12 are different. If one of the numbers
    // is unknown, the totals are not compared.
    const bool isSame = IsUnknown(side) || IsUnknown(otherSide) ||
                        ((isOneNumber || side.Equals(otherSide, true)) &&
                         (total == 0 || otherTotal == 0 || total == otherTotal));
    if (!isSame)
        return false;
    // The swap makes the former value the other one, so that its total can still be added below.
    // With 0/12 and 3, value becomes 3, and then 3/12.
    if (IsUnknown(side) || hasOtherText) {
        value = other;
        std::swap(side, otherSide);
        std::swap(total, otherTotal);
        std::swap(totalText, otherTotalText);
    }
    if (total == 0 && otherTotal != 0)
        value = side + L"/" + otherTotalText;
    return true;
}

// Compares the new value with each one that the field already has. KeepFullerValue changes the
// matching entry of the list in place, so joining the list again stores the fuller value. Unknown
// fields are added without a comparison, and so are those whose text has become too long, since
// comparing thousands of values with each other would take very long.
void AddReadValue(NTag &tags, const XStr &field, XStr value, bool first)
{
    constexpr int64_t maxCompared = 10'000;   // a damaged file may contain thousands of values
    STInternalTag *present = IsCommonField(field) ? tags.Find(field) : nullptr;
    if (present && present->Value.Length() > maxCompared)
        present = nullptr;
    XStrList values = present ? ValuesOf(*present) : XStrList();
    if (std::ranges::any_of(values, [&](XStr &known) { return KeepFullerValue(field, known, value); }))
        present->Value = values.Join(L"\r");
    else
        tags.AddValue(field, std::move(value), first);
}

// Each tag numbers its own pictures, and APE tags have no descriptions. So the second back cover of one tag
// is that of the other.
static void AddReadPictures(NTag &tags, NTag &further)
{
    int count = 0;
    const size_t ownFields = tags.Tags.size();   // one tag may have the same picture under two types
    std::map<int, int> known, read;              // the number of pictures of each type
    XStr type, description;
    const auto typeOf = [&](const STInternalTag &picture) {
        SplitAlbumArtName(picture.Name, type, description);
        return PictureTypeNumber(type);
    };
    for (const STInternalTag &element : tags.Tags)
        if (IsAlbumArtName(element.Name)) {
            ++known[typeOf(element)];
            ++count;
        }
    for (STInternalTag &element : further.Tags) {
        const auto isSame = [&](const STInternalTag &other) { return other.Data == element.Data; };
        if (!IsAlbumArtName(element.Name))
            continue;
        // With one front cover in tags and two in further, the first of these counts as known and
        // only the second is a candidate. It is added unless tags had the same bytes from the
        // start. The call of typeOf also sets type and description for the new name.
        if (const int number = typeOf(element);
            ++read[number] > known[number] &&
            std::ranges::none_of(std::span(tags.Tags).first(ownFields), isSame))
            tags.AddData(MakeAlbumArtName(++count, type, description), std::move(element.Data));
    }
    // Whatever is left was recognized as known, so merging the rest of the tag must not bring it
    // back.
    std::erase_if(further.Tags, [](const STInternalTag &element) { return IsAlbumArtName(element.Name); });
}

// Tags that are read first take precedence. For dates and numbers, a fuller value from the further
// tag still replaces the known one if both mean the same; otherwise the known one stays, so the
// result isn't needed. The further tag is used up by this.
void AddReadTag(NTag &tags, NTag &further)
{
    for (const wchar_t *field : {L"Year", L"Original Date", L"Release date", L"Track", L"Disc", L"Tempo"}) {
        STInternalTag *const known = tags.Find(field);
        const STInternalTag *const other = further.Find(field);
        if (known && other && !known->HasSeveralValues)
            (void)KeepFullerValue(field, known->Value, other->Value);
    }
    AddReadPictures(tags, further);
    tags.MergeMoveFrom(further, false);
}

// Track 3 with a TRACKTOTAL of 12 becomes 3/12. The first total that isn't empty counts, and a
// number that already contains a slash keeps its own. The separate fields are removed in either
// case.
void JoinTotals(NTag &tags)
{
    NTag totals;
    std::erase_if(tags.Tags, [&totals](const STInternalTag &element) {
        const XStr field = FieldWithTotal(element.Name);
        if (!field.IsEmpty() && !element.Value.IsEmpty() && !totals.Contains(field))
            totals.Add(field, element.Value);
        return !field.IsEmpty();
    });
    for (const auto &[field, total, data, hasSeveralValues] : totals.Tags)
        if (const XStr number = tags.GetValue(field); !number.Contains(L"/"))
            tags.SetValue(field, number + L"/" + total);
}

// Equivalent names are handled before related ones, so that "author" becomes Artist only if no
// better name has supplied an artist. If both exist with different values, "author" stays as a
// field of its own.
void UseFieldNames(NTag &tags, CommonNames names)
{
    NTag furtherValues;
    const auto rename = [&](const CommonName *(*find)(const XStr &)) {
        for (STInternalTag &element : tags.Tags) {
            const CommonName *const row = find(element.Name);
            STInternalTag *const present = row ? tags.Find(row->Field) : nullptr;
            if (!row || present == &element)
                continue;
            // The first element with an equivalent name takes the name of the field. Later ones
            // find it as present and are compared with it. Emptied elements are erased only after
            // the loop, which must not lose its place.
            if (!present)
                element.Name = row->Field;
            else if (KeepFullerValue(row->Field, present->Value, element.Value))
                element = {};
            else if (find == FindRow && element.Data.empty() && present->Data.empty()) {
                // A different value under an equivalent name is a further value of the field. It
                // is set aside until the loop is done, and then AddReadValue adds its parts
                // without repeating known ones.
                element.Name = row->Field;
                furtherValues.Tags.push_back(std::exchange(element, {}));
            }
        }
        std::erase_if(tags.Tags, [](const STInternalTag &element) { return element.Name.IsEmpty(); });
    };
    rename(FindRow);
    for (const STInternalTag &element : furtherValues.Tags)
        for (const XStr &value : ValuesOf(element))
            AddReadValue(tags, element.Name, value);
    if (names == CommonNames::All)
        rename(FindRelatedRow);
    // Needs the names from above: a number stored as TRACKNUMBER is found as Track only after the
    // renaming.
    JoinTotals(tags);
    if (STInternalTag *const rating = tags.Find(L"Rating"))
        rating->Value = ReadPlainRating(rating->Value);
}

// The name of a known field selects every equivalent name, so Remixer finds TPE4 and MixArtist. An
// equivalent name given as the field selects just itself: TPE4 finds only TPE4. This way, a single
// one of several names can be addressed.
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
        return select([&field, foreign = ForeignNameOfField(field)](const XStr &name) {
            return name.Equals(field, true) || name.Equals(foreign, true);
        });
    const XStrList all = select([row](const XStr &name) { return FindRow(name) == row; });
    // For Label, "publisher" is selected only if the file has no equivalent name such as LABEL, as
    // in UseFieldNames.
    return all.IsEmpty() && known == CommonNames::All
               ? select([row](const XStr &name) { return FindRelatedRow(name) == row; })
               : all;
}
