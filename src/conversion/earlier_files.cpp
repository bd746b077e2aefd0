#include "conversion/earlier_files.h"

#include "conversion/conditional_encoding.h"
#include "conversion/earlier_outputs.h"
#include "conversion/path_table.h"
#include "conversion/song.h"
#include "conversion/unsafe_outputs.h"
#include "core/files/files.h"
#include "core/threads/abort.h"
#include "core/threads/parallel.h"
#include "engine/no_file.h"
#include "engine/queries/audio_properties.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <ranges>

namespace
{

// If the user has changed the naming pattern since an earlier run, its songs are still in the folder under
// their old names. The tags must agree, since other songs can have such a name, too.
void FindOlderFiles(std::vector<ZKTCheckFileNamesEntry> &entries, const std::vector<SourceToConvert> &sources,
                    const std::vector<ZKTMultiEncEntry> &encoders, const std::set<size_t> &sourceFiles,
                    FileNumbers &numbers, PathTable &names)
{
    const std::vector<ZKTFileNaming> recent = ZKTFileNaming::loadRecentList();
    std::vector<std::vector<ZKTFileNaming>> formerNamings(encoders.size());
    for (size_t i = 0; i < encoders.size(); ++i)
        for (const ZKTFileNaming &former : recent)
            if (const ZKTFileNaming &naming = encoders[i].fileNaming;
                former.destination == naming.destination && former.dynamicFormat != naming.dynamicFormat)
                formerNamings[i].emplace_back(naming).setLocation(former);
    for (ZKTCheckFileNamesEntry &entry : entries) {
        KL::checkAbort();
        const SourceToConvert &source = sources[entry.userData];
        if (!WritesFile(entry.destination) || source.destinationUser || !entry.movedFile.IsEmpty() ||
            FileExists(entry.destination))
            continue;
        for (ZKTFileNaming &former : formerNamings[entry.encoder]) {
            const XStr path = former
                                  .fullPathForSource(source.namingPath(), source.info.get(),
                                                     GetFileExtension(entry.destination))
                                  .value_or(L"");
            if (!FileExists(path) || names.Find(path) || sourceFiles.contains(numbers.Of(path)))
                continue;
            const Song song = ReadSong(source, encoders[entry.encoder]),
                       existing(QXMediaFileInfo::readLiteInfoFromFile(path));
            if (song.IsSameSongByTags(existing) && song.HasSameLength(existing))
                entry.olderFile = path;
        }
    }
}

// Returns the files below a folder by their names, without those that were thrown away, on Windows also to
// "$RECYCLE.BIN".
std::multimap<XStr, XStr> ListFilesBelow(const XStr &folder)
{
    namespace fs = std::filesystem;
    std::multimap<XStr, XStr> files;
    std::error_code error;
    fs::recursive_directory_iterator entry(PathToOS(folder), fs::directory_options::skip_permission_denied,
                                           error);
    for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
        KL::checkAbort();
        const XStr path = PathFromOS(entry->path().native());
        if (!entry->is_directory(error))
            files.emplace(GetFileName(path), path);
        else if (const XStr name = GetFileName(path); name.StartsWith(L".") || name.StartsWith(L"$"))
            entry.disable_recursion_pending();
    }
    return files;
}

// Whether all effects leave the whole song. "Trim Silence" removes nothing that is heard.
bool KeepSongs(DSPChain effects)
{
    std::erase_if(effects,
                  [](const ChainEffect &effect) { return effect.Path.Equals(L"Trim Silence", true); });
    return KeepSound(effects);
}

// Finds the outputs of an earlier run that would stay beside the new ones.
class FormerFiles
{
public:
    FormerFiles(const std::vector<ZKTCheckFileNamesEntry> &outputs,
                const std::vector<SourceToConvert> &sources, const std::vector<ZKTMultiEncEntry> &encoders,
                const std::set<size_t> &sourceFiles, FileNumbers &numbers)
        : outputs_(outputs), sources_(sources), encoders_(encoders), sourceFiles_(sourceFiles),
          numbers_(numbers)
    {
        for (const ZKTMultiEncEntry &encoder : encoders)
            settings_.Add(EarlierOutputs::SettingsOf(encoder));
    }

    void FindOtherSettings(std::vector<ZKTCheckFileNamesEntry> &entries) const
    {
        for (ZKTCheckFileNamesEntry &entry : entries)
            entry.hasOtherSettings =
                !entry.justCopy && earlier_.HasSettings(entry.destination, settings_[entry.encoder]) == false;
    }

    // The user may have moved songs to other folders since, or renamed their folder.
    void FindMovedFiles(const std::vector<ZKTCheckFileNamesEntry *> &entries)
    {
        std::map<XStr, std::multimap<XStr, XStr>> filesByName;   // by the output folder
        for (ZKTCheckFileNamesEntry *const entry : entries) {
            const SourceToConvert &source = sources_[entry->userData];
            if (source.repeatsMovedFiles ||
                !std::ranges::count(earlier_.MadeFrom(source.source2.urlForConversion(), NamingOf(*entry)),
                                    entry->destination))
                continue;
            const XStr folder = NamingOf(*entry).Folder;
            const auto [files, isNew] = filesByName.try_emplace(folder);
            if (isNew)
                files->second = ListFilesBelow(folder);
            const auto [first, last] = files->second.equal_range(GetFileName(entry->destination));
            for (const XStr &path : std::ranges::subrange(first, last) | std::views::values)
                if (earlier_.MayBeMoved(entry->destination, path))
                    Consider(*entry, path);
        }
        RemoveCandidates([](const Song &song, const Song &existing, const Candidate &) {
            return !song.IsSameSong(existing);
        });
        for (const auto &[entry, path, _] : std::exchange(candidates_, {}))
            if (entry->movedFile.IsEmpty() && taken_.insert(path).second)
                entry->movedFile = path;
    }

    // If the tags or the path of a source have changed since, its output is still there under the name that
    // it got then. With an effect such as "Fade", it may be another version.
    void FindOfChangedSources(const std::vector<ZKTCheckFileNamesEntry *> &entries)
    {
        for (ZKTCheckFileNamesEntry *const entry : entries)
            for (const XStr &path :
                 earlier_.MadeFrom(sources_[entry->userData].source2.urlForConversion(), NamingOf(*entry))) {
                if (!KeepSongs(encoders_[entry->encoder].dspEffects) &&
                    earlier_.HasSettings(path, settings_[entry->encoder]) != true)
                    continue;
                Consider(*entry, path);
                Consider(*entry, earlier_.FindOnDiskOf(entry->destination, path));
            }
        RemoveOtherRecordings();
        TakeCandidates();
    }

    // A song that was ripped again, for example to correct the name of its album, is a new file. An older one
    // is another copy, as in a mix. The old output can be the only lossless copy left, which a lossy source
    // can't replace.
    void FindOfReplacedSources(const std::vector<ZKTCheckFileNamesEntry *> &entries)
    {
        const auto isLossless = [](const QXMediaFileInfo &info) {
            return IsLosslessSource(GetFileExtension(info.url), info.MediaProps.GetValue(L"Audio Quality"));
        };
        std::map<OutputNaming, std::vector<Lost>> lost;
        for (ZKTCheckFileNamesEntry *const entry : entries) {
            KL::checkAbort();
            if (!entry->formerFile.IsEmpty())
                continue;
            const auto [outputs, isNew] = lost.try_emplace(NamingOf(*entry));
            if (isNew)
                for (const XStr &path : earlier_.OfLostSources(outputs->first))
                    if (!IsWritten(path) && !taken_.contains(path)) {
                        const QXMediaFileInfo info = QXMediaFileInfo::readLiteInfoFromFile(path);
                        outputs->second.push_back({path, Song(info), isLossless(info)});
                    }
            if (outputs->second.empty())
                continue;
            const SourceToConvert &source = sources_[entry->userData];
            const Song song = ReadSong(source, encoders_[entry->encoder]);
            for (const Lost &old : outputs->second)
                if (song.MayBeSameSong(old.Contents) &&
                    !earlier_.IsOlderThanOutput(source.source2.urlForConversion(), old.Path) &&
                    (!old.IsLossless || isLossless(*source.readInfo())))
                    Consider(*entry, old.Path);
        }
        RemoveOtherRecordings();
        PreferSharedAlbums(lost, entries);
        TakeCandidates();
        for (const std::vector<Lost> &outputs : lost | std::views::values)
            KeepOtherAlbums(outputs, entries);
    }

    // The outputs of a copy that is converted, too, stay. So do those of another album with the same
    // recording, as in "Singles/CD1" and "Anthology/CD1".
    void FindOfCopiedSources(const std::vector<ZKTCheckFileNamesEntry *> &entries)
    {
        for (ZKTCheckFileNamesEntry *const entry : entries) {
            const SourceToConvert &source = sources_[entry->userData];
            const XStr &original = source.source2.urlForConversion();
            if (!entry->formerFile.IsEmpty())
                continue;
            for (const XStr &path : earlier_.MadeFromCopies(original, NamingOf(*entry))) {
                const XStr &copy = earlier_.SourceOf(path);
                const auto isOfSameAlbum = [&] {
                    return EndOfPath(copy, 2) == EndOfPath(original, 2) ||
                           ReadSong(source, encoders_[entry->encoder]).Texts[0] ==
                               Song(QXMediaFileInfo::readLiteInfoFromFile(path)).Texts[0];
                };
                if (!sourceFiles_.contains(numbers_.Of(copy)) && FileExists(path) && isOfSameAlbum())
                    Consider(*entry, path);
            }
        }
        RemoveOtherRecordings();
        TakeCandidates();
    }

private:
    struct Candidate {
        ZKTCheckFileNamesEntry *Entry;
        XStr Path;
        ReplaceableFiles State;   // before its audio is compared
    };
    struct Lost {   // an output whose source is gone
        XStr Path;
        Song Contents;
        bool IsLossless;
    };

    OutputNaming NamingOf(const ZKTCheckFileNamesEntry &entry) const
    {
        return OutputNaming::Of(encoders_[entry.encoder], entry.destination);
    }

    // Most runs never ask, and a phone takes long to find all files.
    bool IsWritten(const XStr &path)
    {
        if (!destinations_) {
            destinations_.emplace(numbers_);
            for (const ZKTCheckFileNamesEntry &output : outputs_)
                (void)destinations_->Add(output.destination);
        }
        return destinations_->Find(path) != nullptr;
    }

    void Consider(ZKTCheckFileNamesEntry &entry, const XStr &path)
    {
        if (path.StartsWith(NamingOf(entry).Folder) && FileExists(path) && !IsWritten(path) &&
            !sourceFiles_.contains(numbers_.Of(path)))
            candidates_.emplace_back(&entry, path).State.Add(path);
    }

    // The folder of a source, which stands for its album, and the extension of the output.
    using Album = std::pair<XStr, XStr>;
    Album OldAlbumOf(const XStr &path) const
    {
        return {GetParentFolder(earlier_.SourceOf(path)), GetFileExtension(path)};
    }
    Album NewAlbumOf(const ZKTCheckFileNamesEntry &entry) const
    {
        return {GetParentFolder(sources_[entry.userData].source2.urlForConversion()),
                GetFileExtension(entry.destination)};
    }

    // A deleted mix can have some of the recordings, or all of them and others.
    void PreferSharedAlbums(const std::map<OutputNaming, std::vector<Lost>> &lost,
                            const std::vector<ZKTCheckFileNamesEntry *> &entries)
    {
        std::map<Album, int> oldSongs, newSongs;
        for (const std::vector<Lost> &outputs : lost | std::views::values)
            for (const Lost &old : outputs)
                ++oldSongs[OldAlbumOf(old.Path)];
        for (const ZKTCheckFileNamesEntry *const entry : entries)
            ++newSongs[NewAlbumOf(*entry)];
        std::map<std::pair<Album, Album>, int> shared;
        for (const Candidate &candidate : candidates_)
            ++shared[{OldAlbumOf(candidate.Path), NewAlbumOf(*candidate.Entry)}];
        std::ranges::stable_sort(candidates_, {}, [&](const Candidate &candidate) {
            const Album old = OldAlbumOf(candidate.Path), album = NewAlbumOf(*candidate.Entry);
            return std::pair(-shared[{old, album}], oldSongs[old] + newSongs[album]);
        });
    }

    // An album that was ripped again has nearly the same songs, whatever its name is now, and whether or not
    // its discs have folders of their own. A best-of, a mix or an EP shares some songs with other albums, and
    // its files stay.
    void KeepOtherAlbums(const std::vector<Lost> &outputs,
                         const std::vector<ZKTCheckFileNamesEntry *> &entries) const
    {
        struct Songs {
            int All = 0, Replaced = 0;
            bool AreSame() const { return 4 * Replaced >= 3 * All; }
        };
        std::map<XStr, const Lost *> lost;
        std::map<Album, Songs> oldAlbums, newAlbums;
        for (const Lost &old : outputs) {
            lost[old.Path] = &old;
            ++oldAlbums[OldAlbumOf(old.Path)].All;
        }
        for (const ZKTCheckFileNamesEntry *const entry : entries) {
            const bool isReplacement = lost.contains(entry->formerFile);
            if (!isReplacement && !entry->formerFile.IsEmpty())
                continue;   // its source is known
            Songs &album = newAlbums[NewAlbumOf(*entry)];
            ++album.All;
            if (isReplacement) {
                ++album.Replaced;
                ++oldAlbums[OldAlbumOf(entry->formerFile)].Replaced;
            }
        }
        for (ZKTCheckFileNamesEntry *const entry : entries) {
            const auto found = lost.find(entry->formerFile);
            if (found == lost.end())
                continue;
            const Album old = OldAlbumOf(entry->formerFile), album = NewAlbumOf(*entry);
            const XStr &oldTitle = found->second->Contents.Texts[0];
            const bool wasReplacedInPlace =
                old.first == album.first &&
                (oldTitle.IsEmpty() ||
                 oldTitle == ReadSong(sources_[entry->userData], encoders_[entry->encoder]).Texts[0]);
            entry->isSourceDeleted =
                wasReplacedInPlace || (oldAlbums[old].AreSame() && newAlbums[album].AreSame());
            if (!entry->isSourceDeleted)
                entry->formerFile.Clear();
        }
    }

    // The source may hold another recording since. If only the format has changed, as often for a whole
    // collection, some seconds suffice as for other existing files. Otherwise the tags tell nothing. Effects
    // such as "Trim Silence" leave enough audio to recognise the song. If its file is shorter now than the
    // old output, that may be the only complete copy.
    void RemoveOtherRecordings()
    {
        RemoveCandidates([this](const Song &song, const Song &existing, const Candidate &candidate) {
            const ZKTCheckFileNamesEntry &entry = *candidate.Entry;
            if (!KeepsSound(encoders_[entry.encoder]))
                return (existing.LengthMs > song.LengthMs && !song.HasSameLength(existing)) ||
                       !song.HasSameAudioThroughout(existing, AudioExcerpt::CopyShiftMs);
            const bool hasSameName =
                RemoveFileExtension(candidate.Path) == RemoveFileExtension(entry.destination);
            return !(hasSameName && song.IsSameSong(existing)) &&
                   (!song.HasSameLength(existing) || !song.HasSameAudioThroughout(existing));
        });
    }

    // If a song had files in several formats, each one replaces its own.
    void TakeCandidates()
    {
        std::ranges::stable_partition(candidates_, [](const Candidate &candidate) {
            return GetFileExtension(candidate.Path) == GetFileExtension(candidate.Entry->destination);
        });
        for (const auto &[entry, path, state] : std::exchange(candidates_, {}))
            if (entry->formerFile.IsEmpty() && taken_.insert(path).second) {
                entry->formerFile = path;
                entry->comparedFormerFile = state;
            }
    }

    template <class Function>
    void RemoveCandidates(const Function &isOther)
    {
        ForEachInParallel(candidates_.size(), [&](size_t i) {
            Candidate &candidate = candidates_[i];
            const ZKTCheckFileNamesEntry &entry = *candidate.Entry;
            if (isOther(ReadSong(sources_[entry.userData], encoders_[entry.encoder]),
                        Song(QXMediaFileInfo::readLiteInfoFromFile(candidate.Path)), candidate))
                candidate.Path.Clear();
        });
        std::erase_if(candidates_, [](const Candidate &candidate) { return candidate.Path.IsEmpty(); });
    }

    const std::vector<ZKTCheckFileNamesEntry> &outputs_;
    const std::vector<SourceToConvert> &sources_;
    const std::vector<ZKTMultiEncEntry> &encoders_;
    const std::set<size_t> &sourceFiles_;
    FileNumbers &numbers_;
    std::optional<PathTable> destinations_;
    const EarlierOutputs earlier_;
    XStrList settings_;   // of the encoders
    std::vector<Candidate> candidates_;
    std::set<XStr> taken_;   // a copy of a renamed song has the same audio
};

}   // namespace

void FindEarlierFiles(std::vector<ZKTCheckFileNamesEntry> &entries,
                      const std::vector<SourceToConvert> &sources,
                      const std::vector<ZKTMultiEncEntry> &encoders, const std::set<size_t> &sourceFiles,
                      FileNumbers &numbers, PathTable &names)
{
    const UnsafeOutputs unsafe;
    std::vector<ZKTCheckFileNamesEntry *> newFiles, newVersions;
    for (ZKTCheckFileNamesEntry &entry : entries) {
        KL::checkAbort();
        const SourceToConvert &source = sources[entry.userData];
        // A card that was removed too early can have both files.
        const bool isNew = !FileExists(entry.destination) || source.unsafeOutputs.Find(entry.destination) ||
                           unsafe.Contains(entry.destination, source.source2.urlPerceived());
        if (isNew && !source.destinationUser && source.source2.concatURLs().IsEmpty() &&
            WritesFile(entry.destination))
            (KeepsSound(encoders[entry.encoder]) ? newFiles : newVersions).push_back(&entry);
    }
    FormerFiles former(entries, sources, encoders, sourceFiles, numbers);
    former.FindOtherSettings(entries);
    former.FindMovedFiles(newFiles);
    std::erase_if(newFiles, [](const auto *entry) { return !entry->movedFile.IsEmpty(); });
    FindOlderFiles(entries, sources, encoders, sourceFiles, numbers, names);
    former.FindOfChangedSources(newFiles);
    former.FindOfChangedSources(newVersions);
    former.FindOfReplacedSources(newFiles);
    former.FindOfCopiedSources(newFiles);
}
