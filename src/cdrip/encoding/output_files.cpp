/*
 * Gives the outputs of a rip temporary files and later moves these to their final names.
 * CreateTemporaryOutput() reserves an empty file and notes its path in TemporaryName, where the
 * other functions find it. PlaceOutput() then moves the finished file with its companions to
 * OutputName, or DiscardOutput() deletes them. If TemporaryName is still empty after a successful
 * start, the output has no temporary file.
 */
#include "cdrip/encoding/output_files.h"

#include "core/files/companions.h"
#include "core/files/folders.h"
#include "core/settings/global_options.h"
#include "engine/effect_chain.h"
#include "engine/module_lookup.h"
#include "engine/no_file.h"
#include "platform/folders.h"

#include <algorithm>
#include <cerrno>

// CreateNew fails if the name exists, so the path that is returned belongs to this output alone.
// The file is closed at once and only reserves the name.
static XStr CreateNewFile(const XStr &folder, const XStr &name)
{
    const XStr path = EnsureTrailingSlash(folder) + name;
    const bool isCreated =
        CreateFolderPath(folder) &&
        XFile().Open(path, XFile::Access::ReadWrite, XFile::Disposition::CreateNew, XFile::Locking::None);
    return isCreated ? path : XStr();
}

static bool NeedsFinalName(const STTrackEncoder &output)
{
    return std::ranges::any_of(ParseDSPChain(output.WorkerEffects), [](const ChainEffect &effect) {
        return GetEffectProperty(effect, Property::NeedsFinalName).has_value();
    });
}

// The name without its extension is unique, because encoders derive the names of further files from it.
bool CreateTemporaryOutput(STTrackEncoder &output, const RipSettings &settings)
{
    // Success without a temporary file: TemporaryName stays empty.
    if (settings.WhenRipping > 1 || !WritesFile(output.OutputName) || NeedsFinalName(output))
        return true;
    const XStr tag = MakeUniqueTag();
    if (settings.WhenRipping == 0 && !IsInITunesAutoAddFolder(output.OutputName)) {
        output.TemporaryName = CreateNewFile(GetParentFolder(output.OutputName),
                                             GetFileTitle(output.OutputName) + L"-" + tag + L".tmp");
        // The tag and ".tmp" can make a name too long that fits without them. Only then is the
        // short name in another folder tried; other errors are reported at once.
        if (!output.TemporaryName.IsEmpty() || errno != ENAMETOOLONG)
            return !output.TemporaryName.IsEmpty();
    }
    // The file keeps this name if it can't be moved later.
    const XStr name = L"_CD_" + tag + GetFileExtension(output.OutputName);
    if (const XStr folder = QXGlobalOptions::temporaryFolder(); !folder.IsEmpty())
        output.TemporaryName = CreateNewFile(folder, name);
    // GetTempFolder() is deleted at exit, but after a crash, the next start needs the file.
    if (output.TemporaryName.IsEmpty())
        output.TemporaryName = CreateNewFile(PathFromOS(TemporaryFolder()), name);
    return !output.TemporaryName.IsEmpty();
}

bool PlaceOutput(STTrackEncoder &output)
{
    if (!FileExists(output.TemporaryName) || !CreateFolderPath(GetParentFolder(output.OutputName)))
        return false;
    const XStr path = PlaceWithCompanions(output.TemporaryName, output.OutputName, output.Replaceable);
    if (path.IsEmpty())
        return false;
    // If the output got another name, the old file is still there and needs its companions.
    if (path == output.OutputName)
        DeleteOldCompanions(output);
    // Callers learn the name that was really used from this. TemporaryName is left as it was.
    output.OutputName = path;
    return true;
}

void DeleteOldCompanions(const STTrackEncoder &output)
{
    for (const XStr &companion : output.Companions)
        if (output.Replaceable.Contains(companion))
            DeleteFile(companion);
}

XStr FormatOtherName(const XStr &path)
{
    return L"Another file already had this name; saved as '" + path + L"'.";
}

void DiscardOutput(const STTrackEncoder &output)
{
    for (const XStr &companion : FindCompanions(output.TemporaryName).value_or(XStrList()))
        DeleteFile(companion);
    DeleteFile(output.TemporaryName);
}

void DeleteUnfinished(const XStr &temporaryName)
{
    // The names are collected first, so that nothing is deleted while the folder is being listed.
    // For "Song-7.tmp", the list has "Song-7.tmp.part" and "Song-7.wvc", but the dot keeps out
    // "Song-70.tmp".
    XStrList files;
    for (XFindFile entry(L"*", GetParentFolder(temporaryName)); entry.FindNext();)
        if (entry.StartsWith(RemoveFileExtension(temporaryName) + L"."))
            files.Add(entry);
    for (const XStr &file : files)
        DeleteFile(file);
    DeleteFile(temporaryName);   // the list lacks it if it has no extension
}

XStr KeepAfterExit(const XStr &path)
{
    const XStr folder = EnsureTrailingSlash(PathFromOS(TemporaryFolder()));
    // A file outside the application's folder stays where it is. If both folders are the same,
    // there is no other place to move it to.
    if (!path.StartsWith(GetTempFolder()) || folder == GetTempFolder())
        return path;
    const XStr kept = PlaceWithCompanions(path, folder + GetFileName(path), {});
    return kept.IsEmpty() ? path : kept;
}
