#pragma once

#include "cdrip/disc/track.h"
#include "platform/descriptor_owners.h"

#include <filesystem>
#include <map>

// Follows the folders of a rip if the user renames them while it is running.
class RipFolders
{
public:
    void Watch(const XStr &folder);   // does nothing if it can't be opened
    // Changes the paths of a track's files whose folders have new names. No encoder may be writing them.
    void Update(STCDTrack &track) const;

private:
    struct Folder {
        clFD Descriptor;
        std::filesystem::path Path;   // without symbolic links
    };

    void Update(XStr &path) const;

    std::map<XStr, Folder> folders_;
};
