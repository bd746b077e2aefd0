#pragma once

#include "core/memory.h"
#include "images/image_info.h"

#include <memory>

// An encoded picture. Its bytes lie in a temporary file, since the files of a collection can have gigabytes
// of pictures. If there is no space, they stay in memory.
class StoredPicture
{
public:
    StoredPicture(XMem bytes, size_t hash);
    ~StoredPicture();
    StoredPicture(const StoredPicture &) = delete;
    StoredPicture &operator=(const StoredPicture &) = delete;

    XMem Load() const;
    size_t Size() const { return size_; }
    size_t Hash() const { return hash_; }
    const XImageInfo &Info() const { return info_; }

private:
    const XImageInfo info_;
    const size_t size_, hash_;
    int64_t position_ = -1;   // in the temporary file
    XMem bytes_;              // empty if they are in the file
};

// Returns the existing copy of these bytes if there is one, so that a cover that many files share is stored
// once.
std::shared_ptr<const StoredPicture> StorePicture(XMem bytes);
