/*
 * Classifies a remote file by the extension in its URL path or by its content type, ignoring case.
 */
#include "net/media_types.h"

#include "core/files/paths.h"
#include "net/url.h"

XStr GetURLExtension(std::wstring_view url)
{
    KL::urlParts parts;
    KL::parseURL(parts, PathToOS(url));
    // Dropping the query first makes "/list.pls?next=a.mp3" yield ".pls".
    return GetFileExtension(PathFromOS(KL::splitPathQuery(parts).first));
}

PlaylistKind GetPlaylistKind(std::wstring_view url, const XStr &contentType)
{
    using enum PlaylistKind;
    static constexpr std::pair<const wchar_t *, PlaylistKind> signs[] = {
        {L".pls", PLS},
        {L".m3u", M3U},
        {L"audio/x-scpls", PLS},
        {L"audio/scpls", PLS},
        {L"application/x-mpegurl", M3U},
        {L"application/mpegurl", M3U},
        {L"audio/x-mpegurl", M3U},
        {L"audio/mpegurl", M3U},
    };
    const XStr extension = GetURLExtension(url);
    // The first matching row wins, so ".m3u" served as "audio/x-scpls" is M3U. Signs must match
    // whole: ".m3u8" needs a listed content type.
    for (const auto &[sign, kind] : signs)
        if (extension.Equals(sign, true) || contentType.Equals(sign, true))
            return kind;
    return None;
}
