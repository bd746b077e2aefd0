#pragma once

#include "platform/descriptor_owners.h"

#include <map>
#include <string>
#include <vector>

// Reports changes to the entries of folders, using inotify.
class FolderWatch
{
public:
    FolderWatch();

    // Returns false if the folder can't be watched or is watched already.
    bool Add(const std::string &folder);
    int Descriptor() const { return queue_.fd(); }   // readable while there are unread changes
    // Reads the next changes, after which there may be more. Returns the new folders, including those that
    // were moved into a watched folder.
    std::vector<std::string> TakeChanges();

private:
    clFD queue_;
    std::map<int, std::string> folders_;   // by watch descriptor
};
