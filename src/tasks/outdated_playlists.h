#pragma once

#include "core/text/string_list.h"

#include <vector>

struct OutdatedPlaylist {
    XStr Path;
    size_t MovedFiles;   // that it names by their old paths
};

// Finds the playlists and CUE sheets that name moved files by their old paths. They are searched in the old
// folders and those above them, and below the music folder if files of it were moved.
std::vector<OutdatedPlaylist> FindOutdatedPlaylists(const XStrList &oldPaths, const XStr &musicFolder);
