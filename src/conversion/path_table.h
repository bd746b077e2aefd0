#pragma once

#include "core/files/file_numbers.h"
#include "core/files/paths.h"

#include <vector>

// Maps paths to values. Paths are equal if they lead to the same file through symbolic links, or differ only
// in case on a file system that ignores case. Hard links to one file are different paths.
class PathTable
{
public:
    explicit PathTable(FileNumbers &numbers) : numbers_(numbers) {}

    size_t *Find(const XStr &path)
    {
        for (auto &[other, value] : paths_[numbers_.Of(path)])
            // A file that doesn't exist yet has no hard links.
            if (!FileExists(path) || MakeAbsolutePath(other).Equals(MakeAbsolutePath(path), true))
                return &value;
        return nullptr;
    }
    // Returns false if the table already has an equal path.
    bool Add(const XStr &path, size_t value = 0)
    {
        if (Find(path))
            return false;
        paths_[numbers_.Of(path)].emplace_back(path, value);
        return true;
    }

private:
    FileNumbers &numbers_;
    std::map<size_t, std::vector<std::pair<XStr, size_t>>> paths_;
};
