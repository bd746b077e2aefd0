#pragma once

#include <map>
#include <string>
#include <vector>

// Tells of changes to the entries of folders, through inotify.
class FolderWatch
{
public:
    FolderWatch();
    ~FolderWatch();
    FolderWatch(const FolderWatch &) = delete;
    FolderWatch &operator=(const FolderWatch &) = delete;

    bool Add(const std::string &folder);             // false when it can't be watched, or is already
    int Descriptor() const { return descriptor_; }   // readable while there are changes to take

    struct Changes {
        bool Any = false;
        std::vector<std::string> NewFolders;   // made in a watched folder, or moved there
    };
    Changes TakeChanges();

private:
    int descriptor_;
    std::map<int, std::string> folders_;   // by their watch descriptors
};
