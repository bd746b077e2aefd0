/*
 * Matches the files recorded by earlier rips against the present outputs and against what is on
 * the disk now. A record holds either a full path or, without one, the name of its encoder, so
 * isOfOutput and hasRenamedFile first look for the leading slash. File times are compared with a
 * tolerance of FileTimePrecision.
 */
#include "apps/ripper/state/rip/ripped_files.h"

#include "cdrip/disc/track.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/paths.h"

#include <algorithm>

XStr storedPath(const XStr &encoder, const XStr &path)
{
    if (IsCueImageEncoder(encoder))
        return {};
    return path.StartsWith(L"/") ? path : encoder;
}

bool isOfOutput(const RippedFile &file, const ZKTMultiEncEntry &output, const XStr &path)
{
    if (!file.Path.StartsWith(L"/"))
        return file.Path == storedPath(output.encoder, {});
    const auto &folder = output.fileNaming.destination;
    // The trailing slash keeps a folder "/Music/Car" from matching files in "/Music/Cars".
    return folder && file.Path.StartsWith(EnsureTrailingSlash(folder->url())) &&
           std::ranges::count(file.Path, L'/') == std::ranges::count(path, L'/') &&
           GetFileExtension(file.Path) == output.outputExtension();
}

bool wasChangedAfter(const XStr &path, uint64_t time)
{
    return GetFileModificationTime(path) > time + FileTimePrecision;
}

static bool isWithinRip(uint64_t time, const RippedFile &file)
{
    // The precision is added on both sides, because subtracting it from a smaller unsigned time
    // would wrap around.
    return time <= file.Time + FileTimePrecision && time + FileTimePrecision >= file.Start;
}

bool isAsRipped(const RippedFile &file)
{
    return isWithinRip(GetFileModificationTime(file.Path), file);
}

bool hasRenamedFile(const XStr &folder, const std::vector<RippedFile> &files, const std::set<XStr> &newPaths)
{
    std::vector<RippedFile> missing;
    std::ranges::copy_if(files, std::back_inserter(missing), [](const RippedFile &file) {
        // With a Start of 0, the span of the rip would take in any older file.
        return file.Path.StartsWith(L"/") && file.Start != 0 && !FileExists(file.Path);
    });
    if (missing.empty())
        return false;
    for (XFindFile found(L"*.*", folder); found.FindNext();) {
        const auto isFound = [&](const RippedFile &file) {
            return GetFileExtension(file.Path) == GetFileExtension(found) &&
                   isWithinRip(found.GetModifiedTime(), file);
        };
        if (!found.IsDirectory() && !newPaths.contains(found) &&
            std::ranges::find(files, found, &RippedFile::Path) == files.end() &&
            std::ranges::any_of(missing, isFound))
            return true;
    }
    return false;
}
