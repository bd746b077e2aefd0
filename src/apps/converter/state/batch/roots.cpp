/*
 * Turns favourites, known folders and mount points into the entries at the top of the folder tree.
 * Single folders pass through normalizeFolderPath, so that their paths can be compared as text.
 * Groups get their members from findMounts, which replaces the old list and can be called again
 * whenever the mounts may have changed.
 */
#include "apps/converter/state/batch/roots.h"

#include "core/application.h"
#include "core/files/files.h"
#include "platform/volumes.h"

#include <algorithm>
#include <filesystem>

XStr normalizeFolderPath(const XStr &path)
{
    // The normal form keeps a trailing slash: "/a/b/../c/" becomes "/a/c/", and then "/a/c". The
    // size check spares "/" itself.
    std::string bytes = std::filesystem::path(PathToOS(MakeAbsolutePath(path))).lexically_normal();
    if (bytes.size() > 1 && bytes.ends_with('/'))
        bytes.pop_back();
    return PathFromOS(bytes);
}

FolderRoot FolderRoot::forFolder(Kind kind, const XStr &path)
{
    const XStr folder = normalizeFolderPath(path);
    return {kind, folder == L"/" ? folder : GetFileName(folder), {folder.c_str()}};
}

void FolderRoot::findMounts()
{
    if (!isGroup())
        return;
    folders.Clear();
    for (const std::string &point : kind == Kind::Volumes ? ListMountedVolumes() : ListNetworkMounts())
        folders.Add(PathFromOS(point));
}

std::vector<FolderRoot> standardRoots(const XStrList &favourites)
{
    using Kind = FolderRoot::Kind;
    std::vector<FolderRoot> roots;
    for (const XStr &folder : favourites)
        if (!folder.IsEmpty())
            roots.push_back(FolderRoot::forFolder(Kind::Favourite, folder));

    FolderRoot home = FolderRoot::forFolder(Kind::Home, GetKnownFolder(KnownFolder::Home));
    const FolderRoot music = FolderRoot::forFolder(Kind::Music, GetKnownFolder(KnownFolder::Music));
    const auto isMusic = [&](const FolderRoot &root) { return root.folders == music.folders; };
    // An entry of its own would be a duplicate if the music folder is the home folder or a
    // favourite.
    if (IsFolder(music.folders[0]) && !isMusic(home) && std::ranges::none_of(roots, isMusic))
        roots.push_back(music);
    const char *const user = getenv("USER");
    home.name = (user && *user ? PathFromOS(user) : home.name) + L"'s Home";
    roots.push_back(home);

    // The volumes are added even without members, the network only if something is mounted.
    for (FolderRoot group : {FolderRoot{Kind::Volumes, L"Volumes", {}}, {Kind::Network, L"Network", {}}}) {
        group.findMounts();
        if (group.kind == Kind::Volumes || !group.folders.IsEmpty())
            roots.push_back(group);
    }
    return roots;
}
