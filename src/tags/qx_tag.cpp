/*
 * Prepares tags for display and editing: picks out subsets of the elements, merges the tags of
 * several files into one, and converts fields between their stored and their shown form. The
 * subsets and combinations are copies, so the tag they are made from stays as it is. Several
 * values of a field are stored with "\r" between them and shown with "; ".
 */
#include "tags/qx_tag.h"

#include "core/text/letter_case.h"

#include <algorithm>
#include <map>

std::optional<XStrList> QXTag::getTagStrings(std::wstring_view name) const
{
    const STInternalTag *element = Find(name);
    return element ? std::optional(XStrList(element->Value, L"\r")) : std::nullopt;
}

std::set<XStr> QXTag::elemNameSet() const
{
    std::set<XStr> names;
    for (const STInternalTag &element : Tags)
        names.insert(FoldCase(element.Name));
    return names;
}

QXTag QXTag::tagCombinedWith(const NTag &other) const
{
    // Fields of this tag win; other only supplies those whose names are missing here.
    QXTag combined = *this;
    combined.MergeFrom(other, false);
    return combined;
}

QXTag QXTag::subsetTextOnly() const
{
    QXTag subset = *this;
    std::erase_if(subset.Tags, [](const STInternalTag &element) { return element.Name.StartsWith(L"_"); });
    return subset;
}

QXTag QXTag::subsetAlbumArtOnly() const
{
    QXTag subset = *this;
    std::erase_if(subset.Tags, [](const STInternalTag &element) { return !IsAlbumArtName(element.Name); });
    return subset;
}

QXTag QXTag::combineTags(std::span<const QXTag> tags, std::wstring_view different)
{
    if (tags.empty())
        return {};
    QXTag common = tags[0];
    std::map<XStr, size_t> places;   // the index of the last element with each name
    for (size_t i = 0; i < common.Tags.size(); i++)
        places[FoldCase(common.Tags[i].Name)] = i;
    // The data must go too, or the element would still hold the bytes of one file beside the text.
    // A marked element stays marked: with the values A, B and A, the third file is compared with
    // the mark, not with A.
    const auto markDifferent = [&](size_t index) {
        common.Tags[index].Value = different;
        common.Tags[index].Data.clear();
    };
    for (const QXTag &tag : tags.subspan(1)) {
        std::vector<bool> shared(common.Tags.size());
        for (const STInternalTag &element : tag.Tags) {
            // For a new name, the stored index is the one that Add gives the element right after
            // this. An earlier file lacks the field, so it counts as different at once, and shared
            // has to grow along with the elements.
            const auto [place, isNew] = places.emplace(FoldCase(element.Name), common.Tags.size());
            if (isNew) {
                common.Add(element.Name, different);
                shared.push_back(true);
                continue;
            }
            shared[place->second] = true;
            const STInternalTag &present = common.Tags[place->second];
            if (present.Value != element.Value || present.Data != element.Data)
                markDifferent(place->second);
        }
        // What this file lacks is not common to all files either.
        for (size_t i = 0; i < shared.size(); i++)
            if (!shared[i])
                markDifferent(i);
    }
    return common;
}

bool QXTag::isFieldMultiVal(std::wstring_view name)
{
    const XStr field = XStr(name).Lower();
    return !field.Contains(L"lyrics") && !field.Contains(L"comment") && field != L"title" &&
           field != L"album" && field != L"cdtoc";
}

XStr QXTag::multiValToDisplay(XStr value)
{
    // "\r\n" has to come first, or "a\r\nb" would become "a; ; b".
    for (const wchar_t *separator : {L"\r\n", L"\r", L"\n"})
        value.Replace(separator, L"; ");
    return value;
}

XStr QXTag::multiValFromDisplay(XStr text)
{
    // The separator with its blank goes first, or the second value of "a; b" would begin with a
    // blank. The next step also accepts "a;b".
    text.Replace(L"; ", L"\r");
    text.Replace(L";", L"\r");
    return text;
}

XStr QXTag::unknownValFor(std::wstring_view name)
{
    const XStr field = XStr(name).Lower();
    return field == L"artist" || field == L"title" || field == L"album" ? L"unknown " + field : XStr();
}

XStr TagElementDisplayName(std::wstring_view name)
{
    if (IsAlbumArtName(name))
        return L"Album Art";
    if (WStrEqualNoCase(name, L"compilation"))
        return L"Compilation Flag";
    return WStrEqualNoCase(name, L"disc") ? XStr(L"Disc Number") : XStr(name);
}
