/*
 * Keeps a list of mount points in a JSON file, so that a volume missing at a later start is still
 * recognised. The stored points are handed to the functions of platform/volumes.h, and what these
 * report is written back. Both public functions hold StoreMutex from reading to writing, so that
 * threads don't overwrite each other's changes.
 */
#include "core/files/mount_points.h"

#include "core/application.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/json.h"
#include "platform/volumes.h"

#include <algorithm>
#include <iterator>
#include <mutex>

namespace
{

using MountPoints = std::set<std::string>;

std::mutex StoreMutex;

// All applications share the file.
XStr StorePath()
{
    return GetAppDataSubfolder(L"Vellumsong") + L"MountPoints.json";
}

MountPoints ReadStore()
{
    constexpr int64_t maxSize = 1 << 20;
    MountPoints points;
    if (const std::optional<XJSON::AnyType> list = XJSON::ReadFile(StorePath(), maxSize))
        for (const XJSON::AnyType &point : list->AsArray())
            points.insert(PathToOS(point.AsString()));
    return points;
}

// Errors are ignored: the next start or change of the volumes tries it again.
void WriteStore(const MountPoints &points)
{
    XJSON::Array list;
    for (const std::string &point : points)
        list.Add(PathFromOS(point));
    (void)(CreateFolderPath(GetParentFolder(StorePath()), 0700) && XJSON::WriteFile(StorePath(), list));
}

}   // namespace

void StoreMountPoints()
{
    const std::lock_guard lock(StoreMutex);
    const MountPoints stored = ReadStore();
    AddEarlierMountPoints(stored);
    const MountPoints known = RememberMountPoints();
    MountPoints points = ListLastingMountPoints();
    // Stored points whose volume is missing now are kept as long as they are still known. With A
    // and B stored, A and C known, and only C mounted, the result is A and C.
    std::ranges::set_intersection(stored, known, std::inserter(points, points.end()));
    if (points != stored)
        WriteStore(points);
}

void AcceptWithoutVolume(const XStr &folder)
{
    const std::lock_guard lock(StoreMutex);
    const std::string path = PathToOS(folder);
    MountPoints points = ReadStore();
    // One missing volume may belong into another one. Those of the system's table can't be forgotten.
    for (std::string last;;) {
        // The volumes are listed anew in each round, after the previous point was forgotten.
        // Finding the same point twice, or none at the start, ends the loop.
        const MountedVolumes volumes;
        const std::string point = volumes.FindPoint(path);
        if (point == last || volumes.IsStillMounted(path))
            break;
        ForgetMountPoint(point);
        points.erase(point);
        last = point;
    }
    if (points != ReadStore())
        WriteStore(points);
}
