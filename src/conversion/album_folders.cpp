#include "conversion/album_folders.h"

#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/text/letter_case.h"
#include "core/threads/abort.h"

#include <cwctype>
#include <ranges>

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
        if (!isNew && FoldCase(known->second) != FoldCase(album))
            known->second.Clear();
    }
    std::erase_if(albums, [](const auto &album) {
        return album.second.IsEmpty() || album.second.StartsWith(L"Unknown Album", true);
    });
    return albums;
}

// With other patterns, such as "[artist]/[title]", the user doesn't want to keep albums together.
bool HasAlbumFolders(const ZKTFileNaming &naming)
{
    return naming.fileNamingType == ZKTFileNaming::Dynamic &&
           GetParentFolder(naming.dynamicFormat).Contains(L"[album]", true);
}

int64_t TrackNumberOf(const SourceToConvert *song)
{
    return song->info->IDTags.GetValue(L"Track").ToInt64();
}

XStr FoldedTitleOf(const SourceToConvert *song)
{
    return FoldCase(song->info->IDTags.GetValue(L"Title"));
}

// The numbered songs of an album that have the same source folder, disc number and output folder, by their
// new names.
struct Disc {
    std::map<XStr, const SourceToConvert *> Songs;
    std::set<XStr> Artists;
    bool HasNewSong = false;

    // Returns whether players that sort by name play the songs in their order. Singles, which often all have
    // the number 1, have none.
    bool IsInOrder() const
    {
        return TrackNumberOf(Songs.begin()->second) < TrackNumberOf(Songs.rbegin()->second) &&
               std::ranges::is_sorted(Songs | std::views::values, {}, TrackNumberOf);
    }

    // Samplers have several artists, which are others on each disc.
    bool MayBeOfSameAlbum(const Disc &other) const
    {
        return (Artists.size() > 1 && other.Artists.size() > 1) ||
               std::ranges::any_of(Artists,
                                   [&](const XStr &artist) { return other.Artists.contains(artist); });
    }

    // Titles such as "Chapter 1", or that of a book for all its tracks, say nothing about the content.
    bool HasRealTitles() const
    {
        std::set<std::wstring> titles;
        for (const SourceToConvert *const song : Songs | std::views::values) {
            std::wstring title(song->info->IDTags.GetValue(L"Title"));
            std::erase_if(title, [](wchar_t c) { return std::iswdigit(c) != 0; });
            titles.insert(title);
        }
        return titles.size() > 1;
    }

    // Returns whether the other disc lacks most of the songs whose numbers it also has. It may hold them in
    // another format or edition, or with other numbers.
    bool HasOtherSongs(const Disc &other) const
    {
        const int64_t maxDifferenceMs = HasRealTitles() ? 5000 : 200;   // of editions or only of formats
        std::set<int64_t> numbers;
        std::multimap<XStr, int64_t> lengths;   // by title
        for (const SourceToConvert *const song : other.Songs | std::views::values) {
            numbers.insert(TrackNumberOf(song));
            lengths.emplace(FoldedTitleOf(song), song->info->lengthMS());
        }
        int different = 0;
        for (const SourceToConvert *const song : Songs | std::views::values) {
            if (!numbers.contains(TrackNumberOf(song)))
                continue;
            const auto [first, last] = lengths.equal_range(FoldedTitleOf(song));
            const bool isSame = std::any_of(first, last, [&](const auto &found) {
                return std::abs(song->info->lengthMS() - found.second) <= maxDifferenceMs;
            });
            different += isSame ? -1 : 1;
        }
        return different > 0;
    }

    // Such as a backup. The user is asked about their equal names.
    bool IsCopyOf(const Disc &other) const
    {
        const auto songsOf = [](const Disc &disc) {
            std::multiset<std::pair<int64_t, XStr>> songs;
            for (const SourceToConvert *const song : disc.Songs | std::views::values)
                songs.emplace(TrackNumberOf(song), FoldedTitleOf(song));
            return songs;
        };
        return songsOf(*this) == songsOf(other) && !HasOtherSongs(other);
    }

    bool IsMixedWith(const Disc &other) const
    {
        return DoNamesAlternate(Songs, other.Songs) && HasOtherSongs(other);
    }
};

}   // namespace

// Songs of different albums can be together in a folder, and have the same album title by chance.
std::map<XStr, std::set<XStr>> FindDividedAlbums(const ZKTCheckFilenamesState &state,
                                                 const std::vector<SourceToConvert> &sources)
{
    struct Disc {
        XStr Album;
        std::set<XStr> AlbumArtists;
        std::set<XStr> Folders;
    };
    const std::map<XStr, XStr> albumFolders = FindAlbumFolders(sources);
    // By encoder, source folder, album and number
    std::map<std::tuple<size_t, XStr, XStr, int64_t>, Disc> discs;
    for (const ZKTCheckFileNamesEntry &entry : state.entries) {
        KL::checkAbort();
        const SourceToConvert &source = sources[entry.userData];
        const bool isMoved = !entry.newPath.IsEmpty();
        const XStr &path = isMoved ? entry.newPath : entry.destination;
        const bool isNewCopy = !source.destinationUser && !state.alreadyExists.contains(path) &&
                               HasAlbumFolders(state.encoders[entry.encoder].fileNaming);
        if (path.IsEmpty() || !source.info || !(isMoved || isNewCopy))
            continue;
        const NTag &tags = source.info->IDTags;
        const XStr album = tags.GetValue(L"Album");
        Disc &disc = discs[{entry.encoder, GetParentFolder(source.namingPath()), FoldCase(album),
                            tags.GetValue(L"Disc").ToInt64()}];
        disc.Album = album;
        disc.AlbumArtists.insert(FoldCase(tags.GetValue(L"Album Artist")));
        disc.Folders.insert(RemoveTrailingSlashes(GetParentFolder(path)));
    }
    std::map<XStr, std::set<XStr>> divided;
    for (auto &[key, disc] : discs) {
        const bool isAlbum = albumFolders.contains(std::get<1>(key)) ||
                             (disc.AlbumArtists.size() == 1 && !disc.AlbumArtists.begin()->IsEmpty());
        if (disc.Folders.size() > 1 && isAlbum && !disc.Album.IsEmpty())
            divided[disc.Album].merge(disc.Folders);
    }
    return divided;
}

MixedDiscs FindMixedDiscs(const ZKTCheckFilenamesState &state, const std::vector<SourceToConvert> &sources)
{
    const std::map<XStr, XStr> titles = FindAlbumFolders(sources);
    // Without the album in its pattern, the user wants all albums in one folder.
    std::vector<bool> separatesAlbums;
    for (const ZKTMultiEncEntry &output : state.encoders)
        separatesAlbums.push_back(output.namingPattern().Contains(L"[album]", true));
    // By encoder, output folder and title, then by source folder and disc number
    std::map<std::tuple<size_t, XStr, XStr>, std::map<std::pair<XStr, int64_t>, Disc>> albums;
    for (const ZKTCheckFileNamesEntry &entry : state.entries) {
        KL::checkAbort();
        const SourceToConvert &source = sources[entry.userData];
        const XStr sourceFolder = GetParentFolder(source.namingPath());
        const auto title = titles.find(sourceFolder);
        const bool isMoved = !entry.newPath.IsEmpty();
        const XStr &path = isMoved ? entry.newPath : entry.destination;
        if (!separatesAlbums[entry.encoder] || source.destinationUser || path.IsEmpty() ||
            title == titles.end() || TrackNumberOf(&source) <= 0)
            continue;
        Disc &disc = albums[{entry.encoder, GetParentFolder(path), FoldCase(title->second)}]
                           [{sourceFolder, source.info->IDTags.GetValue(L"Disc").ToInt64()}];
        disc.Songs.emplace(FoldCase(GetFileName(path)), &source);
        disc.Artists.merge(source.info->metaFilterValues(L"album artist"));
        disc.HasNewSong =
            disc.HasNewSong || !(isMoved ? FileExists(path) : state.alreadyExists.contains(path));
    }
    MixedDiscs mixed;
    for (auto &[key, discs] : albums) {
        std::erase_if(discs, [](const auto &disc) { return !disc.second.IsInOrder(); });
        for (auto disc = discs.begin(); disc != discs.end(); ++disc)
            for (auto next = std::next(disc); next != discs.end();) {
                const bool isCopy = next->second.IsCopyOf(disc->second);
                disc->second.HasNewSong |= isCopy && next->second.HasNewSong;
                next = isCopy ? discs.erase(next) : std::next(next);
            }
        for (auto disc = discs.begin(); disc != discs.end(); ++disc)
            for (auto next = std::next(disc); next != discs.end(); ++next) {
                if (!disc->second.IsMixedWith(next->second) ||
                    !(disc->second.HasNewSong || next->second.HasNewSong))
                    continue;
                const auto &[folder, number] = disc->first;
                const auto &[nextFolder, nextNumber] = next->first;
                const bool haveNumbers = number != nextNumber && number > 0 && nextNumber > 0;
                if (disc->second.MayBeOfSameAlbum(next->second)) {
                    mixed.SourceFolders.insert({folder, nextFolder});
                    mixed.HaveNumbers = mixed.HaveNumbers && haveNumbers;
                } else if (!haveNumbers) {   // otherwise, it may be a sampler that was sorted by artist
                    std::set<XStr> &artists = mixed.AlbumArtists[std::get<1>(key)];
                    for (const Disc *const each : {&disc->second, &next->second})
                        artists.insert(each->Artists.begin(), each->Artists.end());
                }
            }
    }
    return mixed;
}
