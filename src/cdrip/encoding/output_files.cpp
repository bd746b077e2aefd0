#include "cdrip/encoding/output_files.h"

#include "core/files/companions.h"
#include "core/files/folders.h"
#include "core/settings/settings.h"
#include "platform/folders.h"

#include <cerrno>

static XStr CreateNewFile(const XStr &folder, const XStr &name)
{
    const XStr path = EnsureTrailingSlash(folder) + name;
    const bool isCreated =
        CreateFolderPath(folder) &&
        XFile().Open(path, XFile::Access::ReadWrite, XFile::Disposition::CreateNew, XFile::Locking::None);
    return isCreated ? path : XStr();
}

// The name without its extension is unique, because encoders derive the names of further files from it.
bool CreateTemporaryOutput(STTrackEncoder &output, const RipSettings &settings)
{
    if (settings.WhenRipping > 1 || !output.WritesFile())
        return true;
    const XStr tag = MakeUniqueTag();
    if (settings.WhenRipping == 0 && !IsInITunesAutoAddFolder(output.OutputName)) {
        output.TemporaryName = CreateNewFile(GetParentFolder(output.OutputName),
                                             GetFileTitle(output.OutputName) + L"-" + tag + L".tmp");
        if (!output.TemporaryName.IsEmpty() || errno != ENAMETOOLONG)
            return !output.TemporaryName.IsEmpty();
    }
    if (const XStr folder = XRegistry::GetString(L"QxTempFileLocation"); !folder.IsEmpty())
        output.TemporaryName = CreateNewFile(folder, L"_CD_" + tag);
    if (output.TemporaryName.IsEmpty())
        output.TemporaryName = CreateNewFile(GetTempFolder(), L"_CD_" + tag);
    return !output.TemporaryName.IsEmpty();
}

bool PlaceOutput(STTrackEncoder &output)
{
    if (!FileExists(output.TemporaryName) || !CreateFolderPath(GetParentFolder(output.OutputName)))
        return false;
    const XStr path = PlaceWithCompanions(output.TemporaryName, output.OutputName, output.Replaceable);
    if (path.IsEmpty())
        return false;
    // An old correction file that was not replaced does not belong to the new audio.
    if (path == output.OutputName)
        for (const XStr &companion : output.Companions)
            if (output.Replaceable.Contains(companion))
                DeleteFile(companion);
    output.OutputName = path;
    return true;
}

void DiscardOutput(const STTrackEncoder &output)
{
    for (const XStr &companion : FindCompanions(output.TemporaryName))
        DeleteFile(companion);
    DeleteFile(output.TemporaryName);
}

XStr KeepAfterExit(const XStr &path)
{
    const XStr folder = EnsureTrailingSlash(PathFromOS(TemporaryFolder()));
    if (!path.StartsWith(GetTempFolder()) || folder == GetTempFolder())
        return path;
    const XStr kept = PlaceWithCompanions(path, folder + GetFileName(path), {});
    return kept.IsEmpty() ? path : kept;
}
