#include "apps/ripper/state/rip/ripped_files.h"

#include "cdrip/disc/track.h"
#include "core/files/files.h"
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
    return folder && file.Path.StartsWith(EnsureTrailingSlash(folder->url())) &&
           std::ranges::count(file.Path, L'/') == std::ranges::count(path, L'/') &&
           GetFileExtension(file.Path) == output.outputExtension();
}

bool wasChangedAfter(const XStr &path, uint64_t time)
{
    return GetFileModificationTime(path) > time + FileTimePrecision;
}

bool isAsRipped(const RippedFile &file)
{
    return !wasChangedAfter(file.Path, file.Time) &&
           GetFileModificationTime(file.Path) + FileTimePrecision >= file.Start;
}
