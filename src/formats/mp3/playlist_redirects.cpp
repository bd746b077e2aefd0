/*
 * Replaces a web playlist in "input" by the stream that it leads to. Each round peeks at the
 * content, parses it and reopens the same object with the first entry, until the content is no
 * playlist any more.
 */
#include "formats/mp3/playlist_redirects.h"

#include "net/media_types.h"
#include "tags/playlists/m3u.h"
#include "tags/playlists/pls.h"

// Three playlists are followed and a fourth is an error, which also ends a chain of playlists that
// name each other.
constexpr int MaxPlaylists = 3;
constexpr size_t MaxPlaylistSize = 16384;

// Returns the whole input, or nothing if it is too large for a playlist. The input can still be read from its
// start.
static XMem PeekWhole(XMediaFile &input)
{
    XMem bytes;
    // Reads up to one byte more than allowed: 16384 bytes are accepted, while byte 16385 shows
    // that the input is too large. An endless radio stream thus stops here, too.
    for (uint8_t byte; bytes.size() <= MaxPlaylistSize && input.ReadAt(std::ssize(bytes), &byte, 1);)
        bytes.push_back(byte);
    return bytes.size() <= MaxPlaylistSize ? bytes : XMem();
}

PlaylistOutcome FollowPlaylists(XMediaFile &input, const STNStdReport &report)
{
    const auto fail = [&report](const XStr &message) {
        StdReportError(message, report, "Open");
        return PlaylistOutcome::Failed;
    };
    for (int followed = 0;; ++followed) {
        const XStr url = input.Source();
        const PlaylistKind kind =
            input.IsRemote() ? GetPlaylistKind(url, input.ContentType()) : PlaylistKind::None;
        const XMem bytes = kind == PlaylistKind::None ? XMem() : PeekWhole(input);
        // This must come before parsing, because an HLS playlist is also valid M3U and its first
        // segment would be taken for the stream.
        if (std::string(bytes.begin(), bytes.end()).find("#EXT-X-") != std::string::npos)
            return PlaylistOutcome::Segmented;
        Playlist entries;
        if (!(kind == PlaylistKind::PLS ? PlsReadFromMemory(entries, bytes, url)
                                        : ReadM3UPlaylist(entries, bytes, false, url)) ||
            entries.empty())
            return followed ? PlaylistOutcome::Followed : PlaylistOutcome::NoPlaylist;

        if (followed == MaxPlaylists)
            return fail(L"Too many playlist redirects!");
        const XStr entry = entries.front().GetValue(L"filename");
        if (!XMediaFile::IsURL(entry))
            return fail(L"The playlist '" + url + L"' names no address.");
        StdReportDebug(L"\r\nFollowing playlist redirect\r\n", report);
        if (!input.Open(entry))
            return fail(input.DescribeOpenFailure());
    }
}
