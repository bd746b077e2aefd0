/*
 * Turns typed text into a MusicBrainz query and the response into a list of distinct names. The
 * field picks the kind of entity and the query: whole phrases for albums, word prefixes otherwise.
 */
#include "metadata/suggestions.h"

#include "metadata/providers/candidate.h"
#include "metadata/providers/musicbrainz.h"
#include "metadata/web_service.h"

namespace
{

// Searches for all words of the text; the last word may be incomplete. Lower case keeps the service from
// taking a word as an operator.
XStr PrefixQuery(const wchar_t *field, const XStr &text)
{
    XStr words = text.Lower();
    // "Simon & Gar" becomes the terms "simon" and "gar", and the second part of the query
    // `artist:(simon AND gar*)`. Blanks left by the replacement yield empty terms, which must go
    // before the join.
    for (const wchar_t special : std::wstring_view(L"+-&|!(){}[]^\"~*?:\\/"))
        words.Replace({&special, 1}, L" ");
    XStrList terms(words, L" ");
    terms.RemoveAll(L"");
    const XStr phrase = SearchPhrase(field, text);
    // Text of special characters alone, such as "!!!", leaves no terms, so only the phrase is
    // searched.
    return terms.IsEmpty() ? phrase : phrase + L" OR " + field + L":(" + terms.Join(L" AND ") + L"*)";
}

XStrList Search(const XStr &entity, const wchar_t *nameMember, const XStr &query)
{
    const XJSON::Object response =
        QueryMusicBrainz(entity.ToUTF8() + "?fmt=json&limit=100&query=" + EscapeURLPart(query));
    constexpr size_t maxSuggestions = 100;
    XStrList names;
    // The response names its array by the plural, as "releases" for "release".
    for (const XJSON::AnyType &entry : response.Get(entity + L"s").AsArray()) {
        const XStr name = TextOf(entry.AsObject(), nameMember);
        // Several releases can share a title; the first one keeps its place.
        if (!name.IsEmpty() && names.Count() < maxSuggestions && !names.Find(name, true))
            names.Add(name);
    }
    return names;
}

}   // namespace

std::optional<XStrList> ZKTAutoComplete::readSuggestions(std::wstring_view lowerCaseField, const XStr &match)
{
    try {
        const KL::abortScope scope(cancelled_);
        const XStr text = CleanText(match);
        if (lowerCaseField == L"album")
            return Search(L"release", L"title", SearchPhrase(L"artist", text));
        if (lowerCaseField == L"title")
            return Search(L"recording", L"title", PrefixQuery(L"recording", text));
        // Every other field is completed with artist names.
        return Search(L"artist", L"name", PrefixQuery(L"artist", text));
    } catch (const KL::user_abort &) {
        return std::nullopt;
    } catch (const KL::network_error &) {
        return std::nullopt;
    }
}
