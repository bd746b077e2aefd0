/*
 * Turns generated names into ones that the user's settings and the disk accept.
 * FileNameReplacement supplies the user's replacement pairs to the other functions.
 * MakeValidOnDisk walks down a path name by name and changes only those that Windows would refuse,
 * after looking at what already exists. AppendGeneratedPath combines both steps for a new file.
 */
#include "naming/replacement.h"

#include "core/files/creation_error.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/settings/settings.h"
#include "naming/ascii_names.h"
#include "naming/file_naming.h"
#include "platform/volumes.h"

#include <algorithm>

// Holds only the pointer, so the text given to SetFileNameReplacementSetting must stay alive.
// FoldIfOnlyAscii derives a second name from it, which requires that it contains "ChrReplace".
static const wchar_t *settingOfApplication = L"zKTFileNameChrReplace";

// Windows uses these names for devices, also with an extension.
static bool IsNameOfDevice(const XStr &title)
{
    constexpr std::wstring_view devices[] = {L"con", L"prn", L"aux", L"nul"}, ports[] = {L"com", L"lpt"};
    const auto begins = [&](std::wstring_view name) { return title.StartsWith(name, true); };
    // With the length fixed, a matching beginning is the whole name: "con" and "com1" match,
    // "cone" and "com0" don't.
    return (title.Length() == 3 && std::ranges::any_of(devices, begins)) ||
           (title.Length() == 4 && title.Text()[3] >= L'1' && title.Text()[3] <= L'9' &&
            std::ranges::any_of(ports, begins));
}

static XStr MakeValidOnWindows(const XStr &name)
{
    std::wstring valid = name.Text();
    // If the name has nothing but dots and blanks, npos + 1 wraps to 0 and everything is erased.
    valid.erase(valid.find_last_not_of(L". ") + 1);
    // Each pass replaces all occurrences of one refused character, until none is found.
    while (const wchar_t refused = FindCharacterRefusedByWindows(valid))
        std::ranges::replace(valid, refused, L'_');
    // The title ends at the first dot, so "aux.tar.gz" becomes "aux_.tar.gz".
    const size_t titleLength = std::min(valid.find(L'.'), valid.size());
    if (IsNameOfDevice(valid.substr(0, titleLength)))
        valid.insert(titleLength, 1, L'_');
    return valid;
}

void SetFileNameReplacementSetting(const wchar_t *name)
{
    settingOfApplication = name;
}

XStr FileNameReplacement()
{
    // The first setting that isn't empty wins, so the common one overrides that of the
    // application.
    for (const wchar_t *name : {L"FileNameChrReplace", settingOfApplication})
        if (XStr pairs = XRegistry::GetString(name); !pairs.IsEmpty())
            return pairs;
    return ZKTFileNaming::defaultReplacement;
}

XStr FoldIfOnlyAscii(const XStr &path)
{
    XStr setting = settingOfApplication;
    setting.Replace(L"ChrReplace", L"ANSIFilenameOnly");
    if (!XRegistry::GetDWORD(setting))
        return path;
    // The replacement characters may be non-ASCII as well.
    return FoldToAnsiFileName(MakeSafeFilePath(path, false, FileNameReplacement(), true, false));
}

XStr MakeValidOnDisk(const XStr &path, const std::function<XStr(const XStr &)> &makeSafe)
{
    XStr valid;
    for (const XStr &name : XStrList(path, L"/")) {
        XStr chosen = name;
        if (MakeValidOnWindows(name) != name) {
            // The result of makeSafe is checked again, since the replacements come from the caller
            // and can be refused, too.
            const XStr allowed = MakeValidOnWindows(makeSafe(name));
            // FAT finds "Vol" as "Vol.", too.
            const std::optional<FileIdentity> existing = GetFileIdentity(valid + name);
            // An existing name is kept unless the valid spelling leads to the same file. The disk
            // is asked about the part of the path chosen so far, and only for names that need a
            // change.
            if ((!existing || existing == GetFileIdentity(valid + allowed)) &&
                IsOnWindowsDisk(PathToOS(valid)))
                chosen = allowed;
        }
        valid += chosen + L"/";
    }
    return valid.Left(valid.Length() - 1);
}

XStr MakeValidOnDisk(const XStr &path)
{
    return MakeValidOnDisk(path, [](const XStr &name) { return MakeSafeName(name, FileNameReplacement()); });
}

XStr AppendGeneratedPath(const XStr &folder, const XStr &generated, const XStr &extension)
{
    // The extension is added first because the check needs the complete last name. On a Windows
    // disk, "con" with ".flac" becomes "con_.flac".
    return MakeValidOnDisk(AppendSafePath(folder, generated, FileNameReplacement()) + extension);
}
