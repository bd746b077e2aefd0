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
    // Returns the folders among them that were made in a watched one, or moved there.
    std::vector<std::string> TakeChanges();

private:
    int descriptor_;
    std::map<int, std::string> folders_;   // by their watch descriptors
};
