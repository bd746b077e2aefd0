#include "cdrip/encoding/output_files.h"

#include "core/clock.h"
#include "core/files/folders.h"
#include "core/process/process_mutex.h"
#include "core/settings/settings.h"

#include <cerrno>

namespace
{

constexpr int MostAttempts = 1000;
constexpr const wchar_t *TemporaryPrefix = L"_CD_";

// The first of the names that can be made as a new file.
XStr CreateExclusively(const XStr &folder, const std::function<XStr(int attempt)> &makeName)
{
    if (!CreateFolderPath(folder))
        return {};
    for (int attempt = 0; attempt < MostAttempts; ++attempt) {
        const XStr path = folder + makeName(attempt);
        if (XFile().Open(path, XFile::Access::ReadWrite, XFile::Disposition::CreateNew, XFile::Locking::None))
            return path;
        if (errno != EEXIST)
            break;
    }
    return {};
}

// Files that the encoder has named after a temporary output in a folder, such as WavPack's correction file.
XStrList FindCompanions(const XStr &temporary)
{
    XStrList companions;
    if (const XStr name = GetFileName(temporary); name.StartsWith(TemporaryPrefix) && !name.Contains(L"."))
        for (XFindFile file(name + L".*", GetParentFolder(temporary)); file.FindNext();)
            if (file != temporary)
                companions.Add(file);
    return companions;
}

bool Replace(const XStr &finished, const XStr &target)
{
    return PutInPlace(finished, target) ||
           (errno == EXDEV && CopyFile(finished, target, false) && DeleteFile(finished));
}

}   // namespace

bool CreateTemporaryOutput(STTrackEncoder &output, const RipSettings &settings, size_t queueIndex,
                           size_t encoderIndex)
{
    if (settings.WhenRipping > 1 || !output.WritesFile())
        return true;
    if (settings.WhenRipping == 0 && !IsInITunesAutoAddFolder(output.OutputName)) {
        const XStr name =
            GetFileTitle(output.OutputName) + L".tmp" + (encoderIndex ? XStr::FromUInt64(encoderIndex) : L"");
        output.TemporaryName = CreateExclusively(GetParentFolder(output.OutputName), [&](int attempt) {
            return attempt ? XStr::Printf(L"%s-%d", name, attempt) : name;
        });
        if (!output.TemporaryName.IsEmpty() || errno != ENAMETOOLONG)
            return !output.TemporaryName.IsEmpty();
    }
    const auto makeName = [&, now = GetTickCountMs()](int attempt) {
        return XStr::Printf(L"%s%u-%u-%u", TemporaryPrefix, now + attempt, queueIndex, encoderIndex);
    };
    if (const XStr folder = XRegistry::GetString(L"QxTempFileLocation"); !folder.IsEmpty())
        output.TemporaryName = CreateExclusively(EnsureTrailingSlash(folder), makeName);
    if (output.TemporaryName.IsEmpty())
        output.TemporaryName = CreateExclusively(GetTempFolder(), makeName);
    return !output.TemporaryName.IsEmpty();
}

bool PlaceOutput(STTrackEncoder &output)
{
    XProcessMutex mutex(L"RippedFiles");   // other rips look for a free name in the same way
    const XProcessMutex::Guard guard(mutex);
    const XStr base = RemoveFileExtension(output.OutputName);
    const XStr extension = output.OutputName.Mid(base.Length() + 1);
    XStr target = output.OutputName;
    for (int number = 2; FileExists(target) && (number > 2 || GetFileIdentity(target) != output.Replaces);
         ++number)
        target = XStr::Printf(L"%s (%d)%s", base, number, extension);
    if (!CreateFolderPath(GetParentFolder(target)) || !Replace(output.TemporaryName, target))
        return false;
    output.OutputName = target;
    for (const XStr &companion : FindCompanions(output.TemporaryName))
        if (!Replace(companion, RemoveFileExtension(target) + GetFileExtension(companion)))
            return false;
    return true;
}

void DiscardOutput(const STTrackEncoder &output)
{
    for (const XStr &companion : FindCompanions(output.TemporaryName))
        DeleteFile(companion);
    DeleteFile(output.TemporaryName);
}
