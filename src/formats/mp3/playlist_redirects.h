#pragma once

#include "core/report.h"
#include "net/media_file.h"

enum class PlaylistOutcome {
    NoPlaylist,
    Followed,
    Segmented,   // the input is an HLS playlist, whose entries are pieces of one stream
    Failed,      // and reported
};

// Radio stations publish a PLS or M3U playlist that names their stream. While the input is such a list on the
// web, it is opened anew on the first entry.
PlaylistOutcome FollowPlaylists(XMediaFile &input, const STNStdReport &report);
