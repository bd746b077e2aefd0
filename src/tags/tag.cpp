#include "tags/tag.h"

#include <algorithm>
#include <utility>

namespace
{

constexpr std::wstring_view AlbumArtPrefix = L"_albumart_";
constexpr std::wstring_view DescriptionMark = L"<subdesc>";

bool StartsWithNoCase(std::wstring_view text, std::wstring_view prefix)
{
    return WStrEqualNoCase(text.substr(0, prefix.size()), prefix);
}

bool IsAlbumArt(std::wstring_view name)
{
    return StartsWithNoCase(name, AlbumArtPrefix);
}

bool IsDigit(wchar_t c)
{
    return c >= L'0' && c <= L'9';
}

// Whether a picture's name begins with that text, which may end in a number: 1 is not the start of 12.
bool HasPictureNumber(std::wstring_view name, std::wstring_view start)
{
    return StartsWithNoCase(name, start) &&
           !(IsDigit(start.back()) && name.size() > start.size() && IsDigit(name[start.size()]));
}

std::wstring_view WithoutDescription(std::wstring_view name)
{
    return IsAlbumArt(name) ? name.substr(0, name.find(DescriptionMark)) : name;
}

}   // namespace

void NTag::Add(XStr name, XStr value)
{
    Tags.push_back({std::move(name), std::move(value), {}});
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

void NTag::AddAlbumArt(int type, std::wstring_view description, XMem bytes)
{
    const auto isPicture = [](const STInternalTag &element) { return IsAlbumArt(element.Name); };
    const int number = static_cast<int>(std::ranges::count_if(Tags, isPicture)) + 1;
    const XStr typeText = AlbumArtTypeSuffix(type).Mid(2);
    if (typeText.IsEmpty() && description.empty())
        AddData(XStr(AlbumArtPrefix) + XStr::FromInt64(number), std::move(bytes));
    else
        AddData(MakeAlbumArtName(number, typeText, description), std::move(bytes));
}

const STInternalTag *NTag::Find(std::wstring_view name, bool albumArtLoose) const
{
    const auto key = [albumArtLoose](std::wstring_view text) {
        return albumArtLoose ? WithoutDescription(text) : text;
    };
    const auto found = std::ranges::find_if(Tags, [&, wanted = key(name)](const STInternalTag &element) {
        return WStrEqualNoCase(key(element.Name), wanted);
    });
    return found == Tags.end() ? nullptr : &*found;
}

STInternalTag *NTag::Find(std::wstring_view name, bool albumArtLoose)
{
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
    return std::wstring_view(value).substr(0, value.Text().find(L'\r'));
}

bool NTag::IsCompilation() const
{
    const XStr value = GetValue(L"Compilation");
    return value.ToInt64() != 0 || value.Equals(L"yes", true) || value.Equals(L"true", true);
}

const STInternalTag *NTag::FindAlbumArt(int number, XStr *typeText, XStr *description) const
{
    const XStr start = XStr(AlbumArtPrefix) + XStr::FromInt64(number);
    const auto found = std::ranges::find_if(
        Tags, [&](const STInternalTag &element) { return HasPictureNumber(element.Name, start); });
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
    return const_cast<STInternalTag *>(std::as_const(*this).FindAlbumArt(number, typeText, description));
}

XStrList NTag::DescribeContents(const XStrList &checksums) const
{
    XStrList contents;
    if (FindAlbumArt(1))
        contents.Add(L"Album Art");
    if (Contains(L"_cdtoc"))
        contents.Add(L"CD TOC");
    contents.Append(checksums);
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
    const XStr wanted = name;   // the caller's text may be that of an element
    return std::erase_if(
               Tags, [&](const STInternalTag &element) { return WStrEqualNoCase(element.Name, wanted); }) > 0;
}

XStr NTag::TakeValue(std::wstring_view name)
{
    if (!IsAlbumArt(name)) {
        XStr value = GetValue(name);
        RemoveByName(name);
        return value;
    }
    const std::wstring_view numbered = name.substr(0, name.find(L'_', AlbumArtPrefix.size()));
    const auto found = std::ranges::find_if(
        Tags, [&](const STInternalTag &element) { return HasPictureNumber(element.Name, numbered); });
    if (found != Tags.end())
        Tags.erase(found);
    return {};
}

void NTag::RemoveInternal(int keepFlags)
{
    std::erase_if(Tags, [keepFlags](const STInternalTag &element) {
        const std::wstring_view name = element.Name;
        return name.starts_with(L'_') && !((keepFlags & KeepRiff) && StartsWithNoCase(name, L"_riff_")) &&
               !((keepFlags & KeepCDTOC) && WStrEqualNoCase(name, L"_cdtoc")) &&
               !((keepFlags & KeepAlbumArt) && IsAlbumArt(name)) &&
               !((keepFlags & KeepCRC) && WStrEqualNoCase(name, L"_crc"));
    });
}

void NTag::RemoveDataElements()
{
    std::erase_if(Tags, [](const STInternalTag &element) { return !element.Data.empty(); });
}

bool NTag::RemoveAlbumArt(std::wstring_view typeText, std::wstring_view description)
{
    std::vector<STInternalTag> kept;
    bool dropped = false;
    for (const STInternalTag &element : Tags) {
        if (!IsAlbumArt(element.Name))
            continue;
        XStr type, text;
        SplitAlbumArtName(element.Name, type, text);
        if (WStrEqual(type, typeText) && (description.empty() || WStrEqual(text, description)))
            dropped = true;
        else
            kept.push_back(
                {MakeAlbumArtName(static_cast<int>(kept.size()) + 1, type, text), {}, element.Data});
    }
    if (!dropped)
        return false;
    RemoveInternal(~KeepAlbumArt);
    std::ranges::move(kept, std::back_inserter(Tags));
    return true;
}

void NTag::MergeFrom(const NTag &other, bool overwrite, bool albumArtLoose)
{
    NTag copy = other;
    MergeMoveFrom(copy, overwrite, albumArtLoose);
}

void NTag::MergeMoveFrom(NTag &other, bool overwrite, bool albumArtLoose)
{
    for (STInternalTag &element : other.Tags) {
        STInternalTag *present = Find(element.Name, albumArtLoose);
        if (!present)
            Tags.push_back(std::exchange(element, {}));
        else if (overwrite)
            *present = std::exchange(element, {});
    }
}

XStr NTag::ToDebugText() const
{
    XStrList lines;
    for (const STInternalTag &element : Tags) {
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

// Pictures

// The picture types of ID3v2, from 1 on.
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
    const size_t underscore = name.find(L'_', AlbumArtPrefix.size());
    if (underscore == name.npos)
        return;
    const std::wstring_view type = name.substr(underscore + 1);
    const size_t mark = type.find(DescriptionMark);
    if (mark != type.npos)
        description = type.substr(mark + DescriptionMark.size());
    typeText = type.substr(0, mark);
}

XStr MakeAlbumArtName(int number, std::wstring_view typeText, std::wstring_view description)
{
    XStr name = XStr(AlbumArtPrefix) + XStr::FromInt64(number) + L"_" + typeText;
    if (!description.empty())
        name += XStr(DescriptionMark) + description;
    return name;
}

XStr AlbumArtTypeSuffix(int type)
{
    return type >= 1 && type <= 20 ? L"_" + XStr(AlbumArtTypes[type - 1]) : XStr();
}

int AlbumArtTypeFromName(std::wstring_view typeText)
{
    constexpr int FrontCover = 3;
    const auto found = std::ranges::find_if(
        AlbumArtTypes, [typeText](std::wstring_view type) { return WStrEqualNoCase(type, typeText); });
    return found == std::end(AlbumArtTypes) ? FrontCover : static_cast<int>(found - AlbumArtTypes) + 1;
}

// Track and disc numbers

void ParseNumberAndTotal(std::wstring_view text, int64_t &number, int64_t &total)
{
    XStr numberText, totalText;
    SplitNumberAndTotal(text, numberText, totalText);
    number = numberText.ToInt64();
    total = totalText.ToInt64();
}

void SplitNumberAndTotal(std::wstring_view text, XStr &numberText, XStr &totalText)
{
    const size_t slash = text.find(L'/');
    XStr total = slash == text.npos ? std::wstring_view() : text.substr(slash + 1);
    total.Trim();
    numberText = text.substr(0, slash);
    totalText = std::move(total);
}

XStr FormatNumberAndTotal(const NTag &tag, std::wstring_view name)
{
    int64_t number, total;
    ParseNumberAndTotal(tag.GetValue(name), number, total);
    if (number == 0)
        return {};
    const auto twoDigits = [](int64_t value) {
        const XStr digits = XStr::FromInt64(value);
        return digits.Length() == 1 ? L"0" + digits : digits;
    };
    return total == 0 ? twoDigits(number) : twoDigits(number) + L"/" + twoDigits(total);
}

// What is special about some fields

static constexpr const wchar_t *SortTagPairs[][2] = {
    {L"title", L"title sort"},        {L"artist", L"artist sort"},    {L"album artist", L"album artist sort"},
    {L"album", L"album sort"},        {L"soloists", L"soloistssort"}, {L"composer", L"composersort"},
    {L"conductor", L"conductorsort"},
};

int SortTagPairCount()
{
    return static_cast<int>(std::size(SortTagPairs));
}

const wchar_t *SortTagPairName(int index)
{
    return SortTagPairs[index][0];
}

const wchar_t *SortTagPairSortName(int index)
{
    return SortTagPairs[index][1];
}

bool IsSingleValueTagField(std::wstring_view name)
{
    // clang-format off
    static constexpr std::wstring_view fields[] = {
        L"album", L"album sort", L"subtitle", L"set subtitle", L"encoded by", L"label",
        L"encoder settings", L"tempo", L"source", L"initial key", L"contact", L"copyright", L"title",
        L"comment", L"title sort", L"length", L"year", L"original release year", L"release date",
        L"recording dates", L"description", L"cuesheet", L"eaclog",
    };
    // clang-format on
    return XStr(name).Contains(L"lyrics", true) ||
           std::ranges::any_of(fields,
                               [name](std::wstring_view field) { return WStrEqualNoCase(field, name); });
}
