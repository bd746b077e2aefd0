#include "apps/ripper/state/metadata/clipboard_text.h"

#include "apps/ripper/state/metadata/editing_form.h"

#include <algorithm>
#include <cmath>

namespace
{

constexpr const wchar_t *AlbumFields[] = {L"Album Artist", L"Album", L"Disc",        L"Year",   L"Genre",
                                          L"Composer",     L"Style", L"Compilation", L"Comment"};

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
        if (line.IsEmpty() && ++emptyLines > 2)
            break;
        if (line.IsEmpty())
            continue;
        if (std::exchange(emptyLines, 0) > 0)
            paragraphs.emplace_back();
        paragraphs.back().Add(line);
    }
    return paragraphs;
}

XStr pastedValue(const XStrList &paragraph, const XStr &field)
{
    for (XStr line : paragraph) {
        if (line.ReplacePrefix(field + L" : ", L"")) {
            line.Replace(L"{LF}", L"\n");
            return fromEditingForm(field, line);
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

XStr ratingFromStars(const XStr &stars)
{
    return stars.IsEmpty() ? stars
                           : XStr::FromInt64(std::lround(std::clamp(ParseDouble(stars) * 2, 0.0, 10.0)));
}

void pasteLabelled(const ShownDisc &disc, const std::vector<XStrList> &paragraphs, TrackTags &tags)
{
    int64_t number = 0;
    for (size_t i = 1; i < paragraphs.size(); ++i) {
        const auto value = [&](const wchar_t *field) { return pastedValue(paragraphs[i], field); };
        if (value(L"Title").IsEmpty())
            continue;
        number = value(L"Track").IsEmpty() ? number + 1 : value(L"Track").ToInt64();
        for (const size_t index : disc.checkedTracks()) {
            if (disc.tracks()[index].number + disc.trackNumberOffset() != number)
                continue;
            replaceField(tags[index], L"Title", value(L"Title"));
            // The artist is missing if its column was not visible when the text was copied.
            if (!value(L"Artist").IsEmpty())
                replaceField(tags[index], L"Artist", value(L"Artist"));
            replaceField(tags[index], L"Rating", ratingFromStars(value(L"Rating")));
        }
    }
    for (NTag &tag : tags)
        for (const wchar_t *field : AlbumFields)
            replaceField(tag, field, pastedValue(paragraphs[0], field));
}

void pasteSimple(const ShownDisc &disc, const XStrList &lines, TrackTags &tags)
{
    const std::vector<size_t> checked = disc.checkedTracks();
    for (size_t i = 0; i < std::min(checked.size(), lines.Count()); ++i) {
        XStr artist, title;
        lines[i].SplitAt(L" - ", artist, title);
        if (title.IsEmpty())
            std::swap(artist, title);
        if (!title.IsEmpty())
            replaceField(tags[checked[i]], L"Title", title);
        if (!artist.IsEmpty())
            replaceField(tags[checked[i]], L"Artist", artist);
    }
}

}   // namespace

XStr copyMetadata(const ShownDisc &disc, const std::vector<TrackColumn> &columns)
{
    if (disc.checkedTracks().empty())
        return {};
    XStr text;
    const NTag &album = disc.tracks()[disc.withoutExtraTracks(disc.allTracks())[0]].tags;
    for (const wchar_t *field : AlbumFields)
        text += labelledLine(field, toEditingForm(field, album.GetValue(field)));
    text = text.Mid(2);
    for (const TrackInfo &track : disc.tracks()) {
        if (!track.isAudio || !track.checked)
            continue;
        text += text.IsEmpty() ? L"" : L"\n\n";
        for (const TrackColumn column : columns)
            text += labelledLine(column == TrackColumn::Check ? L"Track"
                                                              : CDRipperColumns::describe(column).title,
                                 copiedValue(track, column, disc.trackNumberOffset()));
    }
    return text;
}

void pasteMetadata(ShownDisc &disc, const XStr &text)
{
    XStrList lines;
    SplitTextLines(text, lines);
    if (disc.checkedTracks().empty() || lines.IsEmpty())
        return;
    disc.editTags([&](TrackTags &tags) {
        if (lines[0].StartsWith(L"Album Artist :", true) || lines[0].StartsWith(L"Album :", true))
            pasteLabelled(disc, splitParagraphs(lines), tags);
        else
            pasteSimple(disc, lines, tags);
    });
}
