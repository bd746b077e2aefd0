#include "tags/common_names.h"

#include "tags/tag.h"

#include <algorithm>
#include <array>

namespace
{

// Names ignore case and the separators between words.
struct CommonName {
    const wchar_t *Field;
    const wchar_t *Written;
    std::array<const wchar_t *, 4> Others = {};   // additional names besides that of the field
    const wchar_t *Related = nullptr;             // used if the file has none of these names
};

constexpr CommonName KnownNames[] = {
    {L"Album", L"album", {L"album title"}},
    {L"Album Artist", L"album_artist"},
    {L"Artist", L"artist", {}, L"author"},
    {L"Track", L"track", {L"track number"}},
    {L"Disc", L"disc", {L"disc number", L"part of set"}},
    {L"Year", L"date", {L"date", L"date recorded", L"recorded date"}},
    {L"Release date", L"release date", {L"date released"}},
    {L"Comment", L"comment", {L"comments"}},
    {L"Label", L"publisher", {}, L"publisher"},
    {L"Encoded by", L"encoded_by"},
    {L"BPM", L"bpm", {L"beats per minute"}},
    {L"Title Sort", L"title-sort", {L"title sort order", L"sort name"}},
    {L"Artist Sort", L"artist-sort", {L"artist sort order", L"sort artist"}},
    {L"Album Sort", L"album-sort", {L"album sort order", L"sort album"}},
    {L"Album Artist Sort", L"album_artist-sort", {L"album artist sort order", L"sort album artist"}},
    {L"ComposerSort", L"composer-sort", {L"composer sort order", L"sort composer"}},
};

bool IsSeparator(wchar_t c)
{
    return c == L' ' || c == L'_' || c == L'-';
}

wchar_t ToLower(wchar_t c)
{
    return c >= L'A' && c <= L'Z' ? static_cast<wchar_t>(c + (L'a' - L'A')) : c;
}

bool SameWords(std::wstring_view name, const wchar_t *known)
{
    constexpr std::wstring_view windowsMedia = L"WM/";
    if (name.starts_with(windowsMedia))
        name.remove_prefix(windowsMedia.size());
    if (!known)
        return false;
    const wchar_t *const end = known + std::wstring_view(known).size();
    for (auto c = name.begin();; ++c, ++known) {
        c = std::find_if_not(c, name.end(), IsSeparator);
        known = std::find_if_not(known, end, IsSeparator);
        if (c == name.end() || known == end)
            return c == name.end() && known == end;
        if (ToLower(*c) != ToLower(*known))
            return false;
    }
}

const CommonName *FindRow(const XStr &name)
{
    const auto *const row = std::ranges::find_if(KnownNames, [&name](const CommonName &row) {
        return SameWords(name, row.Field) ||
               std::ranges::any_of(row.Others, [&](const wchar_t *other) { return SameWords(name, other); });
    });
    return row == std::end(KnownNames) ? nullptr : row;
}

const CommonName *FindRelatedRow(const XStr &name)
{
    const auto *const row = std::ranges::find_if(
        KnownNames, [&name](const CommonName &row) { return SameWords(name, row.Related); });
    return row == std::end(KnownNames) ? nullptr : row;
}

}   // namespace

XStr FieldOfCommonName(const XStr &name)
{
    const CommonName *row = FindRow(name);
    if (!row)
        row = FindRelatedRow(name);
    return row ? XStr(row->Field) : name.StartsWith(L"WM/") ? name.Mid(4) : name;
}

XStr CommonNameOfField(const XStr &field)
{
    const CommonName *const row = FindRow(field);
    return row ? XStr(row->Written) : field;
}

XStr FieldWithTotal(const XStr &name)
{
    const auto is = [&name](const wchar_t *total) { return name.Equals(total, true); };
    return is(L"TRACKTOTAL") || is(L"TOTALTRACKS") ? L"Track"
           : is(L"DISCTOTAL") || is(L"TOTALDISCS") ? L"Disc"
                                                   : L"";
}

void UseFieldNames(NTag &tags, CommonNames names)
{
    const auto rename = [&tags](const CommonName *(*find)(const XStr &)) {
        for (STInternalTag &element : tags.Tags)
            if (const CommonName *const row = find(element.Name); row && !tags.Contains(row->Field))
                element.Name = row->Field;
    };
    rename(FindRow);
    if (names == CommonNames::All)
        rename(FindRelatedRow);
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
