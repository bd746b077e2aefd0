#pragma once

#include "core/files/files.h"

#include <filesystem>
#include <map>

// Numbers files: all paths to the same file have the same number, through whatever links and in whatever case
// they lead there. That holds for files that are still to be written, too.
class FileNumbers
{
public:
    size_t Of(std::wstring_view path);

private:
    using FolderEntry = std::pair<size_t, std::wstring>;   // the folder's number, the name in upper case

    size_t OfAbsolute(const std::string &path);
    size_t OfFolderEntry(const std::filesystem::path &path, size_t newNumber);

    std::map<std::string, size_t> byPath_;
    std::map<FileIdentity, size_t> byIdentity_;
    std::map<FolderEntry, std::map<std::string, size_t>> byFolderEntry_;   // and by the exact name
    std::map<size_t, bool> ignoringFolders_;                               // those that were asked
};
