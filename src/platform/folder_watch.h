#pragma once

#include <map>
#include <string>
#include <vector>

// Reports changes to the entries of folders, using inotify.
class FolderWatch
{
public:
    FolderWatch();
    ~FolderWatch();
    FolderWatch(const FolderWatch &) = delete;
    FolderWatch &operator=(const FolderWatch &) = delete;

    // Returns false if the folder can't be watched or is watched already.
    bool Add(const std::string &folder);
    int Descriptor() const { return descriptor_; }   // readable while there are unread changes
    // Reads all changes. Returns the new folders, including those that were moved into a watched folder.
    std::vector<std::string> TakeChanges();

private:
    int descriptor_;
    std::map<int, std::string> folders_;   // by watch descriptor
};
