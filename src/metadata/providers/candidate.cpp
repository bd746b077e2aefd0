/*
 * Turns text and numbers from providers into clean tag fields; providers fill the tags of the
 * tracks with AddField and then call AddAlbumFields to spread the fields of the album.
 */
#include "metadata/providers/candidate.h"

#include <algorithm>

XStr CleanText(std::wstring_view text)
{
    constexpr size_t maxLength = 1000;
    XStr clean;
    for (const wchar_t c : text.substr(0, maxLength)) {
        const bool isControl = c < L' ' || (c >= 0x7F && c < 0xA0);
        const bool isSurrogate = c >= 0xD800 && c <= 0xDFFF;   // paths use these for invalid bytes
        clean += isControl ? L' ' : isSurrogate ? L'\uFFFD' : c;
    }
    clean.Trim();
    return clean;
}

XStr TextOf(const XJSON::Object &object, std::wstring_view member)
{
    return CleanText(object.Get(member).AsString());
}

int NumberOf(const XJSON::Object &object, std::wstring_view member)
{
    const double number = object.Get(member).AsNumber();
    // The upper bound keeps the cast within int. Fractions are cut off, so 0.5 gives 0, and NaN
    // fails both comparisons.
    return number > 0 && number < 1e9 ? static_cast<int>(number) : 0;
}

void AddField(NTag &tag, const wchar_t *name, std::wstring_view value)
{
    if (XStr clean = CleanText(value); !clean.IsEmpty())
        tag.Add(name, std::move(clean));
}

XStr YearOf(const XStr &date)
{
    // "0000" and "99" are below 1000 and give an empty text, which AddField skips.
    const int64_t year = date.Left(4).ToInt64();
    return year >= 1000 ? XStr::FromInt64(year) : XStr();
}

void AddAlbumFields(TrackTags &tracks, NTag album)
{
    const XStr artist = album.GetValue(L"Album Artist");
    if (IsVariousArtists(artist)) {
        album.SetValue(L"Album Artist", L"Various Artists");
        album.Add(L"Compilation", L"1");
    } else {
        // The merge below gives this to tracks without an artist of their own.
        AddField(album, L"Artist", artist);
    }
    for (NTag &track : tracks)
        track.MergeFrom(album, false);
}
