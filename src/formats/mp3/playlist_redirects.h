#pragma once

#include "core/report.h"
#include "net/media_file.h"

enum class PlaylistOutcome {
    NoPlaylist,
    Followed,
    Segmented,   // the input is an HLS playlist, whose entries are parts of one stream
    Failed,      // an error was reported
};

// Radio stations publish PLS or M3U playlists with the address of their stream. If the input is such a
// playlist on the web, this function reopens it with the first entry, which may be a playlist again.
PlaylistOutcome FollowPlaylists(XMediaFile &input, const STNStdReport &report);
