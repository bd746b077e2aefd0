#include "apps/ripper/state/metadata/clipboard_text.h"

#include "apps/ripper/state/metadata/artists.h"
#include "apps/ripper/state/metadata/editing_form.h"
#include "metadata/disc_metadata.h"
#include "metadata/merge.h"
#include "ui/models/text.h"

#include <QRegularExpression>

#include <algorithm>
#include <map>
#include <optional>
#include <ranges>

namespace
{

// If a text starts with the fields of the album, those of them that it lacks are empty.
const XStrList AlbumFields = {L"Album Artist", L"Album", L"Disc",        L"Year",   L"Genre",
                              L"Composer",     L"Style", L"Compilation", L"Comment"};
constexpr std::wstring_view TrackFields[] = {L"Title", L"Artist", L"Rating"};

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
XStr labelledLine(std::wstring_view label, const XStr &value)
{
    XStr line = XStr(label) + L" : " + value;
    line.Replace(L"\n", L"{LF}");
    return value.IsEmpty() ? XStr() : L"\n" + line;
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
std::vector<XStrList> splitParagraphs(const XStrList &lines)
{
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
std::map<size_t, XStrList> findTrackParagraphs(const ShownDisc &disc, const std::vector<XStrList> &paragraphs)
{
    std::map<size_t, XStrList> found;
    int64_t number = 0;
    for (const XStrList &paragraph : paragraphs) {
        if (pastedValue(paragraph, L"Title").value_or(XStr()).IsEmpty())
            continue;
        const std::optional<XStr> given = pastedValue(paragraph, L"Track");
        number = given ? given->ToInt64() : number + 1;
        for (const size_t index : disc.checkedTracks())
            if (disc.tracks()[index].number + disc.trackNumberOffset() == number)
                found[index] = paragraph;
    }
    return found;
}

// A text that starts with the fields of the album lists all that are not empty. Otherwise, only the fields
// that some track has are known.
void pasteLabelled(const ShownDisc &disc, const std::vector<XStrList> &paragraphs, TrackTags &tags)
{
    const std::map<size_t, XStrList> byTrack = findTrackParagraphs(disc, paragraphs);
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
    for (size_t index = 0; index < tags.size(); ++index) {
        const auto own = byTrack.find(index);
        const auto ownValue = [&](const XStr &field) {
            return own == byTrack.end() ? std::nullopt : pastedValue(own->second, field);
        };
        for (const XStr &field : fields) {
            const std::optional<XStr> value = ownValue(field) ? ownValue(field) : pastedValue(album, field);
            const bool differs = std::ranges::any_of(
                byTrack, [&](const auto &track) { return pastedValue(track.second, field).has_value(); });
            const bool isKnown = differs ? own != byTrack.end() : startsWithAlbum;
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

const QRegularExpression &trackNumber()
{
    static const QRegularExpression number(
        "^(?!\\d+:\\d\\d)(\\d{1,3})(?:\\s*[.):]\\s*|\\s+-\\s+|\\s+)(?=\\S)");
    return number;
}

// Returns whether every line has the next number.
bool areNumbered(const QStringList &lines)
{
    const auto numberOf = [&](qsizetype at) { return trackNumber().match(lines[at]).captured(1).toInt(); };
    if (lines.size() < 2 || !trackNumber().match(lines[0]).hasMatch())
        return false;
    for (qsizetype i = 1; i < lines.size(); ++i)
        if (numberOf(i) != numberOf(0) + i)
            return false;
    return true;
}

// Of a table with tabs between its columns, keeps the numbers and the titles. These are below the heading
// "Title", or else in the first column where most rows have a text of their own. That of an artist or an
// album has the same one everywhere.
void removeFurtherColumns(QStringList &lines)
{
    static const QRegularExpression letter("\\p{L}(?!\\d)"), digit("\\d"), number("^\\s*\\d{1,3}[.):]?\\s*$");
    const QStringList rows = lines.filter("\t");
    if (2 * rows.size() <= lines.size())
        return;
    const auto cell = [](const QString &row, qsizetype column) {
        return row.section('\t', column, column).trimmed();
    };
    const auto isHeadingOfTitles = [&](qsizetype column) {
        return rows.size() > 1 && !rows[0].contains(digit) &&
               cell(rows[0], column).compare("title", Qt::CaseInsensitive) == 0;
    };
    const auto holdsTitles = [&](qsizetype column) {
        QSet<QString> texts;
        for (const QString &row : rows)
            if (const QString text = cell(row, column); text.contains(letter))
                texts.insert(text);
        return 2 * texts.size() > rows.size();
    };
    const auto tabCounts = rows | std::views::transform([](const QString &row) { return row.count('\t'); });
    const auto columns = std::views::iota(qsizetype{0}, std::ranges::max(tabCounts) + 1);
    auto titles = std::ranges::find_if(columns, isHeadingOfTitles);
    if (titles != columns.end())
        lines.remove(0, lines.indexOf(rows[0]) + 1);
    else
        titles = std::ranges::find_if(columns, holdsTitles);
    if (titles == columns.end())
        return;
    for (QString &line : lines) {
        if (const QString title = cell(line, *titles); !title.isEmpty()) {
            const QStringList numbers = line.split('\t').first(*titles).filter(number);
            line = numbers.value(numbers.size() - 1) + '\t' + title;
        }
    }
}

// Web players can give each track several lines: the number, the title, and often the artist and the length.
void keepLinesAfterNumbers(QStringList &lines, size_t trackCount)
{
    static const QRegularExpression number("^(\\d{1,3})\\.?$");
    const auto numberIn = [&](qsizetype line) { return number.match(lines[line]).captured(1).toInt(); };
    for (qsizetype start = 0; start < lines.size(); ++start) {
        if (numberIn(start) == 0)
            continue;
        QStringList titles;
        for (qsizetype i = start; i + 1 < lines.size(); ++i)
            if (numberIn(i) == numberIn(start) + titles.size())
                titles << lines[++i];
        if (titles.size() > 1 && titles.size() == static_cast<qsizetype>(trackCount)) {
            lines = titles;
            return;
        }
    }
}

// Some give only the number or the length a line of its own.
void removeSeparateLines(QStringList &lines)
{
    static const QRegularExpression length("^\\d{1,3}(?::\\d\\d){1,2}$"), number("^\\d{1,3}$");
    const auto remove = [&](const QRegularExpression &separate) {
        lines.removeIf([&](const QString &line) { return line.contains(separate); });
    };
    if (const qsizetype count = lines.filter(length).size(); count > 1 || 2 * count == lines.size())
        remove(length);
    const QStringList numbers = lines.filter(number);
    bool areInOrder = 2 * numbers.size() == lines.size();   // otherwise they may be titles
    for (qsizetype i = 0; i < numbers.size(); ++i)
        areInOrder = areInOrder && numbers[i].toInt() == i + 1;
    if (areInOrder)
        remove(number);
}

// A table from a web page can have a heading, and a total at its end. If there are not more lines than
// tracks, these may be titles, too.
void removeLinesAroundTable(QStringList &lines, size_t trackCount)
{
    if (lines.size() <= static_cast<qsizetype>(trackCount))
        return;
    // Other lines may also be the headings of further parts, or the writers of a title.
    const QStringList numbered = lines.filter(trackNumber());
    if (numbered.size() == static_cast<qsizetype>(trackCount) && areNumbered(numbered)) {
        lines = numbered;
        return;
    }
    for (const bool hasHeading : {false, true}) {
        for (const bool hasTotal : {false, true}) {
            const QStringList table = lines.mid(hasHeading, lines.size() - hasHeading - hasTotal);
            if (table.size() >= 2 && areNumbered(table)) {
                lines = table;
                return;
            }
        }
    }
}

// Removes the numbers of a track list, such as "1. Title". Titles like "7 Seconds" keep theirs.
void removeTrackNumbers(QStringList &lines)
{
    if (areNumbered(lines))
        lines.replaceInStrings(trackNumber(), "");
}

// Removes the lengths or starting times of a track list from a web page. Titles such as "Train at 5:15" keep
// their times, because only those count that stand apart in every line.
void removeLengths(QStringList &lines)
{
    static const QRegularExpression length(
        "(?<=\\S)(?:\\t|\\s{2,}|\\s+[-–—]\\s+|\\s*[(\\[])\\d{1,3}(?::\\d\\d){1,2}[)\\]]?$"),
        start("^[(\\[]?\\d{1,3}(?::\\d\\d){1,2}[)\\]]?\\s+(?:[-–—]\\s+)?(?=\\S)");
    const auto removeFromAll = [&](const QRegularExpression &time) {
        if (std::ranges::all_of(lines, [&](const QString &line) { return line.contains(time); }))
            lines.replaceInStrings(time, "");
    };
    removeFromAll(length);
    if (lines.size() > 1)   // "10:15 Saturday Night" may be a title
        removeFromAll(start);
}

// After a single blank, a time can belong to the title, as in "Train at 5:15". It is a length if most lines
// have that of their track. Listed lengths may differ from it, most of all before a hidden song.
void removeLengthsAfterBlank(QStringList &lines, const ShownDisc &disc, const std::vector<size_t> &tracks)
{
    static const QRegularExpression length("(?<=\\S)\\s(\\d{1,3}(?::\\d\\d){1,2})$");
    constexpr int64_t tolerance = 10;   // seconds
    const bool allHaveOne = lines.filter(length).size() == lines.size();
    QStringList titles = lines;
    const qsizetype count = std::min<qsizetype>(lines.size(), std::ssize(tracks));
    qsizetype fittingLines = 0;
    for (qsizetype i = 0; i < count; ++i) {
        const QRegularExpressionMatch listed = length.match(lines[i]);
        int64_t seconds = 0;
        for (const QString &part : listed.captured(1).split(':'))
            seconds = 60 * seconds + part.toInt();
        const TrackInfo &track = disc.tracks()[tracks[static_cast<size_t>(i)]];
        const int64_t trackSeconds = FramesToMS(track.record->frames()) / 1000;
        const bool fits = listed.hasMatch() && std::abs(seconds - trackSeconds) <= tolerance;
        fittingLines += fits;
        if (fits || allHaveOne)
            titles[i].remove(length);
    }
    if (lines.size() > 1 && 2 * fittingLines > count)
        lines = titles;
}

void pasteSimple(const ShownDisc &disc, const XStr &text, TrackTags &tags)
{
    QStringList lines = toQ(text).replace(QChar::Nbsp, ' ').split('\n');
    lines.removeIf([](const QString &line) { return line.trimmed().isEmpty(); });
    removeFurtherColumns(lines);
    for (QString &line : lines)
        line = line.trimmed();
    // Who pastes a single title on a track doesn't mean the first one.
    const bool isForSelected = lines.size() == 1 && !disc.selectedTracks().empty();
    const std::vector<size_t> tracks = isForSelected ? disc.selectedTracks() : disc.checkedTracks();
    keepLinesAfterNumbers(lines, tracks.size());
    removeSeparateLines(lines);
    removeLinesAroundTable(lines, tracks.size());
    removeLengths(lines);
    removeTrackNumbers(lines);
    removeLengths(lines);   // a time can follow the number
    removeLengthsAfterBlank(lines, disc, tracks);
    lines.replaceInStrings(QRegularExpression("\\s*\\t\\s*"), " ");
    static const QRegularExpression quoted("^[\"“„](.*)[\"”“]$");
    if (lines.size() > 1 &&
        std::ranges::all_of(lines, [](const QString &line) { return line.contains(quoted); }))
        lines.replaceInStrings(quoted, "\\1");
    // Otherwise the dash belongs to a title, as in "Song - Live". Web pages have longer dashes.
    static const QRegularExpression dash(" [-–—] ");
    const bool haveArtists = !isForSelected && std::ranges::all_of(lines, [](const QString &line) {
        return (line + ' ').contains(dash);
    });
    const TrackTags before = tags;
    for (qsizetype i = 0; const size_t track : tracks) {
        if (i == lines.size())
            break;
        const QString &line = lines[i++];
        const QString artist = haveArtists ? (line + ' ').section(dash, 0, 0).trimmed() : QString();
        const QString title = haveArtists ? (line + ' ').section(dash, 1).trimmed() : line;
        replaceField(tags[track], L"Title", toX(title.isEmpty() ? artist : title));
        if (!artist.isEmpty() && !title.isEmpty())
            replaceField(tags[track], L"Artist", toX(artist));
    }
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
    XStrList fields = AlbumFields;
    for (const size_t index : regular)
        for (const STInternalTag &element : disc.tracks()[index].tags.Tags)
            addFurtherField(fields, element.Name);
    for (const XStr &field : fields) {
        const XStr value = valueOf(regular[0], field);
        // A text that starts with a further field would be taken for a plain list of titles.
        if ((AlbumFields.Find(field) || !text.IsEmpty()) &&
            std::ranges::all_of(regular, [&](size_t index) { return valueOf(index, field) == value; }))
            text += labelledLine(field, toEditingForm(field, value));
        else
            trackFields.Add(field);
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
    }
    return text;
}

void pasteMetadata(ShownDisc &disc, const XStr &text)
{
    XStrList lines;
    SplitTextLines(text, lines);
    const std::vector<XStrList> paragraphs = splitParagraphs(lines);
    if (disc.checkedTracks().empty() || paragraphs.empty())
        return;
    disc.replaceTags([&](TrackTags &tags) {
        if (std::ranges::any_of(paragraphs[0], isLabelled))
            pasteLabelled(disc, paragraphs, tags);
        else
            pasteSimple(disc, text, tags);
    });
}
