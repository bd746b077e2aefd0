#pragma once

#include "cdrip/disc/track.h"
#include "platform/descriptor_owners.h"

#include <filesystem>
#include <map>

// Returns what stays the same when the folder is renamed; empty if its disk has no such number.
XStr GetFolderNumber(const XStr &folder);

// Follows the folders of a rip if the user renames them while it is running.
class RipFolders
{
public:
    void Watch(const XStr &folder);   // does nothing if it can't be opened
    // After the rip was killed: watches the folder of this file if it was renamed, but not moved, since then.
    void WatchRenamed(const XStr &temporaryName, const XStr &folderNumber);
    // Changes the paths of a track's files whose folders have new names. No encoder may be writing them.
    void Update(STCDTrack &track) const;
    void Update(STTrackEncoder &output) const;

private:
    struct Folder {
        clFD Descriptor;
        std::filesystem::path Path;   // during the rip, without symbolic links
    };

    void Update(XStr &path) const;

    std::map<XStr, Folder> folders_;
};
