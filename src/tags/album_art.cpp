/*
 * Handles the pictures in tags, which are elements whose name holds a number, a type and a
 * description. Free functions build, split and compare these names, and the NTag methods use them
 * to add, find and remove pictures in the list that also holds the text fields. RemoveAlbumArt
 * numbers the remaining pictures from 1 again, while RemoveNumberedAlbumArt leaves their names as
 * they are.
 */
#include "tags/tag.h"

#include <algorithm>
#include <utility>

// The element of a picture is named "_albumart_2_Back Album Cover<subdesc>A description".

static constexpr std::wstring_view Prefix = L"_albumart_";
static constexpr std::wstring_view DescriptionMark = L"<subdesc>";

// The picture types of ID3v2 from number 1.
// clang-format off
static constexpr std::wstring_view AlbumArtTypes[] = {
    L"32x32 Icon", L"Other Icon", L"Front Album Cover", L"Back Album Cover", L"Leaflet Page", L"Media",
    L"Lead Artist", L"Artist", L"Conductor", L"Band", L"Composer", L"Writer", L"Recording Location",
    L"During Recording", L"During Performance", L"Video Capture", L"A Bright Coloured Fish",
    L"Illustration", L"Artist Logo", L"Publisher Logo",
};
// clang-format on

void SplitAlbumArtName(std::wstring_view name, XStr &typeText, XStr &description)
{
    typeText.Clear();
    description.Clear();
    // The search starts after the prefix, which has underscores of its own. "_albumart_2" has no
    // further one, so both results stay empty.
    const size_t underscore = name.find(L'_', Prefix.size());
    if (underscore == name.npos)
        return;
    const std::wstring_view type = name.substr(underscore + 1);
    const size_t mark = type.find(DescriptionMark);
    if (mark != type.npos)
        description = type.substr(mark + DescriptionMark.size());
    // Without a description the mark is npos, and substr takes all the rest.
    typeText = type.substr(0, mark);
}

XStr MakeAlbumArtName(int number, std::wstring_view typeText, std::wstring_view description)
{
    // The second underscore is written even for an empty type, because SplitAlbumArtName needs it
    // to find the description.
    XStr name = XStr(Prefix) + XStr::FromInt64(number) + L"_" + typeText;
    if (!description.empty())
        name += XStr(DescriptionMark) + description;
    return name;
}

XStr AlbumArtTypeSuffix(int type)
{
    // The table starts with type 1, so type 3 is at index 2 and gives "_Front Album Cover". Type 0
    // and numbers outside the table give an empty text. The 20 is the length of the table and must
    // change with it.
    return type >= 1 && type <= 20 ? L"_" + XStr(AlbumArtTypes[type - 1]) : XStr();
}

// An unknown or empty text counts as a front cover. Type 0, which has no text, therefore comes
// back as 3.
int AlbumArtTypeFromName(std::wstring_view typeText)
{
    constexpr int frontCover = 3;
    const auto found = std::ranges::find_if(
        AlbumArtTypes, [typeText](std::wstring_view type) { return WStrEqualNoCase(type, typeText); });
    return found == std::end(AlbumArtTypes) ? frontCover : static_cast<int>(found - AlbumArtTypes) + 1;
}

bool IsAlbumArtName(std::wstring_view name)
{
    // A name shorter than the prefix is compared as it is, and doesn't match.
    return WStrEqualNoCase(name.substr(0, Prefix.size()), Prefix);
}

// Pictures that differ only in their descriptions get the same key. The result points into the
// given name and is valid only as long as that text.
std::wstring_view AlbumArtCompareKey(std::wstring_view name)
{
    return IsAlbumArtName(name) ? name.substr(0, name.find(DescriptionMark)) : name;
}

XStr NumberedAlbumArtName(std::wstring_view name)
{
    // "_albumart_2_Media" becomes "_albumart_2". A name without a second underscore stays whole.
    return name.substr(0, name.find(L'_', Prefix.size()));
}

// Returns whether the name of a picture starts with this text. If the text ends with a number, the name must
// have the same number: 12 doesn't match 1.
static bool HasNumber(std::wstring_view name, std::wstring_view start)
{
    const auto isDigit = [](wchar_t c) { return c >= L'0' && c <= L'9'; };
    // The start must not be empty, because back() needs a character. "_albumart_1" matches
    // "_albumart_1_Media", as an underscore follows the number.
    return WStrEqualNoCase(name.substr(0, start.size()), start) &&
           !(isDigit(start.back()) && name.size() > start.size() && isDigit(name[start.size()]));
}

void NTag::AddAlbumArt(int type, std::wstring_view description, XMem bytes)
{
    const auto isPicture = [](const STInternalTag &element) { return IsAlbumArtName(element.Name); };
    const int number = static_cast<int>(std::ranges::count_if(Tags, isPicture)) + 1;
    // Positions count from 1, so Mid(2) drops the underscore before the type. A third picture with
    // neither type nor description is named just "_albumart_3".
    const XStr typeText = AlbumArtTypeSuffix(type).Mid(2);
    if (typeText.IsEmpty() && description.empty())
        AddData(XStr(Prefix) + XStr::FromInt64(number), std::move(bytes));
    else
        AddData(MakeAlbumArtName(number, typeText, description), std::move(bytes));
}

const STInternalTag *NTag::FindAlbumArt(int number, XStr *typeText, XStr *description) const
{
    const XStr start = XStr(Prefix) + XStr::FromInt64(number);
    const auto found = std::ranges::find_if(
        Tags, [&](const STInternalTag &element) { return HasNumber(element.Name, start); });
    // Both outputs are written even if there is no such picture, so the caller gets empty texts
    // and not old ones.
    XStr type, text;
    if (found != Tags.end())
        SplitAlbumArtName(found->Name, type, text);
    if (typeText)
        *typeText = std::move(type);
    if (description)
        *description = std::move(text);
    return found == Tags.end() ? nullptr : &*found;
}

STInternalTag *NTag::FindAlbumArt(int number, XStr *typeText, XStr *description)
{
    // Without as_const this would call itself forever. The const can be cast away because the
    // object isn't const here.
    return const_cast<STInternalTag *>(std::as_const(*this).FindAlbumArt(number, typeText, description));
}

void NTag::RemoveNumberedAlbumArt(std::wstring_view name)
{
    // Only the number counts, so the picture is found even if the given name has another type or
    // description. At most one element is removed.
    const XStr numbered = NumberedAlbumArtName(name);
    const auto found = std::ranges::find_if(
        Tags, [&](const STInternalTag &element) { return HasNumber(element.Name, numbered); });
    if (found != Tags.end())
        Tags.erase(found);
}

bool NTag::RemoveAlbumArt(std::wstring_view typeText, std::wstring_view description)
{
    // The data is copied and not moved, because the list must stay whole if nothing matches.
    std::vector<STInternalTag> kept;
    bool dropped = false;
    for (const STInternalTag &element : Tags) {
        if (!IsAlbumArtName(element.Name))
            continue;
        XStr type, text;
        SplitAlbumArtName(element.Name, type, text);
        // An empty description matches all pictures of the type. If the second of three is
        // dropped, the third is numbered 2.
        if (WStrEqual(type, typeText) && (description.empty() || WStrEqual(text, description)))
            dropped = true;
        else
            kept.push_back(
                {MakeAlbumArtName(static_cast<int>(kept.size()) + 1, type, text), {}, element.Data});
    }
    if (!dropped)
        return false;
    std::erase_if(Tags, [](const STInternalTag &element) { return IsAlbumArtName(element.Name); });
    // The remaining pictures end up behind the other fields, in their old order.
    std::ranges::move(kept, std::back_inserter(Tags));
    return true;
}
