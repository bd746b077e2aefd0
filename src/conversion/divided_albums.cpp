/*
 * Finds albums that lie together in one source folder, but whose songs the naming pattern would
 * spread over several output folders because their artists differ. Source folders with a single
 * album title are determined first, then the planned destinations are grouped by encoder and
 * source folder. A group is reported only if its folders repeat a name and a common album artist
 * would reduce their number.
 */
#include "conversion/divided_albums.h"

#include "core/files/paths.h"
#include "core/threads/abort.h"

namespace
{

// Returns the title for each source folder that holds a single album. In others, songs with the same album
// title may belong to different albums, such as "Greatest Hits". Some programs write "Unknown Album".
std::map<XStr, XStr> FindAlbumFolders(const std::vector<SourceToConvert> &sources)
{
    std::map<XStr, XStr> albums;
    for (const SourceToConvert &source : sources) {
        const XStr album = source.info ? source.info->IDTags.GetValue(L"Album") : XStr();
        // The first song sets the title and a different one clears it. A cleared title stays
        // empty, since a later song either differs from it or has none itself. A single song
        // without an album tag thus excludes its folder.
        const auto [known, isNew] = albums.emplace(GetParentFolder(source.namingPath()), album);
        if (!isNew && known->second != album)
            known->second.Clear();
    }
    std::erase_if(albums, [](const auto &album) {
        return album.second.IsEmpty() || album.second.StartsWith(L"Unknown Album", true);
    });
    return albums;
}

size_t CountFoldersWithCommonArtist(const ZKTFileNaming &naming,
                                    const std::vector<const SourceToConvert *> &songs)
{
    ZKTFileNaming example = ZKTFileNaming::exampleNamingGen(naming.dynamicFormat);
    example.dspEffectsString = naming.dspEffectsString;
    std::set<XStr> folders;
    // The info can't be null here: a folder has a title only if each of its songs has an album
    // tag.
    for (const SourceToConvert *const song : songs) {
        QXMediaFileInfo info = *song->info;
        info.IDTags.SetValue(L"Album Artist", L"x");
        // Songs for which the pattern gives no path count together as one folder.
        folders.insert(GetParentFolder(example.subPathForSource(song->namingPath(), &info).value_or(L"")));
    }
    return folders.size();
}

}   // namespace

std::map<XStr, std::set<XStr>> FindDividedAlbums(const ZKTCheckFilenamesState &state,
                                                 const std::vector<SourceToConvert> &sources)
{
    struct Album {
        std::vector<const SourceToConvert *> Songs;
        std::set<XStr> Folders;
        std::set<XStr> FolderNames;
    };
    const std::map<XStr, XStr> titles = FindAlbumFolders(sources);
    std::map<std::pair<size_t, XStr>, Album> albums;   // by encoder and source folder
    for (const ZKTCheckFileNamesEntry &entry : state.entries) {
        KL::checkAbort();
        const SourceToConvert &source = sources[entry.userData];
        const XStr sourceFolder = GetParentFolder(source.namingPath());
        if (state.encoders[entry.encoder].fileNaming.fileNamingType != ZKTFileNaming::Dynamic ||
            source.destinationUser || entry.destination.IsEmpty() ||
            state.alreadyExists.contains(entry.destination) || !titles.contains(sourceFolder))
            continue;
        // The encoder is part of the key, as two encoders that write to different folders don't
        // divide an album.
        Album &album = albums[{entry.encoder, sourceFolder}];
        const XStr folder = RemoveTrailingSlashes(GetParentFolder(entry.destination));
        album.Songs.push_back(&source);
        album.Folders.insert(folder);
        album.FolderNames.insert(GetFileName(folder));
    }
    std::map<XStr, std::set<XStr>> divided;
    for (auto &[key, album] : albums) {
        const auto &[encoder, sourceFolder] = key;
        // X/Hits and Y/Hits are two folders with one name, so the pattern is tried again with the
        // same artist; if both become x/Hits, 1 < 2 reports the album. Hits/CD1 and Hits/CD2 have
        // two names and are left out without that second step.
        if (album.FolderNames.size() < album.Folders.size() &&
            CountFoldersWithCommonArtist(state.encoders[encoder].fileNaming, album.Songs) <
                album.Folders.size())
            divided[titles.at(sourceFolder)].merge(album.Folders);
    }
    return divided;
}
