#pragma once

#include "core/files/file_numbers.h"
#include "core/files/paths.h"
#include "core/text/letter_case.h"

#include <map>

// Maps paths to values. Paths are equal if they lead to the same file through symbolic links, or differ only
// in case on a file system that ignores case. Hard links to one file are different paths.
class PathTable
{
public:
    explicit PathTable(FileNumbers &numbers) : numbers_(numbers) {}

    size_t *Find(const XStr &path)
    {
        std::map<XStr, size_t> &links = links_[numbers_.Of(path)];
        // A file that doesn't exist yet has no hard links.
        const auto found = FileExists(path) ? links.find(KeyOf(path)) : links.begin();
        return found == links.end() ? nullptr : &found->second;
    }
    // Returns false if the table already has an equal path.
    bool Add(const XStr &path, size_t value = 0)
    {
        return !Find(path) && links_[numbers_.Of(path)].emplace(KeyOf(path), value).second;
    }

private:
    static XStr KeyOf(const XStr &path) { return FoldCase(MakeAbsolutePath(path)); }

    FileNumbers &numbers_;
    std::map<size_t, std::map<XStr, size_t>> links_;   // by the number of their file
};
