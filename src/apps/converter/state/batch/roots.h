#pragma once

#include "core/text/string_list.h"

// An entry of the folder tree's top level: a folder, or a group of mount points.
struct FolderRoot {
    enum class Kind { Favourite, Music, Home, Volumes, Network, Added };

    Kind kind;
    XStr name;
    XStrList folders;   // the one that it is, or those of the group

    bool isGroup() const { return kind == Kind::Volumes || kind == Kind::Network; }
    void findMounts();   // anew, for a group

    static FolderRoot forFolder(Kind kind, const XStr &path);
};

// The favourites, the music folder, the home, the volumes and, when there are any, the network shares.
std::vector<FolderRoot> standardRoots(const XStrList &favourites);
// Absolute, without "." and ".." and without a "/" at its end.
XStr normalFolderPath(const XStr &path);
