#pragma once

#include "core/text/string_list.h"

#include <map>
#include <vector>

struct OutdatedPlaylist {
    XStr Path;
    size_t MissingFiles;   // that it still names
};

// Finds the playlists and CUE sheets that name files which were moved or deleted. They are searched in the
// old folders and those above them, in the music folders that contained such files, and in the folders beside
// these, where only the upper part of a large tree is searched.
std::vector<OutdatedPlaylist> FindOutdatedPlaylists(const XStrList &oldPaths,
                                                    const XStrList &musicFolders = {});

// Gives the entries of moved files their new paths in the playlists that FindOutdatedPlaylists finds. The
// rest of a playlist stays as it is. Returns those that could not be changed, such as CUE sheets. A playlist
// can be moved along if all its files have left its folder for the same new one, where its name is free.
std::vector<OutdatedPlaylist> UpdatePlaylists(const std::map<XStr, XStr> &newPaths,
                                              const XStrList &musicFolders = {}, bool moveAlong = false);
