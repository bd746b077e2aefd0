#pragma once

#include "core/text/string_list.h"

// An entry at the top level of the folder tree: a folder, or a group of mount points.
struct FolderRoot {
    enum class Kind { Favourite, Music, Home, Volumes, Network, Added };

    Kind kind;
    XStr name;
    XStrList folders;   // the folder itself, or the members of the group

    bool isGroup() const { return kind == Kind::Volumes || kind == Kind::Network; }
    void findMounts();   // updates the members of a group

    static FolderRoot forFolder(Kind kind, const XStr &path);
};

// The favourites, the music folder, the home folder, the volumes and, if there are any, the network shares.
std::vector<FolderRoot> standardRoots(const XStrList &favourites);
// Returns an absolute path without ".", ".." and a trailing "/".
XStr normalizeFolderPath(const XStr &path);
