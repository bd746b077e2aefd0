#include "apps/ripper/state/metadata/clipboard_text.h"

#include "apps/ripper/state/metadata/artists.h"
#include "apps/ripper/state/metadata/editing_form.h"
#include "apps/ripper/state/metadata/pasted_titles.h"
#include "apps/ripper/state/metadata/tag_changes.h"
#include "metadata/disc_metadata.h"
#include "metadata/merge.h"
#include "ui/models/text.h"

#include <algorithm>
#include <map>
#include <optional>

namespace
{

// If a text starts with the fields of the album, those of them that it lacks are empty.
const XStrList AlbumFields = {L"Album Artist", L"Album", L"Disc",        L"Year",   L"Genre",
                              L"Composer",     L"Style", L"Compilation", L"Comment"};
constexpr std::wstring_view TrackFields[] = {L"Title", L"Artist", L"Rating"};

// The text that was copied last, and the offset of its track numbers, which the text doesn't tell.
struct CopiedText {
    XStr text;
    int numberOffset = 0;
};

CopiedText &lastCopied()
{
    static CopiedText copied;
    return copied;
}

// Adds a field such as "Work" or "Conductor", which only some discs have. What was read from the disc is not
// for another one, and labels such as "Length" belong to columns that show no field.
void addFurtherField(XStrList &fields, const XStr &name)
{
    const auto isName = [&](std::wstring_view other) { return name.Equals(other, true); };
    const auto isOtherColumn = [&](const CDRipperColumn &column) {
        return isName(column.title) && (!column.tag || !isName(column.tag));
    };
    if (!name.IsEmpty() && !name.StartsWith(L"_") && !IsKeptByLookups(name) && !fields.Find(name, true) &&
        std::ranges::none_of(TrackFields, isName) &&
        std::ranges::none_of(CDRipperColumns::all(), isOtherColumn))
        fields.Add(name);
}

// Line breaks are replaced: an empty line would end the paragraph, and a second line would be read as another
// field.
XStr labelledLine(std::wstring_view label, const XStr &value, bool evenIfEmpty = false)
{
    XStr line = XStr(label) + L" : " + value;
    line.Replace(L"\n", L"{LF}");
    return value.IsEmpty() && !evenIfEmpty ? XStr() : L"\n" + line;
}

XStr copiedValue(const TrackInfo &track, TrackColumn column, int numberOffset)
{
    switch (column) {
    case TrackColumn::Check:
        return XStr::FromInt64(track.number + numberOffset);
    case TrackColumn::Rating:
        return track.rating() > 0 ? XStr::FromDouble(track.rating() / 2.0, 1) : XStr();
    case TrackColumn::FileName:
        return track.fileName.Contains(L".ignore", true) ? XStr() : track.fileName;
    case TrackColumn::EstimatedSize:
    case TrackColumn::TrackTechnical:
    case TrackColumn::Gap:
    case TrackColumn::Indexes:
        return {};
    default:
        return track.text(column);
    }
}

// One or two empty lines separate paragraphs. A third empty line ends the text.
std::vector<XStrList> splitParagraphs(const XStr &text)
{
    XStrList lines;
    SplitTextLines(text, lines);
    std::vector<XStrList> paragraphs;
    int emptyLines = 1;
    for (const XStr &line : lines) {
        if (line.IsEmpty() && ++emptyLines > 2 && !paragraphs.empty())
            break;
        if (line.IsEmpty())
            continue;
        if (std::exchange(emptyLines, 0) > 0)
            paragraphs.emplace_back();
        paragraphs.back().Add(line);
    }
    return paragraphs;
}

// Returns the value if the line has this label. Users who write such a text may use other letter cases.
std::optional<XStr> findLabelled(const XStr &line, std::wstring_view label)
{
    const XStr beginning = XStr(label) + L" :";
    if (!line.StartsWith(beginning, true))
        return {};
    XStr value = line.Mid(beginning.Length() + 1);
    value.ReplacePrefix(L" ", L"");
    return value;
}

std::optional<XStr> pastedValue(const XStrList &paragraph, const XStr &field)
{
    for (const XStr &line : paragraph) {
        if (std::optional<XStr> value = findLabelled(line, field)) {
            value->Replace(L"{LF}", L"\n");
            return fromEditingForm(field, *value);
        }
    }
    return {};
}

void replaceField(NTag &tag, const XStr &field, const XStr &value)
{
    tag.RemoveByName(field);
    if (!value.IsEmpty())
        tag.Add(field, value);
}

bool isLabelled(const XStr &line)
{
    const auto startsLine = [&](std::wstring_view label) { return findLabelled(line, label).has_value(); };
    return std::ranges::any_of(AlbumFields, startsLine) || startsLine(L"Track") || startsLine(L"Title");
}

// Returns the paragraph of each checked track. Numbers that are missing follow the previous one.
std::map<size_t, XStrList> findTrackParagraphs(const ShownDisc &disc, const std::vector<XStrList> &paragraphs,
                                               int numberOffset)
{
    std::map<size_t, XStrList> found;
    int64_t number = numberOffset;
    for (const XStrList &paragraph : paragraphs) {
        if (pastedValue(paragraph, L"Title").value_or(XStr()).IsEmpty())
            continue;
        const std::optional<XStr> given = pastedValue(paragraph, L"Track");
        number = given ? given->ToInt64() : number + 1;
        for (const size_t index : disc.checkedTracks())
            if (disc.tracks()[index].number + numberOffset == number)
                found[index] = paragraph;
    }
    return found;
}

// A text that starts with the fields of the album lists all that are not empty. Otherwise, only the fields
// that some track has are known.
void pasteLabelled(const ShownDisc &disc, const std::vector<XStrList> &paragraphs, int numberOffset,
                   TrackTags &tags)
{
    const std::map<size_t, XStrList> byTrack = findTrackParagraphs(disc, paragraphs, numberOffset);
    const bool startsWithAlbum = !pastedValue(paragraphs[0], L"Title");
    const XStrList album = startsWithAlbum ? paragraphs[0] : XStrList();
    XStrList fields = AlbumFields;
    const auto addFieldsOf = [&](const XStrList &paragraph) {
        for (const XStr &line : paragraph)
            addFurtherField(fields, line.Left(line.Find(L" :") - 1));
    };
    if (!byTrack.empty())   // otherwise the text may come from a web page, with labels such as "Price"
        addFieldsOf(album);
    XStrList artists;
    for (const auto &[index, paragraph] : byTrack) {
        addFieldsOf(paragraph);
        artists.Add(pastedValue(paragraph, L"Artist").value_or(XStr()));
    }
    const TrackTags before = tags;
    for (size_t index = 0; index < tags.size(); ++index) {
        const auto own = byTrack.find(index);
        const auto ownValue = [&](const XStr &field) {
            return own == byTrack.end() ? std::nullopt : pastedValue(own->second, field);
        };
        for (const XStr &field : fields) {
            const std::optional<XStr> value = ownValue(field) ? ownValue(field) : pastedValue(album, field);
            const bool differs = std::ranges::any_of(
                byTrack, [&](const auto &track) { return pastedValue(track.second, field).has_value(); });
            // An unchecked track may have a value of its own, which was not copied.
            const bool isShared = std::ranges::all_of(before, [&](const NTag &track) {
                return track.GetValue(field) == before[index].GetValue(field);
            });
            const bool isKnown =
                own != byTrack.end() ? differs || startsWithAlbum : !differs && startsWithAlbum && isShared;
            if (value || isKnown)
                replaceField(tags[index], field, value.value_or(XStr()));
        }
        for (const std::wstring_view field : TrackFields)
            if (const std::optional<XStr> value = ownValue(XStr(field)))
                replaceField(tags[index], XStr(field), *value);
        if (own == byTrack.end() && tags[index].GetValue(L"Artist").IsEmpty())   // the next disc of a set
            replaceField(tags[index], L"Artist", CommonArtist(artists));
    }
}

// Lists of titles lack the hidden track.
void giveArtistToExtraTracks(const std::vector<size_t> &regularTracks, TrackTags &tags)
{
    XStrList artists;
    for (const size_t track : regularTracks)
        artists.Add(tags[track].GetValue(L"Artist"));
    for (size_t track = 0; track < tags.size(); ++track)
        if (std::ranges::count(regularTracks, track) == 0 && tags[track].GetValue(L"Artist").IsEmpty())
            replaceField(tags[track], L"Artist", CommonArtist(artists));
}

void pasteSimple(const ShownDisc &disc, const XStr &text, TrackTags &tags)
{
    // Who pastes a single title on a track doesn't mean the first one.
    const bool isForSelected = toQ(text).trimmed().count('\n') == 0 && !disc.selectedTracks().empty();
    std::vector<size_t> tracks =
        isForSelected ? disc.selectedTracks() : disc.withoutExtraTracks(disc.checkedTracks());
    std::erase_if(tracks, [&](size_t index) { return !disc.tracks()[index].isAudio; });
    XStrList artists;
    for (const size_t track : tracks)
        artists.Add(tags[track].GetValue(L"Artist"));
    // "Night - Live" is a title if the artist was typed before.
    const XStr artist = CommonArtist(artists);
    const bool isArtistKnown = !artist.IsEmpty() && !IsVariousArtists(artist) && !text.Contains(artist, true);
    const auto findTitlesFor = [&](const std::vector<size_t> &wanted) {
        std::vector<int64_t> seconds;
        for (const size_t track : wanted)
            seconds.push_back(FramesToMS(disc.tracks()[track].record->frames()) / 1000);
        return findPastedTitles(toQ(text), seconds, disc.tracks()[0].tags.GetValue(L"Disc").ToInt64(),
                                !isForSelected && !isArtistKnown);
    };
    auto [titles, firstTrack] = findTitlesFor(tracks);
    const std::vector<size_t> all = disc.withoutExtraTracks(disc.audioTracks());
    if (!isForSelected && titles.size() != std::ssize(tracks)) {
        // The list of a whole disc also names the unchecked tracks, and numbers such as 5 count them.
        const PastedList ofAll = findTitlesFor(all);
        if (ofAll.titles.size() == std::ssize(all) || ofAll.firstTrack > 0) {
            tracks = all;
            titles = ofAll.titles;
            firstTrack = ofAll.firstTrack;
        }
    }
    tracks.erase(tracks.begin(), tracks.begin() + firstTrack);
    const TrackTags before = tags;
    for (size_t i = 0;
         const PastedTitle &pasted : titles.first(std::min<qsizetype>(titles.size(), std::ssize(tracks)))) {
        const size_t track = tracks[i++];
        if (!isForSelected && !disc.tracks()[track].checked)
            continue;
        if (!pasted.title.isEmpty())
            replaceField(tags[track], L"Title", toX(pasted.title));
        // An empty cell removes the name from an earlier table, but not one that all tracks share.
        const auto replaceName = [&](const wchar_t *field, const QString &name) {
            const auto hasSame = [&](const NTag &tag) {
                return tag.GetValue(field) == before[0].GetValue(field);
            };
            if (!name.isEmpty() || (!name.isNull() && !std::ranges::all_of(before, hasSame)))
                replaceField(tags[track], field, toX(name));
        };
        replaceName(L"Artist", pasted.artist);
        replaceName(L"Composer", pasted.composer);
    }
    giveArtistToExtraTracks(all, tags);
    updateCompilation(before, tags);
}

}   // namespace

XStr copyMetadata(const ShownDisc &disc, const std::vector<TrackColumn> &columns)
{
    if (disc.checkedTracks().empty())
        return {};
    XStr text;
    XStrList trackFields;   // the fields that each track needs, even if their columns are hidden
    for (const std::wstring_view field : TrackFields)
        trackFields.Add(XStr(field));
    const std::vector<size_t> regular = disc.withoutExtraTracks(disc.allTracks());
    const auto valueOf = [&](size_t index, const XStr &field) {
        return disc.tracks()[index].tags.GetValue(field);
    };
    XStrList fields = AlbumFields, sharedFields;
    for (const size_t index : regular)
        for (const STInternalTag &element : disc.tracks()[index].tags.Tags)
            addFurtherField(fields, element.Name);
    for (const XStr &field : fields) {
        const XStr value = valueOf(regular[0], field);
        // A text that starts with a further field would be taken for a plain list of titles.
        if ((AlbumFields.Find(field) || !text.IsEmpty()) &&
            std::ranges::all_of(regular, [&](size_t index) { return valueOf(index, field) == value; })) {
            text += labelledLine(field, toEditingForm(field, value));
            sharedFields.Add(field);
        } else {
            trackFields.Add(field);
        }
    }
    for (const TrackColumn column : columns)
        trackFields.RemoveAll(CDRipperColumns::describe(column).title);
    text = text.Mid(2);
    for (const TrackInfo &track : disc.tracks()) {
        if (!track.isAudio || !track.checked)
            continue;
        text += text.IsEmpty() ? L"" : L"\n\n";
        for (const TrackColumn column : columns)
            text += labelledLine(column == TrackColumn::Check ? L"Track"
                                                              : CDRipperColumns::describe(column).title,
                                 copiedValue(track, column, disc.trackNumberOffset()));
        for (const XStr &field : trackFields)
            text +=
                labelledLine(field, field == L"Rating" ? copiedValue(track, TrackColumn::Rating, 0)
                                                       : toEditingForm(field, track.tags.GetValue(field)));
        for (const XStr &field : sharedFields)   // the hidden track may differ
            if (const XStr value = track.tags.GetValue(field); value != valueOf(regular[0], field))
                text += labelledLine(field, toEditingForm(field, value), true);
    }
    lastCopied() = {text, disc.trackNumberOffset()};
    return text;
}

// In French, a label such as "Album :" can also stand above a plain list of titles.
bool isCopiedMetadata(const XStr &text)
{
    const std::vector<XStrList> paragraphs = splitParagraphs(text);
    if (paragraphs.empty() || !std::ranges::any_of(paragraphs[0], isLabelled))
        return false;
    const auto hasTitle = [](const XStrList &paragraph) {
        return pastedValue(paragraph, L"Title").has_value();
    };
    const auto hasOnlyLabels = [](const XStrList &paragraph) {
        return std::ranges::all_of(paragraph, [](const XStr &line) {
            const size_t label = line.Text().find(L" :");   // not that of "Part 1 : Night"
            return label != std::wstring::npos && line.Text().find_first_of(L"0123456789") > label;
        });
    };
    return std::ranges::any_of(paragraphs, hasTitle) || std::ranges::all_of(paragraphs, hasOnlyLabels);
}

TrackTags tagsAfterPaste(const ShownDisc &disc, const XStr &pastedText)
{
    const XStr text = toX(composeText(toQ(pastedText)));
    const std::vector<XStrList> paragraphs = splitParagraphs(text);
    const TrackTags before = disc.tags();
    TrackTags tags = before;
    if (disc.checkedTracks().empty() || paragraphs.empty())
        return tags;
    if (isCopiedMetadata(text))
        pasteLabelled(disc, paragraphs,
                      pastedText == lastCopied().text ? lastCopied().numberOffset : disc.trackNumberOffset(),
                      tags);
    else
        pasteSimple(disc, text, tags);
    markTypedTexts(before, tags);
    return tags;
}

void pasteMetadata(ShownDisc &disc, const XStr &text)
{
    if (!disc.checkedTracks().empty() && !splitParagraphs(text).empty())
        disc.replaceTags([&](TrackTags &tags) { tags = tagsAfterPaste(disc, text); });
}
