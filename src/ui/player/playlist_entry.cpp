/*
 * Turns a file's tags, length and cover into the values that the player shows. entryWithURL fills
 * them once through a decoder, and infoDuration formats the length when it is asked for.
 */
#include "ui/player/playlist_entry.h"

#include "core/files/paths.h"
#include "core/text/number_format.h"
#include "engine/module_lookup.h"
#include "tags/artwork.h"
#include "ui/artwork/images.h"
#include "ui/models/text.h"

#include <cmath>

std::optional<FWPlaylistEntry> FWPlaylistEntry::entryWithURL(const XStr &url)
{
    STDecoderOpenRequest request;
    request.FileName = url;
    request.Flags = STDecoderOpenRequest::AudioInfo | STDecoderOpenRequest::IDTags;
    // The decoder lives no longer than this statement, so the tag data and the length are taken
    // from the request afterwards.
    if (clQxDecoder decoder; LoadDecoderForFile(url, decoder, {}) && !decoder.Open(request))
        return std::nullopt;
    NTag tags;
    tags.FromRaw(request.TagData);
    const auto text = [&](const wchar_t *name, const XStr &defaultText) {
        const XStr value = tags.GetValue(name);
        // Two values A and B separated by a carriage return become "A; B".
        return toQ(value.IsEmpty() ? defaultText : value).replace('\r', "; ");
    };

    FWPlaylistEntry entry{url};
    entry.title = text(L"title", GetFileName(url));
    entry.artist = text(L"artist", L"unknown artist");
    entry.album = text(L"album", L"unknown album");
    entry.duration = static_cast<double>(request.Info.Lengthmsec) / 1000;
    if (const STInternalTag *art = FindCover(tags))
        entry.image = KLLoadImageFitting(art->Data);
    return entry;
}

QString FWPlaylistEntry::infoDuration() const
{
    // 2.5 seconds are passed on as 2500 milliseconds, rounded so that a binary fraction doesn't
    // lose one.
    const QString clock = toQ(FormatDuration(std::llround(duration * 1000), 1));
    return info.isEmpty() ? clock : info + ", " + clock;
}
