#pragma once

#include "core/memory.h"
#include "core/text/string_list.h"

#include <optional>

// A folder that the user chose. A folder on a removable volume is found again at any mount point.
class ZKTLocationDescriptor
{
public:
    static ZKTLocationDescriptor withURL(std::wstring_view folder);
    static ZKTLocationDescriptor root() { return withURL(L"/"); }
    static ZKTLocationDescriptor withDefaultFolder();   // the user's music folder
    static ZKTLocationDescriptor withBookmark(const XMem &bookmark, std::wstring_view friendlyName,
                                              std::wstring_view lastKnownURL);
    // A list of recent folders contains only their paths. A second list has the bookmarks of those whose path
    // is not enough.
    static ZKTLocationDescriptor withRecentFolder(std::wstring_view folder, const XStrList &bookmarks);
    void updateIn(XStrList &bookmarks) const;   // adds, replaces or removes that of this folder

    const XStr &url() const { return url_; }   // no trailing "/"; the last known path until it is resolved
    const XStr &friendlyName() const { return friendlyName_; }
    bool resolved() const { return resolved_; }
    XMem bookmark() const;   // stored in the settings
    // Returns false if the path alone is not enough to find the folder again.
    bool canStoreAsURL() const;

    // Both return whether the folder is accessible. After a failure, they don't try again for a minute.
    bool resolve() { return resolve(false); }
    bool resolveAndMount() { return resolve(true); }
    // Returns false also while the disk that belongs there is not mounted.
    bool isReachable();
    bool isWriteProtected() const;   // its disk, as by the switch of a memory card
    // Returns whether the disk is missing, and another one is mounted in its place: for example, the same
    // memory card after it was formatted again.
    bool isOnOtherDisk();
    // Explains why a folder that is not reachable can't be used, and what to do.
    XStr missingDiskAdvice();
    // Call it when the user has chosen the folder by its path: the disk that is mounted there now is meant.
    void acceptOtherDisk();
    // Creates the folder and checks that files can be written to it. Returns false with errno on failure.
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
