/*
 * Keeps the tags of a file as a list of named elements, each with a text or with bytes, and offers
 * ways to add, find, merge and remove them. Names are compared without regard to case. The list
 * may hold several elements of one name: Find returns the first, while RemoveByName removes them
 * all. Several values in one element are separated by "\r", so line breaks within a value have to
 * be converted before joining. Names that begin with "_" are internal, and RemoveInternal drops
 * them unless a flag keeps them.
 */
#include "tags/tag.h"

#include "core/text/letter_case.h"
#include "tags/common_names.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

void NTag::Add(XStr name, XStr value)
{
    Tags.push_back({std::move(name), std::move(value), {}});
}

void NTag::AddValues(XStr name, XStrList values)
{
    // A single value keeps its line breaks, since there is nothing to separate.
    const bool hasSeveral = values.Count() > 1;
    if (hasSeveral)
        std::ranges::for_each(values, UseLineFeeds);
    Tags.push_back({std::move(name), values.Join(L"\r"), {}, hasSeveral});
}

// Joins the value to the first element of this name and moves the result to the end of the list.
// With "A" present, adding "B" gives "A\rB", or "B\rA" if first is set. If the field is missing or
// its text is empty, the value is simply added.
void NTag::AddValue(XStr name, XStr value, bool first)
{
    const STInternalTag *const present = Find(name);
    // The copy is needed because the removal below makes the pointer invalid.
    STInternalTag element = present ? *present : STInternalTag();
    RemoveByName(name);
    if (element.Value.IsEmpty())
        return Add(std::move(name), std::move(value));
    // If there are several values already, each "\r" is a separator and must stay.
    if (!element.HasSeveralValues)
        UseLineFeeds(element.Value);
    UseLineFeeds(value);
    element.Name = std::move(name);
    element.Value = first ? value + L"\r" + element.Value : element.Value + L"\r" + value;
    element.HasSeveralValues = true;
    Tags.push_back(std::move(element));
}

void NTag::AddData(XStr name, XMem bytes)
{
    Tags.push_back({std::move(name), {}, std::move(bytes)});
}

void NTag::AddBytes(XStr name, const void *bytes, size_t size)
{
    const auto *first = static_cast<const uint8_t *>(bytes);
    AddData(std::move(name), XMem(first, first + size));
}

// Changes only the text of an element that exists; its data and its mark for several values stay.
// Put replaces the whole element instead.
void NTag::SetValue(std::wstring_view name, std::wstring_view value)
{
    if (STInternalTag *element = Find(name))
        element->Value = value;
    else
        Add(name, value);
}

void NTag::Put(STInternalTag element)
{
    if (STInternalTag *present = Find(element.Name))
        *present = std::move(element);
    else
        Tags.push_back(std::move(element));
}

// With albumArtLoose, both names are reduced by AlbumArtCompareKey before they are compared. The
// pointer is valid only until elements are added or removed.
const STInternalTag *NTag::Find(std::wstring_view name, bool albumArtLoose) const
{
    const auto key = [albumArtLoose](std::wstring_view text) {
        return albumArtLoose ? AlbumArtCompareKey(text) : text;
    };
    const auto found = std::ranges::find_if(Tags, [&, wanted = key(name)](const STInternalTag &element) {
        return WStrEqualNoCase(key(element.Name), wanted);
    });
    return found == Tags.end() ? nullptr : &*found;
}

STInternalTag *NTag::Find(std::wstring_view name, bool albumArtLoose)
{
    // Casting const away is allowed, since this overload is only called on an object that is not
    // const.
    return const_cast<STInternalTag *>(std::as_const(*this).Find(name, albumArtLoose));
}

XStr NTag::GetValue(std::wstring_view name) const
{
    const STInternalTag *element = Find(name);
    return element ? element->Value : XStr();
}

XStr NTag::GetFirstValue(std::wstring_view name) const
{
    const XStr value = GetValue(name);
    // Without a separator, find returns npos and the whole text remains.
    return std::wstring_view(value).substr(0, value.Text().find(L'\r'));
}

bool NTag::IsCompilation() const
{
    return IsFlagSet(GetValue(L"Compilation"));
}

// Returns the number without leading zeros, so "01" becomes "1". An empty text or one of zeros
// only also gives "1", so a missing field counts as the first disc.
XStr NTag::DiscNumber() const
{
    XStr number, total;
    SplitNumberAndTotal(GetValue(L"Disc"), number, total);
    number.Trim();
    const size_t begin = number.Text().find_first_not_of(L'0');   // some programs write "01"
    return begin == std::wstring::npos ? XStr(L"1") : XStr(number.Text().substr(begin));
}

XStrList NTag::DescribeContents(const XStrList &checksums) const
{
    XStrList contents;
    if (FindAlbumArt(1))
        contents.Add(L"Album Art");
    if (Contains(L"_cdtoc"))
        contents.Add(L"CD TOC");
    contents.Append(checksums);
    // The list of checksums may name the CRC already, and it should not appear twice.
    if (Contains(L"_CRC") && !checksums.Find(L"CRC"))
        contents.Add(L"CRC");
    if (Contains(L"replaygain_track_gain") || Contains(L"replaygain_album_gain"))
        contents.Add(L"ReplayGain");
    return contents;
}

void NTag::RemoveAt(size_t index)
{
    if (index < Tags.size())
        Tags.erase(Tags.begin() + static_cast<std::ptrdiff_t>(index));
}

bool NTag::RemoveByName(std::wstring_view name)
{
    const XStr wanted = name;   // a copy, since name may belong to an element
    return std::erase_if(
               Tags, [&](const STInternalTag &element) { return WStrEqualNoCase(element.Name, wanted); }) > 0;
}

// Returns the value of the first element with this name but removes all of them. For album art,
// RemoveNumberedAlbumArt does the removal and the result is an empty text.
XStr NTag::TakeValue(std::wstring_view name)
{
    if (IsAlbumArtName(name)) {
        RemoveNumberedAlbumArt(name);
        return {};
    }
    XStr value = GetValue(name);
    RemoveByName(name);
    return value;
}

void NTag::RemoveInternal(int keepFlags)
{
    // Each flag saves one kind of name. With KeepCDTOC alone, "_cdtoc" stays and "_crc" goes; with
    // 0, every name that begins with "_" goes.
    std::erase_if(Tags, [keepFlags](const STInternalTag &element) {
        const std::wstring_view name = element.Name;
        return name.starts_with(L'_') &&
               !((keepFlags & KeepRiff) && XStr(name).StartsWith(L"_riff_", true)) &&
               !((keepFlags & KeepCDTOC) && WStrEqualNoCase(name, L"_cdtoc")) &&
               !((keepFlags & KeepAlbumArt) && IsAlbumArtName(name)) &&
               !((keepFlags & KeepCRC) && WStrEqualNoCase(name, L"_crc")) &&
               !((keepFlags & KeepID3Frames) && WStrEqualNoCase(name, L"_id3frames"));
    });
}

void NTag::RemoveDataElements()
{
    std::erase_if(Tags, [](const STInternalTag &element) { return !element.Data.empty(); });
}

void NTag::MergeFrom(const NTag &other, bool overwrite, bool albumArtLoose)
{
    // MergeMoveFrom empties the elements it takes, so it works on a copy.
    NTag copy = other;
    MergeMoveFrom(copy, overwrite, albumArtLoose);
}

// Moves elements from other into this tag. Those taken leave empty elements behind in other, and
// those refused because the name exists stay there unchanged.
void NTag::MergeMoveFrom(NTag &other, bool overwrite, bool albumArtLoose)
{
    const auto keyOf = [albumArtLoose](const STInternalTag &element) {
        return FoldCase(albumArtLoose ? AlbumArtCompareKey(element.Name) : std::wstring_view(element.Name))
            .Text();
    };
    // The index saves a search through the list for each element.
    std::unordered_map<std::wstring, size_t> places;   // of the first element with each name
    for (size_t i = 0; i < Tags.size(); i++)
        places.try_emplace(keyOf(Tags[i]), i);
    for (STInternalTag &element : other.Tags) {
        // A new name gets the index that push_back is about to fill. So if other has a name twice,
        // its second element meets the first one here: it is refused, or replaces it if overwrite
        // is set.
        const auto [place, isNew] = places.try_emplace(keyOf(element), Tags.size());
        if (isNew)
            Tags.push_back(std::exchange(element, {}));
        else if (overwrite)
            Tags[place->second] = std::exchange(element, {});
    }
}

XStr NTag::ToDebugText() const
{
    XStrList lines;
    for (const STInternalTag &element : Tags) {
        // Long data is cut to 100 bytes. An element without data gives 0, and its text is shown
        // instead.
        const size_t shown = std::min<size_t>(element.Data.size(), 100);
        lines.Add(element.Name + L": " +
                  (shown ? HexDumpText(element.Data.data(), shown, L"[DATA]") : element.Value));
    }
    return lines.Join(L"\r\n");
}

XStr HexDumpText(const void *bytes, size_t count, std::wstring_view label)
{
    XStr text = XStr(L"  ") + label;
    for (size_t i = 0; i < count; i++)
        text += XStr(L" ") + XStr::Hex(static_cast<const uint8_t *>(bytes)[i], 2);
    return text;
}
