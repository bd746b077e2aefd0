/*
 * Moves, copies, cuts and deletes fields of a song's tags. Names typed by the user are first
 * turned into names that the tags use, and a total is read and written as the part after the slash
 * in its number's field. New values are stored by ReplaceField, which appends an element, so a
 * changed field moves to the end of the list. Several values in one text are separated by "\r".
 */
#include "tagging/field_rules.h"

#include "core/text/text_tools.h"
#include "tags/common_names.h"
#include "tags/dates.h"
#include "tags/tag_text.h"

#include <algorithm>

// Represents all pictures in a list of field names.
static constexpr wchar_t AllArtwork[] = L"[Album Artwork]";

static bool IsArtwork(const STInternalTag &element)
{
    return IsAlbumArtName(element.Name);
}

XStr FindFieldName(const NTag &tags, XStr typed)
{
    typed.Trim();
    // A name that the tags really have comes first, so a synonym can't lead a rule to another
    // field.
    return tags.Contains(typed) ? typed : FieldOfForeignName(FieldOfCommonName(typed, CommonNames::Synonyms));
}

XStr GetFieldValue(const NTag &tags, const XStr &typed)
{
    // The second name is empty unless the field is a total. With a track of 3/12, TRACKTOTAL gives
    // 12.
    const XStr field = FindFieldName(tags, typed), numbered = FieldWithTotal(field);
    if (numbered.IsEmpty())
        return tags.GetValue(field);
    XStr number, total;
    SplitNumberAndTotal(tags.GetValue(numbered), number, total);
    return total;
}

void ReplaceField(NTag &tags, XStr name, XStr value, bool hasSeveralValues)
{
    name = FindFieldName(tags, name);
    // Without this, a name that leads to no field would add an element without a name.
    if (name.IsEmpty())
        return;
    if (const XStr numbered = FieldWithTotal(name); !numbered.IsEmpty()) {   // both are in one field
        XStr number, total;
        SplitNumberAndTotal(tags.GetValue(numbered), number, total);
        // The number is kept: a total of 12 for track 3 gives 3/12, and an empty total leaves 3.
        value = value.IsEmpty() ? number : number + L"/" + value;
        name = numbered;
    }
    tags.RemoveByName(name);
    tags.Tags.push_back({std::move(name), std::move(value), {}, hasSeveralValues});
}

static void ReplaceTitle(NTag &tags, const XStr &title)
{
    // The flag must be read before ReplaceField removes the element that holds it.
    const STInternalTag *const old = tags.Find(L"title");
    ReplaceField(tags, L"Title", title, old && old->HasSeveralValues);
}

// Returns whether the title names this guest, and not only as a part of another word.
static bool NamesGuest(const XStr &title, const XStr &guest)
{
    // The earliest mark counts, whichever kind it is. Positions start at 1, and 0 means not found.
    // A guest's name before the mark is just a part of the title.
    int64_t start = 0;
    for (const wchar_t *mark : {L"(feat", L"(ft", L"[feat", L"[ft", L" feat.", L" ft."})
        if (const int64_t at = title.Find(mark, 1, true); at && (!start || at < start))
            start = at;
    // A place after the end counts as a blank. The listed punctuation ends a name even where
    // IsTagWordCharacter accepts it.
    const auto isInWord = [&title](int64_t place) {
        constexpr std::wstring_view punctuation = L",;:!?+|\u00D7\u2019\u3001\u30FB\uFF0C\uFF1B";
        const wchar_t c = place <= title.Length() ? title[static_cast<size_t>(place - 1)] : L' ';
        return IsTagWordCharacter(c) && punctuation.find(c) == punctuation.npos;
    };
    // A hit inside another word doesn't end the search: for the guest Al in "Song (feat. Alan,
    // Al)", the first hit is in Alan, and the second one counts.
    for (int64_t at = start; at && (at = title.Find(guest, at + 1, true));)
        if (!isInWord(at - 1) && !isInWord(at + guest.Length()))
            return true;
    return false;
}

void MoveArtistsToTitle(NTag &tags)
{
    XStrList artists(tags.GetValue(L"artist"), L"\r");
    // Without a title, the guests would be dropped from the artist and be lost.
    if (artists.Count() < 2 || tags.GetValue(L"title").IsEmpty())
        return;
    const XStr first = artists[0];
    artists.RemoveAt(0);
    const XStr title = tags.GetValue(L"title");
    XStrList added;
    for (const XStr &artist : artists)
        if (!NamesGuest(title, Trimmed(artist)))
            added.Add(Trimmed(artist));
    // The artist is cut even if the title already names all guests. With the artists A, B and C,
    // "Song (feat. B)" becomes "Song (feat. B) (feat. C)".
    ReplaceField(tags, L"Artist", first);
    if (!added.IsEmpty())
        ReplaceTitle(tags, title + L" (feat. " + added.Join(L"; ") + L")");
}

// Returns the position of the bracket that closes the one at start, or 0.
static int64_t FindClosingBracket(const XStr &text, int64_t start)
{
    int depth = 0;
    // Inner brackets are counted, so "(ft. B (X))" ends at position 11, not 10. Unbalanced
    // brackets give 0, and the caller then leaves the title alone.
    for (int64_t at = start; at <= text.Length(); ++at) {
        const wchar_t c = text[static_cast<size_t>(at - 1)];
        depth += (c == L'(') - (c == L')');
        if (depth == 0)
            return at;
    }
    return 0;
}

void MoveArtistsFromTitle(NTag &tags)
{
    XStr title = tags.GetValue(L"title");
    XStr artists = tags.GetValue(L"artist");
    // Works on copies of both texts, so the tags are written once, after all guests have moved.
    const auto moveNext = [&](const std::wstring_view marker) {
        const int64_t start = title.Find(marker, 1, true);
        const int64_t end = start ? FindClosingBracket(title, start) : 0;
        if (!end)
            return false;
        const int64_t name = start + static_cast<int64_t>(marker.size());
        const XStr artist = Trimmed(title.SubStr(name, end - 1));
        // The brackets are cut even if the guest is already among the artists, but the name isn't
        // added twice.
        if (!XStrList(artists, L"\r").Find(artist, true))
            artists += (artists.IsEmpty() ? L"" : L"\r") + artist;
        const XStr before = Trimmed(title.Left(start - 1)), after = Trimmed(title.Mid(end + 1));
        title = Trimmed(before + L" " + after);
        return true;
    };
    // Each hit shortens the title, so the loops end.
    for (const std::wstring_view marker : {L"(feat. ", L"(ft. ", L"(feat ", L"(ft "})
        while (moveNext(marker)) {
        }
    // A title that is only "(feat. B)" would become empty. It then stays as it was, while B still
    // joins the artists.
    if (!title.IsEmpty())
        ReplaceTitle(tags, title);
    if (!artists.IsEmpty())
        ReplaceField(tags, L"Artist", artists);
}

void CutYear(NTag &tags)
{
    const XStr date = tags.GetValue(L"year"), year = YearWithoutDate(date);
    if (year != date)
        ReplaceField(tags, L"Year", year);
}

void DropTotal(NTag &tags, const wchar_t *name)
{
    const XStr value = tags.GetValue(name);
    // In "3/12" the slash is at position 2, so one character is left. Without a slash the field
    // isn't touched.
    if (const int64_t slash = value.FindChar(L'/'))
        ReplaceField(tags, name, Trimmed(value.Left(slash - 1)));
}

// Calls the function with both sides of each rule that contains "=".
template <class Function>
static void ForEachAssignment(const XStrList &rules, Function function)
{
    // The first "=" splits a rule, so comment=a=b gives comment the value a=b.
    for (const XStr &rule : rules)
        if (const int64_t equals = rule.FindChar(L'='))
            function(rule.Left(equals - 1), rule.Mid(equals + 1));
}

void CopyFields(NTag &tags, const XStrList &rules)
{
    ForEachAssignment(rules, [&](const XStr &source, const XStr &destination) {
        // This can be null for a total, which is a part of another element. GetFieldValue still
        // finds its text. An empty source leaves the destination as it is.
        const STInternalTag *const found = tags.Find(FindFieldName(tags, source));
        if (const XStr value = GetFieldValue(tags, source); !value.IsEmpty())
            ReplaceField(tags, destination, value, found && ValuesOf(*found).Count() > 1);
    });
}

void DeleteFields(NTag &tags, const XStrList &names)
{
    for (const XStr &name : names) {
        // The name for all pictures is no field name, so it is checked before any lookup. Deleting
        // a total only cuts it off, and the number stays.
        if (name == AllArtwork)
            std::erase_if(tags.Tags, IsArtwork);
        else if (const XStr field = FindFieldName(tags, name), numbered = FieldWithTotal(field);
                 !numbered.IsEmpty())
            DropTotal(tags, numbered.c_str());
        else
            tags.TakeValue(field);
    }
}

// An empty list removes all elements, pictures included, so callers must check whether that is
// wanted.
void KeepOnlyFields(NTag &tags, const XStrList &typed)
{
    const bool keepsArtwork = typed.Find(AllArtwork);
    XStrList names;
    for (const XStr &name : typed) {
        const XStr field = FindFieldName(tags, name), numbered = FieldWithTotal(field);
        names.Add(numbered.IsEmpty() ? field : numbered);   // a total is a part of its number's field
    }
    std::erase_if(tags.Tags, [&](const STInternalTag &element) {
        return !names.Find(element.Name, true) && !(keepsArtwork && IsArtwork(element));
    });
}

void AddFields(NTag &tags, const XStrList &rules)
{
    ForEachAssignment(rules, [&](const XStr &name, XStr value) {
        // Users separate values with "; ", but the tags with "\r". A field for a single value
        // keeps the text as typed.
        if (!IsSingleValueTagField(FindFieldName(tags, name)))
            value.Replace(L"; ", L"\r");
        ReplaceField(tags, name, value);
    });
}
