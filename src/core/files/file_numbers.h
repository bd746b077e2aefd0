#pragma once

#include "core/files/files.h"

#include <filesystem>
#include <map>

bool IsSameFile(std::wstring_view a, std::wstring_view b);   // also compares files that don't exist yet

// Gives each file a number. All paths to the same file have the same number, even if they lead through links,
// or differ in case on a file system that ignores case. Files that don't exist yet have numbers, too.
class FileNumbers
{
public:
    size_t Of(std::wstring_view path);

private:
    using FolderEntry =
        std::pair<size_t, std::wstring>;   // the folder's number and the name with its case folded

    size_t OfAbsolute(const std::string &path);
    size_t OfFolderEntry(const std::filesystem::path &path, size_t newNumber);

    std::map<std::string, size_t> byPath_;
    std::map<FileIdentity, size_t> byIdentity_;
    std::map<FolderEntry, std::map<std::string, size_t>> byFolderEntry_;   // then by exact name
    std::map<size_t, bool> ignoresCase_;                                   // by folder, as far as it is known
};
