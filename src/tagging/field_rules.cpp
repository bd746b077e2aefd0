#include "tagging/field_rules.h"

#include "core/text/text_tools.h"
#include "tags/common_names.h"
#include "tags/dates.h"

#include <algorithm>

// Represents all pictures in a list of field names.
static constexpr wchar_t AllArtwork[] = L"[Album Artwork]";

XStr FindFieldName(const NTag &tags, XStr typed)
{
    typed.Trim();
    return tags.Contains(typed) ? typed : FieldOfCommonName(typed, CommonNames::Synonyms);
}

void ReplaceField(NTag &tags, XStr name, XStr value)
{
    name = FindFieldName(tags, name);
    if (name.IsEmpty())
        return;
    tags.RemoveByName(name);
    tags.Add(std::move(name), std::move(value));
}

void MoveArtistsToTitle(NTag &tags)
{
    XStrList artists(tags.GetValue(L"artist"), L"\r");
    if (artists.Count() < 2)
        return;
    const XStr first = artists[0];
    artists.RemoveAt(0);
    for (XStr &artist : artists)
        artist.Trim();
    const XStr title = tags.GetValue(L"title") + L" (feat. " + artists.Join(L"; ") + L")";
    ReplaceField(tags, L"Artist", first);
    ReplaceField(tags, L"Title", title);
}

void MoveArtistsFromTitle(NTag &tags)
{
    XStr title = tags.GetValue(L"title");
    XStr artists = tags.GetValue(L"artist");
    for (const std::wstring_view marker : {L"(feat. ", L"(ft. ", L"(feat ", L"(ft "}) {
        const int64_t start = title.Find(marker, 1, true);
        const int64_t end = start ? title.FindChar(L')', start) : 0;
        if (!end)
            continue;
        const int64_t name = start + static_cast<int64_t>(marker.size());
        if (!artists.IsEmpty())
            artists += L'\r';
        artists += Trimmed(title.SubStr(name, end - 1));
        const XStr before = Trimmed(title.Left(start - 1)), after = Trimmed(title.Mid(end + 1));
        title = Trimmed(before + L" " + after);
    }
    if (!title.IsEmpty())
        ReplaceField(tags, L"Title", title);
    if (!artists.IsEmpty())
        ReplaceField(tags, L"Artist", artists);
}

void CutYear(NTag &tags)
{
    const XStr year = tags.GetValue(L"year");
    // Other forms, such as "05/03/2001", stay as they are.
    if (year.ToInt64() != 0 && year.Length() > 4 && MatchesPattern(year.Left(4), L"####"))
        ReplaceField(tags, L"Year", year.Left(4));
}

void DropTotal(NTag &tags, const wchar_t *name)
{
    const XStr value = tags.GetValue(name);
    if (const int64_t slash = value.FindChar(L'/'))
        ReplaceField(tags, name, Trimmed(value.Left(slash - 1)));
}

// Calls the function with both sides of each rule that contains "=".
template <class Function>
static void ForEachAssignment(const XStrList &rules, Function function)
{
    for (const XStr &rule : rules)
        if (const int64_t equals = rule.FindChar(L'='))
            function(rule.Left(equals - 1), rule.Mid(equals + 1));
}

void CopyFields(NTag &tags, const XStrList &rules)
{
    ForEachAssignment(rules, [&](const XStr &source, const XStr &destination) {
        const XStr value = tags.GetValue(FindFieldName(tags, source));
        if (!value.IsEmpty())
            ReplaceField(tags, destination, value);
    });
}

void DeleteFields(NTag &tags, const XStrList &names)
{
    for (const XStr &name : names) {
        if (name == AllArtwork)
            tags.RemoveInternal(~NTag::KeepAlbumArt);
        else
            tags.TakeValue(FindFieldName(tags, name));
    }
}

void KeepOnlyFields(NTag &tags, const XStrList &typed)
{
    const bool keepsArtwork = typed.Find(AllArtwork);
    XStrList names;
    for (const XStr &name : typed)
        names.Add(FindFieldName(tags, name));
    std::erase_if(tags.Tags, [&](const STInternalTag &element) {
        return !names.Find(element.Name, true) &&
               !(keepsArtwork && element.Name.StartsWith(L"_albumart_", true));
    });
}

void AddFields(NTag &tags, const XStrList &rules)
{
    ForEachAssignment(rules, [&](const XStr &name, XStr value) {
        if (!IsSingleValueTagField(name))
            value.Replace(L"; ", L"\r");
        ReplaceField(tags, name, value);
    });
}
