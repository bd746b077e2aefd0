#include "core/files/file_numbers.h"

#include "core/files/files.h"
#include "core/files/placement_steps.h"
#include "core/text/letter_case.h"
#include "platform/descriptor_owners.h"

#include <algorithm>
#include <filesystem>

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace
{

std::string SwapCase(std::string name)
{
    for (char &letter : name)
        if ((letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z'))
            letter ^= 'a' ^ 'A';
    return name;
}

// On ext4 this flag is the only way to find out about an empty folder.
bool HasCasefoldFlag(const fs::path &folder)
{
    const clFD opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    int flags = 0;
    return ioctl(opened.fd(), FS_IOC_GETFLAGS, &flags) == 0 && (flags & FS_CASEFOLD_FL);
}

bool Exists(const fs::path &path)
{
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

bool IsListed(const fs::path &folder, const std::string &name)
{
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (entry->path().filename() == name)
            return true;
    return false;
}

// Returns whether files are also found by names that differ in case; nothing if no file in the folder allows
// the test.
std::optional<bool> FindsOtherCase(const fs::path &folder)
{
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        const std::string name = entry->path().filename(), otherName = SwapCase(name);
        if (otherName == name)
            continue;
        if (Exists(folder / otherName))
            return !IsListed(folder, otherName);
        if (Exists(folder / name))   // otherwise it was deleted in the meantime
            return false;
    }
    return {};
}

bool IgnoresCase(const fs::path &folder)
{
    if (HasCasefoldFlag(folder))
        return true;
    if (const std::optional<bool> result = FindsOtherCase(folder))
        return *result;
    // An empty or missing folder behaves like its parent, unless it is the root of a volume. If nothing can
    // be found out, ignoring case is the safe assumption: two names are then taken for one file, and no file
    // is overwritten.
    const auto own = GetFileIdentity(PathFromOS(folder.native())),
               parent = GetFileIdentity(PathFromOS(folder.parent_path().native()));
    const bool isVolume = folder == folder.root_path() || (own && parent && own->first != parent->first);
    return isVolume || IgnoresCase(folder.parent_path());
}

}   // namespace

size_t FileNumbers::Of(std::wstring_view path)
{
    std::error_code error;
    const fs::path absolute = fs::absolute(PathToOS(path), error);
    return OfAbsolute(absolute.has_filename() ? absolute : absolute.parent_path());
}

size_t FileNumbers::OfAbsolute(const std::string &path)
{
    const auto [known, isNew] = byPath_.emplace(path, byPath_.size());
    if (!isNew)
        return known->second;
    const std::optional<FileIdentity> identity = GetFileIdentity(PathFromOS(path));
    if (const auto file = identity ? byIdentity_.find(*identity) : byIdentity_.end();
        file != byIdentity_.end())
        known->second = file->second;
    // Some file systems that ignore case report a different inode for each upper- or lower-case variant of a
    // name.
    known->second = OfFolderEntry(PathToOS(FollowLinks(PathFromOS(path))), known->second);
    if (identity)
        byIdentity_.emplace(*identity, known->second);
    return known->second;
}

size_t FileNumbers::OfFolderEntry(const fs::path &path, size_t newNumber)
{
    if (!path.has_relative_path())
        return newNumber;
    const size_t folder = OfAbsolute(path.parent_path());
    std::map<std::string, size_t> &names =
        byFolderEntry_[{folder, FoldCase(PathFromOS(path.filename().native())).Text()}];
    if (!names.empty() && !names.contains(path.filename())) {
        const auto [ignores, isNew] = ignoresCase_.emplace(folder, false);
        if (isNew)
            ignores->second = IgnoresCase(path.parent_path());
        if (ignores->second)
            newNumber = names.begin()->second;
    }
    return names.emplace(path.filename(), newNumber).first->second;
}

bool IsSameFile(std::wstring_view a, std::wstring_view b)
{
    FileNumbers numbers;
    return !a.empty() && !b.empty() && numbers.Of(a) == numbers.Of(b);
}
