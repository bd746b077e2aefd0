#include "conversion/album_folders.h"

#include "core/files/paths.h"
#include "core/text/letter_case.h"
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
    for (const SourceToConvert *const song : songs) {
        QXMediaFileInfo info = *song->info;
        info.IDTags.SetValue(L"Album Artist", L"x");
        folders.insert(GetParentFolder(example.subPathForSource(song->namingPath(), &info).value_or(L"")));
    }
    return folders.size();
}

// Returns 2 for "02 Abba - Fernando", but 1 for "1-02 Abba - Fernando", which names the disc.
int64_t FindFirstNumber(const XStr &name)
{
    const size_t digit = name.Text().find_first_of(L"0123456789");
    return digit == std::wstring::npos ? 0 : XStr(name.Text().substr(digit)).ToInt64();
}

// Returns the folders of songs that are listed by title. Of "One" and "One (Remastered)", only the first
// counts, since the second is probably from another edition.
std::set<XStr> FindFoldersOfOtherSongs(const std::map<XStr, XStr> &songs)
{
    std::set<XStr> folders;
    XStr last;
    for (const auto &[title, folder] : songs) {
        if (!last.IsEmpty() && title.StartsWith(last + L" "))
            continue;
        last = title;
        folders.insert(folder);
    }
    return folders;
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
        Album &album = albums[{entry.encoder, sourceFolder}];
        const XStr folder = RemoveTrailingSlashes(GetParentFolder(entry.destination));
        album.Songs.push_back(&source);
        album.Folders.insert(folder);
        album.FolderNames.insert(GetFileName(folder));
    }
    std::map<XStr, std::set<XStr>> divided;
    for (auto &[key, album] : albums) {
        const auto &[encoder, sourceFolder] = key;
        if (album.FolderNames.size() < album.Folders.size() &&
            CountFoldersWithCommonArtist(state.encoders[encoder].fileNaming, album.Songs) <
                album.Folders.size())
            divided[titles.at(sourceFolder)].merge(album.Folders);
    }
    return divided;
}

std::set<XStr> FindMixedDiscs(const ZKTCheckFilenamesState &state,
                              const std::vector<SourceToConvert> &sources)
{
    // The second song of each disc is compared, since singles have only a first one.
    struct Album {
        std::map<XStr, XStr> SecondSongs;   // their source folders, by title
        bool HasNewSong = false;
    };
    const std::map<XStr, XStr> titles = FindAlbumFolders(sources);
    std::map<std::tuple<size_t, XStr, std::set<XStr>>, Album> albums;   // by encoder, folder and name
    for (const ZKTCheckFileNamesEntry &entry : state.entries) {
        KL::checkAbort();
        const SourceToConvert &source = sources[entry.userData];
        const ZKTFileNaming &naming = state.encoders[entry.encoder].fileNaming;
        const XStr name = GetFileTitle(entry.destination);
        if (naming.fileNamingType != ZKTFileNaming::Dynamic ||
            !naming.dynamicFormat.Contains(L"[album]", true) || source.destinationUser ||
            FindFirstNumber(name) != 2 || source.info->IDTags.GetValue(L"Disc").ToInt64() > 0)
            continue;
        const XStr sourceFolder = GetParentFolder(source.namingPath());
        const auto albumTitle = titles.find(sourceFolder);
        if (albumTitle == titles.end() || state.dividedAlbums.contains(albumTitle->second))
            continue;
        const XStr title = source.info->IDTags.GetValue(L"Title");
        Album &album = albums[{entry.encoder, GetParentFolder(entry.destination),
                               source.info->metaFilterValues(L"album")}];
        album.SecondSongs.emplace(FoldCase(title.IsEmpty() ? name : title), sourceFolder);
        album.HasNewSong = album.HasNewSong || !state.alreadyExists.contains(entry.destination);
    }
    std::set<XStr> mixed;
    for (const auto &[key, album] : albums)
        if (std::set<XStr> folders = FindFoldersOfOtherSongs(album.SecondSongs);
            album.HasNewSong && folders.size() > 1)
            mixed.merge(folders);
    return mixed;
}
