#pragma once

#include "core/memory.h"
#include "core/text/text.h"

#include <optional>

// A folder that the user chose. On a volume that comes and goes it is found again wherever that is mounted.
class ZKTLocationDescriptor
{
public:
    static ZKTLocationDescriptor withURL(std::wstring_view folder);
    static ZKTLocationDescriptor root() { return withURL(L"/"); }
    static ZKTLocationDescriptor withDefaultFolder();   // the user's music
    static ZKTLocationDescriptor withBookmark(const XMem &bookmark, std::wstring_view friendlyName,
                                              std::wstring_view lastKnownURL);

    const XStr &url() const { return url_; }   // the last known one until it is resolved; no "/" at its end
    const XStr &friendlyName() const { return friendlyName_; }
    bool resolved() const { return resolved_; }
    XMem bookmark() const;   // what the settings keep
    // False for folders that a path alone will not find again.
    bool canStoreAsURL() const;

    // Both answer whether the folder can be reached. After a failure they don't try again for a minute.
    bool resolve() { return resolve(false); }
    bool resolveAndMount() { return resolve(true); }
    // Makes the folder and proves that it can be written. False with errno.
    bool prepareFolder();

    bool operator==(const ZKTLocationDescriptor &other) const;

private:
    bool resolve(bool mount);

    XMem bookmark_;
    XStr url_;
    XStr friendlyName_;
    bool resolved_ = true;
    std::optional<uint32_t> failedAt_;
};
