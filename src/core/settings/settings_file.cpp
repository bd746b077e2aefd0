#include "core/settings/settings_file.h"

#include "core/files/file.h"
#include "core/files/files.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>

#include <sys/stat.h>

static constexpr int OnlyForTheUser = 0600;
static constexpr const wchar_t *DamagedEnding = L".damaged";
static std::atomic<bool> wereDamaged = false;

XStr GetSettingsPath()
{
    const char *location = getenv("DUDADE_XREGISTRY_LOCATION");
    XStr path = PathFromOS(location ? location : "~/.XRegistry");
    ExpandTildePath(path);
    return path;
}

namespace
{

struct Version {
    // The file stays open, because the system could otherwise give its inode number to a later version.
    XFile File;
    struct stat Status = {};
    XJSON::AnyType Root = XJSON::Object();
    std::string Unreadable;   // the whole content if it is not a JSON object

    bool Load(const XStr &path);
    bool IsCurrent(const XStr &path) const;
};

// Creates an empty file if there is none. Returns false if that fails, or if the file can't be read.
bool Version::Load(const XStr &path)
{
    if (!File.Open(path, XFile::Access::Read, XFile::Disposition::OpenAlways, XFile::Locking::None, true,
                   OnlyForTheUser) ||
        fstat(File.Descriptor(), &Status) != 0)
        return false;
    std::string text(static_cast<size_t>(Status.st_size), '\0');
    if (!File.ReadExactly(text.data(), text.size()))
        return false;
    Root = XJSON::Parse(XStr::FromUTF8(text)).value_or(XJSON::AnyType());
    if (Root.GetType() != XJSON::Type::Object) {
        Root = XJSON::Object();
        Unreadable = std::move(text);
    }
    return true;
}

bool Version::IsCurrent(const XStr &path) const
{
    struct stat now;
    return File.IsOpen() && stat(PathToOS(path).c_str(), &now) == 0 && now.st_dev == Status.st_dev &&
           now.st_ino == Status.st_ino && now.st_size == Status.st_size &&
           now.st_mtim.tv_sec == Status.st_mtim.tv_sec && now.st_mtim.tv_nsec == Status.st_mtim.tv_nsec;
}

}   // namespace

std::shared_ptr<const XJSON::AnyType> ReadSettings()
{
    static std::mutex mutex;   // guards last
    static std::shared_ptr<Version> last = std::make_shared<Version>();

    const XStr path = GetSettingsPath();
    const std::lock_guard lock(mutex);
    if (!last->IsCurrent(path)) {
        last = std::make_shared<Version>();
        if (!last->Load(path))
            last->File.Close();   // so that the next call tries again
    }
    return {last, &last->Root};
}

bool ChangeSettings(const std::vector<SettingsChange> &changes)
{
    const XStr path = GetSettingsPath();
    XFile lock;
    Version version;
    if (!lock.Open(path + L".lock", XFile::Access::ReadWrite, XFile::Disposition::OpenAlways,
                   XFile::Locking::None, true, OnlyForTheUser) ||
        !lock.Lock(true, false) || !version.Load(path))
        return false;
    bool changed = false;
    for (const SettingsChange &change : changes)
        changed |= change(version.Root.MakeObject());
    if (!changed)
        return true;
    // The user may want to recover settings from the damaged file.
    if (const std::string &unreadable = version.Unreadable; !unreadable.empty()) {
        if (!XFile::WriteFileAtomic(path + DamagedEnding, unreadable.data(), unreadable.size(),
                                    OnlyForTheUser))
            return false;
        wereDamaged = true;
    }
    return XJSON::WriteFile(path, version.Root, OnlyForTheUser);
}

XStr DescribeSettingsProblem()
{
    const XStr path = GetSettingsPath();
    if (wereDamaged)
        return L"The settings file is damaged. The settings start from their defaults, and the old file is "
               L"kept "
               L"as:\n" +
               path + DamagedEnding;
    if (!FileExists(path) || XFile().OpenRead(path))
        return {};
    const XStr reason = GetLastErrorText();
    return XStr::Printf(L"The settings could not be read, and changes to them will not be saved:\n%s\n%s",
                        path, reason);
}
