#pragma once

#include "core/files/files.h"

#include <map>

// Numbers files: all paths to the same file have the same number, through whatever links and in whatever case
// they lead there. A path without a file has a number of its own.
class FileNumbers
{
public:
    size_t Of(const XStr &path)
    {
        const auto [known, isNew] = byPath_.emplace(PathToOS(path), byPath_.size());
        if (const auto file = isNew ? GetFileIdentity(path) : std::nullopt)
            known->second = byIdentity_.emplace(*file, known->second).first->second;
        return known->second;
    }

private:
    std::map<std::string, size_t> byPath_;
    std::map<FileIdentity, size_t> byIdentity_;
};
