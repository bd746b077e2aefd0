#include "core/settings/configuration_archive.h"

#include "core/application.h"
#include "core/files/file.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/placement.h"
#include "core/process/helper_program.h"
#include "core/settings/home_paths.h"
#include "core/text/text_lines.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include <sys/stat.h>

namespace
{

constexpr const wchar_t *NotExported = L"Could not export the configuration.";
constexpr const wchar_t *NotExtracted = L"Could not extract configuration archive.";
constexpr const wchar_t *NotValid = L"Archive did not contain valid configuration data.";
constexpr const wchar_t *NotInstalled = L"Could not replace the configuration. The present one stays.";
constexpr const wchar_t *SettingsName = L"XRegistry";
// The titles of known discs with the user's edits, lists of unfinished files that a later start or run moves,
// deletes or replaces, and the mount points of this computer. They are neither exported nor taken from an
// archive.
constexpr const wchar_t *LocalNames[] = {L"CDRipperCache.bin", L"UnfinishedRips", L"DisconnectedDisks",
                                         L"MountPoints.json",  L"UnreadLog.json", L"UnreadLogSources.jsonl"};
// Old settings files contain the password as plain text until it has been moved to the credential store.
constexpr const wchar_t *PasswordName = L"CD-CDDBProxyPass";
constexpr const wchar_t *BatchProfiles = L"BatchProfiles/";   // JSON files with the folders to convert
// The home folder of the user who exported the settings. Archives of old versions lack it.
constexpr const wchar_t *HomeName = L"ExportedHome";
constexpr int64_t MaxSettingsSize = 1 << 28;
constexpr int64_t MaxTotalSize = 1 << 30;
constexpr int64_t MaxMembers = 100'000;
constexpr size_t MaxLineLength = 1 << 16;

XStr SupportFolderName()
{
    return GetFileName(RemoveTrailingSlashes(GetAppFolder()));
}

// Lists the files below a folder by their relative paths. Links to files are included; links to folders are
// not followed.
std::optional<XStrList> ListFiles(const XStr &folder)
{
    namespace fs = std::filesystem;
    const fs::path root = PathToOS(RemoveTrailingSlashes(folder));
    XStrList files;
    std::error_code error;
    for (fs::recursive_directory_iterator entry(root, error), end; !error && entry != end;
         entry.increment(error))
        if (std::error_code vanished; entry->is_regular_file(vanished))
            files.Add(PathFromOS(entry->path().lexically_relative(root).native()));
    errno = error.value();
    return error ? std::nullopt : std::optional(files);
}

void RemovePassword(XJSON::Object &key)
{
    for (auto index = static_cast<int64_t>(key.Count()); index-- > 0;)
        if (key.NameAt(index).Equals(PasswordName, true))
            key.RemoveAt(index);
    for (XJSON::Object::Member &member : key)
        if (member.Value.GetType() == XJSON::Type::Object)
            RemovePassword(member.Value.MakeObject());
}

// Skips the files that accompany the settings: the lock file, and a damaged copy, which may contain the
// password.
bool CopyForExport(const XStr &name, const XStr &folder)
{
    const XStr source = GetAppFolderPath(name), target = folder + name;
    const auto isIn = [&name](const wchar_t *local) { return name.StartsWith(local); };
    if ((L"/" + name).Contains(L"/Updates/") || std::ranges::any_of(LocalNames, isIn) ||
        name.StartsWith(XStr(SettingsName) + L"."))
        return true;
    if (name != SettingsName)
        return CreateFolderPath(GetParentFolder(target)) && CopyFile(source, target, true);
    std::optional<XJSON::AnyType> settings =
        GetFileSize(source) == 0 ? XJSON::AnyType() : XJSON::ReadFile(source, MaxSettingsSize);
    if (!settings)
        return false;
    XJSON::Object &root = settings->MakeObject();
    RemovePassword(root);
    root.Remove(HomeName);   // that of an archive which was imported earlier
    root.Add(HomeName, GetKnownFolder(KnownFolder::Home));
    return XJSON::WriteFile(target, *settings, 0600);
}

// Passes each line of the list of members to the function, until it returns false. Returns false if the
// archive can't be read.
bool ListMembers(const XStr &archive, bool verbose, const std::function<bool(const XStr &)> &check,
                 XStr &reason)
{
    XStrList arguments = {L"tar",           L"--list", L"--absolute-names", L"--quoting-style=escape",
                          L"--force-local", L"--file", archive.c_str()};
    if (verbose)
        arguments.Append({L"--verbose", L"--numeric-owner"});
    HelperProgram tar;
    if (!tar.Start(arguments, {.CatchOutput = true})) {
        reason = tar.GetFailureText();
        return false;
    }
    // The list is checked while tar is still reading, because a small archive can expand to any size.
    std::string text;
    for (bool ended = false; !ended;) {
        char first;
        ended = tar.Read(&first, 1) == 0;
        if (!ended)
            text += first;
        const XMem others = tar.TakeOutput();
        text.append(others.begin(), others.end());
        const XStrList lines = TakePipeLines(text, ended);
        if (text.size() > MaxLineLength) {
            tar.Kill();
            reason = L"It contains a name that is too long.";
            return false;
        }
        if (!std::ranges::all_of(lines, check)) {
            tar.Kill();
            return true;
        }
    }
    if (tar.Finish())
        return true;
    reason = tar.GetFailureText();
    return false;
}

bool IsInsideSupportFolder(const XStr &member)
{
    const XStr path = EnsureTrailingSlash(member);
    return path.StartsWith(SupportFolderName() + L"/") && !path.Contains(L"/../");
}

// Checks the lines of a verbose list: type and permissions, owner, size, date, time, path.
class MemberCheck
{
public:
    bool operator()(const XStr &line)
    {
        XStrList words(line, L" ");
        words.RemoveAll(L"");
        isValid_ = isValid_ && words.Count() > 2 && (line[0] == L'-' || line[0] == L'd');
        if (isValid_) {
            bytes_ += std::clamp<int64_t>(words[2].ToInt64(), 0, MaxTotalSize + 1);
            isTooLarge_ = bytes_ > MaxTotalSize || ++count_ > MaxMembers;
        }
        return isValid_ && !isTooLarge_;
    }
    bool IsValid() const { return isValid_ && count_ > 0; }
    bool IsTooLarge() const { return isTooLarge_; }

private:
    int64_t bytes_ = 0;
    int64_t count_ = 0;
    bool isValid_ = true;
    bool isTooLarge_ = false;
};

bool SyncFiles(const XStr &folder)
{
    const std::optional<XStrList> files = ListFiles(folder);
    return files && std::ranges::all_of(*files, [&](const XStr &name) {
               XFile file;
               return file.OpenRead(AppendPathComponent(folder, name)) && file.Sync();
           });
}

// Returns an empty object if there are no settings, and nothing if they are damaged.
std::optional<XJSON::AnyType> ReadSettingsIn(const XStr &folder)
{
    const XStr path = AppendPathComponent(folder, SettingsName);
    if (!FileExists(path) || GetFileSize(path) == 0)
        return XJSON::Object();
    std::optional<XJSON::AnyType> settings = XJSON::ReadFile(path, MaxSettingsSize);
    return settings && settings->GetType() == XJSON::Type::Object ? std::move(settings) : std::nullopt;
}

// Moves paths in the home folder of the user who exported the settings to that of the present one.
bool AdoptHomePaths(XJSON::AnyType &settings, const XStr &folder)
{
    const XStr from = settings.AsObject().Get(HomeName).AsString(), to = GetKnownFolder(KnownFolder::Home);
    if (!from.StartsWith(L"/") || from == to)
        return true;
    settings = MoveHomePaths(settings, from, to);
    if (!XJSON::WriteFile(AppendPathComponent(folder, SettingsName), settings, 0600))
        return false;
    const std::optional<XStrList> files = ListFiles(folder);
    if (!files)
        return false;
    for (const XStr &name : *files) {
        if (!name.StartsWith(BatchProfiles))
            continue;
        const XStr path = AppendPathComponent(folder, name);
        const std::optional<XJSON::AnyType> profile = XJSON::ReadFile(path, MaxSettingsSize);
        if (profile && !XJSON::WriteFile(path, MoveHomePaths(*profile, from, to)))
            return false;
    }
    return true;
}

bool Rename(const XStr &from, const XStr &to)
{
    return rename(PathToOS(from).c_str(), PathToOS(to).c_str()) == 0;
}

}   // namespace

std::optional<ConfigurationFailure> ExportConfiguration(const XStr &archive)
{
    const XTempFolder staging;
    const XStr copy = staging + SupportFolderName() + L"/";
    const std::optional<XStrList> files = ListFiles(GetAppFolder());
    if (!files || staging.IsEmpty() || !CreateFolderPath(copy, 0700) ||
        !std::ranges::all_of(*files, [&](const XStr &name) { return CopyForExport(name, copy); }))
        return ConfigurationFailure{NotExported, GetLastErrorText()};

    XTempFileNoCreate written(CreateFileBeside(archive, 0600));
    if (written.IsEmpty())
        return ConfigurationFailure{NotExported, GetLastErrorText()};
    HelperProgram tar;
    if (!tar.Start({L"tar", L"--create", L"--format=posix", L"--force-local", L"--file", written.c_str(),
                    L"--directory", staging.c_str(), L"--", SupportFolderName().c_str()}) ||
        !tar.Finish())
        return ConfigurationFailure{NotExported, tar.GetFailureText()};
    if (!OverwriteWithFile(written, archive))
        return ConfigurationFailure{NotExported, GetLastErrorText()};
    return std::nullopt;
}

ConfigurationImport::ConfigurationImport(const XStr &archive)
    : target_(RemoveTrailingSlashes(MakeAbsolutePath(GetAppFolder()))),
      staging_(target_ + L".import-" + MakeUniqueTag() + L"/"), failure_(Extract(archive))
{
}

ConfigurationImport::~ConfigurationImport()
{
    if (!staging_.IsEmpty())
        DeleteFolderContents(staging_, true);
}

std::optional<ConfigurationFailure> ConfigurationImport::Extract(const XStr &archive)
{
    XStr reason;
    MemberCheck members;
    bool areInside = true;
    const auto isInside = [&](const XStr &name) { return areInside = IsInsideSupportFolder(name); };
    if (!ListMembers(archive, true, std::ref(members), reason))
        return ConfigurationFailure{NotExtracted, reason};
    if (members.IsTooLarge())
        return ConfigurationFailure{NotValid, L"It contains more than 1 GB or 100,000 files."};
    if (members.IsValid() && !ListMembers(archive, false, isInside, reason))
        return ConfigurationFailure{NotExtracted, reason};
    if (!members.IsValid() || !areInside)
        return ConfigurationFailure{NotValid};

    if (!CreateFolderPath(staging_, 0700))
        return ConfigurationFailure{NotExtracted, GetLastErrorText()};
    HelperProgram tar;
    if (!tar.Start({L"tar", L"--extract", L"--no-same-owner", L"--no-same-permissions", L"--no-unquote",
                    L"--force-local", L"--file", archive.c_str(), L"--directory", staging_.c_str()}) ||
        !tar.Finish())
        return ConfigurationFailure{NotExtracted, tar.GetFailureText()};
    const XStr extracted = staging_ + SupportFolderName();
    std::optional<XJSON::AnyType> settings = ReadSettingsIn(extracted);
    if (!IsFolder(extracted) || !settings)
        return ConfigurationFailure{NotValid};
    if (!AdoptHomePaths(*settings, extracted))
        return ConfigurationFailure{NotExtracted, GetLastErrorText()};
    settings_ = std::move(*settings);
    for (const wchar_t *name : LocalNames) {
        std::error_code error;
        std::filesystem::remove_all(PathToOS(AppendPathComponent(extracted, name)), error);
        if (error)
            return ConfigurationFailure{NotExtracted, GetErrnoText(error.value())};
    }
    if (chmod(PathToOS(extracted).c_str(), 0700) != 0 || !SyncFiles(extracted))
        return ConfigurationFailure{NotExtracted, GetLastErrorText()};
    return std::nullopt;
}

std::optional<ConfigurationFailure> ConfigurationImport::Install()
{
    const XStr extracted = staging_ + SupportFolderName(), old = extracted + L".old";
    if (failure_)
        return failure_;
    if (SwapWithOld(extracted, target_)) {
        KeepLocalFiles(extracted);   // now the old folder
        return std::nullopt;
    }

    // Some file systems can't swap two names in one step.
    const bool hasOld = FileExists(target_);
    if (hasOld && !Rename(target_, old))
        return ConfigurationFailure{NotInstalled, GetLastErrorText()};
    if (Rename(extracted, target_)) {
        KeepLocalFiles(old);
        return std::nullopt;
    }
    const XStr reason = GetLastErrorText();
    if (!hasOld || Rename(old, target_))
        return ConfigurationFailure{NotInstalled, reason};
    staging_.Clear();   // so that the destructor doesn't delete it
    return ConfigurationFailure{L"Could not replace the configuration.",
                                reason + L"\nThe old one is in " + old};
}

void ConfigurationImport::KeepLocalFiles(const XStr &old)
{
    for (const wchar_t *name : LocalNames)
        if (const XStr path = AppendPathComponent(old, name);
            FileExists(path) && !Rename(path, AppendPathComponent(target_, name)))
            staging_.Clear();   // so that the destructor doesn't delete it
}
