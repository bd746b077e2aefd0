#include "apps/ripper/state/rip/plan.h"

#include "apps/ripper/state/rip/ripped_files.h"
#include "cdrip/verification/corrivex.h"
#include "conversion/album_folders.h"
#include "conversion/planned_outputs.h"
#include "core/clock.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/text/letter_case.h"
#include "core/text/text_tools.h"
#include "core/threads/abort.h"
#include "engine/module_lookup.h"
#include "engine/queries/audio_properties.h"
#include "engine/queries/media_format_filter.h"
#include "metadata/cache.h"
#include "naming/common_spelling.h"
#include "naming/variables.h"
#include "tags/playlists/cue_sheet.h"
#include "tasks/cue/cue_image_path.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <ranges>

namespace
{

XStr prepareFolder(ZKTMultiEncEntry &output)
{
    if (IsCueImageEncoder(output.encoder)) {
        const XListElementValue options(output.encoderArgsV2.strArgs);
        return GetCueImageFolder(options).IsEmpty() ? FormatMissingImageFolder(options) : XStr();
    }
    errno = 0;
    if (output.encoderDesc()->disableConvertToFolder || output.fileNaming.prepareFolder()) {
        const XStr reason = output.explainMissingPlaylistFolder();
        return reason.IsEmpty() ? XStr() : L"The folder for the playlist is missing.\n" + reason;
    }
    const bool isReadOnly = errno == EROFS || errno == EACCES || errno == EPERM;
    const bool isMissing = errno == ENODEV;
    auto &folder = output.fileNaming.destination;
    if (!folder || folder->friendlyName().IsEmpty())
        return L"Please select a valid output folder.";
    XStr problem = (isReadOnly ? L"The chosen destination folder cannot be written to:\n"
                               : L"The chosen destination folder is inaccessible:\n") +
                   folder->friendlyName();
    if (isMissing)
        problem += L"\n" + folder->missingDiskAdvice();
    return problem;
}

// Makes a duplicate name unique: "Song.flac" of track 3 becomes "3 Song.flac", then "3 1 Song.flac" and so
// on.
XStr fixDuplicateName(const XStr &path, std::set<XStr> &usedPaths, int trackNumber)
{
    XStr candidate = path;
    for (int attempt = 0; !usedPaths.insert(FoldCase(candidate)).second; ++attempt) {
        const XStr prefix =
            attempt == 0 ? XStr::Printf(L"%d ", trackNumber) : XStr::Printf(L"%d %d ", trackNumber, attempt);
        candidate = GetParentFolder(path) + prefix + GetFileName(path);
    }
    return candidate;
}

// Returns an empty path for an encoder that writes no file, and nothing if no name can be generated.
std::optional<XStr> findPath(ZKTMultiEncEntry &output, const PlannedTrack &track, std::set<XStr> &usedPaths,
                             CommonSpelling &spelling)
{
    if (output.encoderDesc()->disableConvertToFolder)
        return XStr();
    const std::optional<XStr> path =
        output.fileNaming.fullPathForSource({}, &track.info, output.outputExtension());
    return path ? std::optional(spelling.Find(fixDuplicateName(*path, usedPaths, track.number)))
                : std::nullopt;
}

// Returns the name that a track would get with another value of a field.
XStr nameWith(const ZKTMultiEncEntry &output, const PlannedTrack &track, const XStr &field, const XStr &value)
{
    QXMediaFileInfo info = track.info;
    info.IDTags.SetValue(field, value);
    return output.fileNaming.subPathForSource({}, &info).value_or(XStr());
}

// Returns the field in which the user can tell this disc from others with the same names: its number, if it
// has none yet, or its album. Lookups number single discs 1/1, and often those of audio books, too.
XStr findSeparatingField(const ZKTMultiEncEntry &output, const PlannedTrack &track)
{
    const XStr disc = track.info.IDTags.GetValue(L"Disc"), album = track.info.IDTags.GetValue(L"Album");
    if ((disc.ToInt64() <= 0 || disc == L"1/1") &&
        nameWith(output, track, L"Disc", L"2") != nameWith(output, track, L"Disc", disc))
        return L"Disc";
    return nameWith(output, track, L"Album", album + L" 2") != nameWith(output, track, L"Album", album)
               ? L"Album"
               : L"";
}

// Whether this is the CUE sheet of an image with tracks that are not ripped now.
bool hasOtherTracks(const XStr &path, const std::vector<PlannedTrack> &tracks)
{
    if (!path.EndsWith(L".cue", true))
        return false;
    return std::ranges::any_of(ReadCueSheet(path).Tracks, [&](const CueSheet::Track &old) {
        return std::ranges::none_of(tracks, [&](const PlannedTrack &track) {
            return track.isChecked && track.writtenInfo.IDTags.GetValue(L"Track").ToInt64() == old.Number;
        });
    });
}

// Whether this is the CUE sheet of an image without some of the tracks that are ripped now.
bool lacksTracks(const XStr &path, const std::vector<PlannedTrack> &tracks)
{
    const std::vector<CueSheet::Track> old = ReadCueSheet(path).Tracks;
    return !old.empty() && std::ranges::any_of(tracks, [&](const PlannedTrack &track) {
        const int64_t number = track.writtenInfo.IDTags.GetValue(L"Track").ToInt64();
        return track.isChecked && number > 0 &&
               std::ranges::count(old, number, &CueSheet::Track::Number) == 0;
    });
}

bool hasOtherLength(int64_t lengthMs, const PlannedTrack &track)
{
    constexpr int64_t toleranceMs = 500;   // some formats add silence
    return std::abs(lengthMs - track.writtenInfo.lengthMS()) > toleranceMs;
}

// Whether this is the CUE sheet of an image with other lengths.
bool hasOtherLengths(const XStr &path, const std::vector<PlannedTrack> &tracks)
{
    if (!path.EndsWith(L".cue", true))
        return false;
    const std::vector<CueSheet::Track> old = ReadCueSheet(path).Tracks;
    const auto numberOf = [](const PlannedTrack &track) {
        return track.writtenInfo.IDTags.GetValue(L"Track").ToInt64();
    };
    for (size_t i = 0; i + 1 < old.size(); ++i) {
        const auto track = std::ranges::find(tracks, old[i].Number, numberOf);
        if (track != tracks.end() && hasOtherLength(old[i + 1].StartMs - old[i].StartMs, *track))
            return true;
    }
    return false;
}

// Counts what tells that an existing file does not hold this track.
int countDifferences(const QXMediaFileInfo &file, const PlannedTrack &track)
{
    const int64_t number = file.IDTags.GetValue(L"Track").ToInt64();
    return (number > 0 && number != track.writtenInfo.IDTags.GetValue(L"Track").ToInt64()) +
           hasOtherLength(file.lengthMS(), track);
}

NTag writtenTags(const PlannedTrack &track, const ZKTMultiEncEntry &output)
{
    NTag tags = track.writtenInfo.IDTags;
    NamingApplyTagEffects(tags, WriteDSPChain(output.dspEffects));
    return tags;
}

// Returns the last rip of this track to this file, or null.
const RippedFile *findRip(const XStr &path, const PlannedTrack &track)
{
    const auto rip = std::ranges::find(track.rippedFiles, path, &RippedFile::Path);
    return rip == track.rippedFiles.end() ? nullptr : &*rip;
}

// Whether a file is as a rip of this track has left it.
bool isOwnFile(const XStr &path, const PlannedTrack &track)
{
    const RippedFile *const rip = findRip(path, track);
    return rip && isAsRipped(*rip);
}

// If the user has moved the files of a track to its present path, as when its album was renamed and got the
// same name here, they are still known. The paths are those of planOutputs.
void findMovedFiles(ZKTCheckFilenamesState &state, std::vector<PlannedTrack> &tracks,
                    const std::vector<std::optional<XStr>> &paths)
{
    for (auto next = paths.begin(); PlannedTrack & track : tracks)
        for (size_t encoder = 0; encoder < state.encoders.size(); ++encoder) {
            const std::optional<XStr> &path = *next++;
            if (!path || path->IsEmpty() || findRip(*path, track) || !FileExists(*path))
                continue;
            const auto isMoved = [&](const RippedFile &file) {
                RippedFile moved = file;
                moved.Path = *path;
                return file.Start != 0 && GetFileName(file.Path) == GetFileName(*path) && isAsRipped(moved) &&
                       !FileExists(file.Path);
            };
            const auto file = std::ranges::find_if(track.rippedFiles, isMoved);
            if (file != track.rippedFiles.end())
                state.movedFiles[std::exchange(file->Path, *path)] = *path;
        }
}

// Returns the file of a track that no rip has replaced yet, or an empty path. If the title was corrected
// since, it still has its old name, and the new one can be that of another track's file.
XStr findExistingFile(const XStr &path, const PlannedTrack &track, const std::vector<PlannedTrack> &tracks,
                      const std::set<XStr> &newPaths)
{
    const auto hasOldName = [&](const RippedFile &file) {
        return GetParentFolder(file.Path) == GetParentFolder(path) &&
               GetFileExtension(file.Path) == GetFileExtension(path) && !newPaths.contains(file.Path) &&
               FileExists(file.Path);
    };
    const auto wasRippedTo = [&](const PlannedTrack &other) { return findRip(path, other) != nullptr; };
    const bool exists = !path.IsEmpty() && FileExists(path);
    if (path.IsEmpty() || (exists && wasRippedTo(track)))
        return path;
    const auto old = std::ranges::find_if(track.rippedFiles, hasOldName);
    if (old != track.rippedFiles.end())
        return old->Path;
    return exists && std::ranges::none_of(tracks, wasRippedTo) ? path : XStr();
}

// Knows the files that were ripped from other discs.
class OtherRips
{
public:
    explicit OtherRips(const DiscRecord &disc) : disc_(disc) {}
    const DiscRecord &disc() const { return disc_; }   // the one that is ripped now
    // Whether a file is from the rip of another disc. If it was changed since, it may have been replaced.
    bool include(const XStr &path, bool mayBeChanged)
    {
        const auto file = files().find(path);
        return file != files().end() && (mayBeChanged || !wasChangedAfter(path, file->second));
    }

    XStrList findIn(const XStr &folder)
    {
        XStrList found;
        for (const auto &[path, time] : files())
            if (GetParentFolder(path) == folder && FileExists(path))
                found.Add(path);
        return found;
    }

private:
    const std::map<XStr, uint64_t> &files()
    {
        if (!files_)
            files_ = ListFilesOfOtherDiscs(disc_);
        return *files_;
    }

    const DiscRecord &disc_;
    std::optional<std::map<XStr, uint64_t>> files_;   // read when they are needed
};

// Without a number, a disc counts as the first.
int64_t discNumberOf(const NTag &tags)
{
    return std::max<int64_t>(tags.GetValue(L"Disc").ToInt64(), 1);
}

// Returns the folder that a track would get if its album had this name.
XStr folderWithAlbum(const ZKTMultiEncEntry &output, const PlannedTrack &track, const XStr &album)
{
    return GetParentFolder(nameWith(output, track, L"Album", album));
}

// Whether the naming pattern gives each album folders of its own.
bool separatesAlbums(const ZKTMultiEncEntry &output, const PlannedTrack &track)
{
    const XStr album = track.info.IDTags.GetValue(L"Album");
    return folderWithAlbum(output, track, album) != folderWithAlbum(output, track, album + L" 2");
}

// Finds albums that new songs would divide into several folders, such as "Clueso/Hits" and "Mia/Hits". If the
// album already has songs in two of them, the user has agreed.
void findDividedAlbums(ZKTCheckFilenamesState &state, const std::vector<PlannedTrack> &tracks)
{
    struct Album {
        std::set<XStr> folders, usedFolders;
        bool hasNewSong = false;
    };
    std::map<std::pair<size_t, XStr>, Album> albums;   // by encoder and title
    const auto addSong = [&](const XStr &path, size_t encoder, size_t index, bool exists) {
        const PlannedTrack &track = *std::ranges::find(tracks, index, &PlannedTrack::index);
        if (path.IsEmpty() || state.otherDiscs.contains(path) ||
            !separatesAlbums(state.encoders[encoder], track))
            return;
        Album &album = albums[{encoder, track.info.IDTags.GetValue(L"Album")}];
        album.folders.insert(GetParentFolder(path));
        if (exists)
            album.usedFolders.insert(GetParentFolder(path));
        else
            album.hasNewSong = true;
    };
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        addSong(entry.destination, entry.encoder, entry.userData,
                state.alreadyExists.contains(entry.destination));
    for (const ZKTSkippedSource &skipped : state.skipped)
        addSong(skipped.existingOutput, skipped.encoder, skipped.userData, true);
    for (auto &[key, album] : albums) {
        for (const PlannedTrack &track : tracks)
            for (const RippedFile &file : track.rippedFiles)   // it may have been deleted since
                if (const XStr folder = GetParentFolder(file.Path); album.folders.contains(folder))
                    album.usedFolders.insert(folder);
        if (album.hasNewSong && album.folders.size() > 1 && album.usedFolders.size() < 2)
            state.dividedAlbums[key.second].merge(album.folders);
    }
}

// Finds out whether the new songs would be alone in a folder, because the user has renamed the album since
// the disc's other songs were ripped. The paths are those of planOutputs.
void findSongsLeftBehind(ZKTCheckFilenamesState &state, const std::vector<PlannedTrack> &tracks,
                         const std::vector<std::optional<XStr>> &paths)
{
    std::set<XStr> newFolders;
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        if (!entry.destination.IsEmpty())
            newFolders.insert(GetParentFolder(entry.destination));
    for (const XFileName &path : state.alreadyExists)
        newFolders.erase(GetParentFolder(path));
    for (const ZKTSkippedSource &skipped : state.skipped)
        newFolders.erase(GetParentFolder(skipped.existingOutput));
    for (const PlannedTrack &track : tracks)
        for (const RippedFile &file : track.rippedFiles)
            if (const XStr folder = GetParentFolder(file.Path);
                newFolders.contains(folder) && FileExists(file.Path))
                newFolders.erase(folder);
    for (auto next = paths.begin(); const PlannedTrack &track : tracks)
        for (const ZKTMultiEncEntry &output : state.encoders) {
            const std::optional<XStr> &path = *next++;
            if (track.isChecked || !path || !newFolders.contains(GetParentFolder(*path)))
                continue;
            const auto file = std::ranges::find_if(
                track.rippedFiles, [&](const RippedFile &each) { return isOfOutput(each, output, *path); });
            if (file == track.rippedFiles.end())
                continue;
            state.formerFolder = GetParentFolder(file->Path);
            state.isFormerFolderInUse = FileExists(file->Path);
            if (const XStr folder = GetParentFolder(*path); IsFolder(folder))
                state.existingFolder = folder;
            return;
        }
}

// The parts of an audio book can all have the same length, which then tells nothing.
bool hasLengthOfOnly(const PlannedTrack &track, const QXMediaFileInfo &file,
                     const std::vector<PlannedTrack> &tracks)
{
    const auto hasItsLength = [&](const PlannedTrack &other) {
        return !hasOtherLength(file.lengthMS(), other);
    };
    return hasItsLength(track) && std::ranges::count_if(tracks, hasItsLength) == 1;
}

// Whether a file with the number of this track holds its song, perhaps in another format or edition. Titles
// may have been corrected.
bool isSameSong(const QXMediaFileInfo &file, const PlannedTrack &track,
                const std::vector<PlannedTrack> &tracks)
{
    constexpr int64_t maxDifferenceMs = 5000;   // of editions
    const XStr title = file.IDTags.GetValue(L"Title");
    return hasLengthOfOnly(track, file, tracks) ||
           (!IsDefaultTitle(title) && title.Equals(track.writtenInfo.IDTags.GetValue(L"Title"), true) &&
            std::abs(file.lengthMS() - track.writtenInfo.lengthMS()) <= maxDifferenceMs);
}

struct Song {
    XStr Path;
    NTag Tags;
};

// Returns the songs of the album's other discs that no known rip has written to its folder: they were copied
// there, or the settings are new. Files of this disc, from an earlier rip or in another format, don't count.
std::vector<Song> findSongsOfUnknownDiscs(const XStr &folder, const std::vector<PlannedTrack> &tracks,
                                          const ZKTMultiEncEntry &output, OtherRips &otherRips)
{
    // A range that is ripped as one is a single track of a disc that has more.
    int64_t lastNumber = otherRips.disc().TOCs.CDTocRawLBA.LastTrack;
    for (const PlannedTrack &track : tracks)
        lastNumber = std::max(lastNumber, writtenTags(track, output).GetValue(L"Track").ToInt64());
    const XStr album = writtenTags(tracks[0], output).GetValue(L"Album");
    const QXMediaFormatFilter formats;
    std::vector<Song> songs;
    std::map<int64_t, int> differences;   // by disc number: how many more songs are different than the same
    std::map<int64_t, std::set<size_t>> found;   // by disc number: the tracks whose lengths are there, too
    XFindFile file(L"*.*", folder);
    while (file.FindNext()) {
        KL::checkAbort();
        if (file.IsDirectory() || !formats.isMediaFile(file) || otherRips.include(file, true))
            continue;
        const QXMediaFileInfo info = QXMediaFileInfo::readLiteInfoFromFile(file);
        if (!info.IDTags.GetValue(L"Album").Equals(album, true))
            continue;
        songs.push_back({file, info.IDTags});
        const int64_t number = info.IDTags.GetValue(L"Track").ToInt64();
        const auto track = std::ranges::find_if(tracks, [&](const PlannedTrack &each) {
            return writtenTags(each, output).GetValue(L"Track").ToInt64() == number;
        });
        if (track != tracks.end() && hasLengthOfOnly(*track, info, tracks))
            found[discNumberOf(info.IDTags)].insert(track->index);
        if (track != tracks.end())
            differences[discNumberOf(info.IDTags)] += isSameSong(info, *track, tracks) ? -1 : 1;
        else if (number > lastNumber)   // a single has fewer tracks than its album
            ++differences[discNumberOf(info.IDTags)];
    }
    // A single song can be another version that was bought. An edition that begins with this whole disc may
    // have any number of further songs, but so does the album of a single.
    constexpr size_t minTracks = 4;
    const bool isSingle = tracks.size() < minTracks;
    std::erase_if(songs, [&](const Song &song) {
        const int64_t disc = discNumberOf(song.Tags);
        return differences[disc] <= 1 || (!isSingle && found[disc].size() == tracks.size());
    });
    return songs;
}

// Many players sort the songs of an album by the numbers of disc and track, and others by their file names.
// Finds out whether they would mix this disc with another one in the album's folder. Its unchecked tracks
// count, too: once one of its files is there, the user isn't asked again. The paths are those of planOutputs.
void findMixedDisc(ZKTCheckFilenamesState &state, size_t encoder, const std::vector<PlannedTrack> &tracks,
                   const std::vector<std::optional<XStr>> &paths, OtherRips &otherRips,
                   const std::vector<SongBeingRipped> &ofOtherWindows)
{
    const ZKTMultiEncEntry &output = state.encoders[encoder];
    const XStr folder = GetParentFolder(
        std::ranges::find(state.entries, encoder, &ZKTCheckFileNamesEntry::encoder)->destination);
    const auto isInFolder = [&](const RippedFile &file) {
        return GetParentFolder(file.Path) == folder && FileExists(file.Path) &&
               GetFileExtension(file.Path) == output.outputExtension();
    };
    const auto sharesItAlready = [&](const PlannedTrack &track) {
        return std::ranges::any_of(track.rippedFiles, isInFolder);
    };
    if (folder.IsEmpty() || !separatesAlbums(output, tracks[0]) ||
        std::ranges::any_of(tracks, sharesItAlready))
        return;
    using Names = std::map<XStr, int64_t>;   // of files, with the places of their tracks on the disc
    const auto nameOf = [](const XStr &path) { return FoldCase(GetFileName(path)); };
    std::set<int64_t> numbers;
    for (const PlannedTrack &track : tracks)
        numbers.insert(writtenTags(track, output).GetValue(L"Track").ToInt64());
    Names names;
    for (size_t i = 0; i < tracks.size(); ++i)
        if (const auto &path = paths[i * state.encoders.size() + encoder];
            path && GetParentFolder(*path) == folder)
            names[nameOf(*path)] = static_cast<int64_t>(i);
    // By the numbers of their discs and their extensions, since each format may have names of its own.
    std::map<std::pair<int64_t, XStr>, Names> others;
    const auto addSong = [&](const XStr &path, const NTag &tags) {
        others[{discNumberOf(tags), GetFileExtension(path)}][nameOf(path)] =
            tags.GetValue(L"Track").ToInt64();
    };
    for (const XStr &path : otherRips.findIn(folder))
        addSong(path, QXMediaFileInfo::readLiteInfoFromFile(path).IDTags);
    for (const Song &song : findSongsOfUnknownDiscs(folder, tracks, output, otherRips))
        addSong(song.Path, song.Tags);
    for (const SongBeingRipped &song : ofOtherWindows)
        if (!song.IsOfSameDisc && GetParentFolder(song.Path) == folder)
            addSong(song.Path, song.Tags);
    const int64_t disc = discNumberOf(writtenTags(tracks[0], output));
    for (const auto &[key, other] : others)
        if (key.first == disc && std::ranges::any_of(other | std::views::values, [&](int64_t track) {
                return numbers.contains(track);
            })) {
            state.repeatedDiscNumber = disc;
            return;
        }
    const auto isInOrder = [](const Names &songs) {
        return !songs.empty() && std::ranges::is_sorted(songs | std::views::values);
    };
    const bool lacksDisc =
        nameWith(output, tracks[0], L"Disc", L"8") == nameWith(output, tracks[0], L"Disc", L"9");
    if (lacksDisc && isInOrder(names) &&
        std::ranges::any_of(others | std::views::values, [&](const Names &other) {
            return isInOrder(other) && DoNamesAlternate(names, other);
        }))
        state.encodersMixingDiscs.insert(encoder);
}

// Returns the reason if another window is writing the same files. This rip's would only get numbers.
XStr findSongsBeingRipped(const ZKTCheckFilenamesState &state,
                          const std::vector<SongBeingRipped> &ofOtherWindows)
{
    XStrList tracks;
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        for (const SongBeingRipped &song : ofOtherWindows)
            if (song.IsOfSameDisc && entry.songs().Find(song.Path))
                tracks.Append({entry.trackName.c_str()}, false);
    if (tracks.IsEmpty())
        return {};
    return L"Another window is already ripping these songs, or has a question about them. They are from this "
           L"disc or a copy of it:\n" +
           tracks.Join(L", ") + L"\nWait until it has finished, or uncheck them.";
}

bool hasTagsOfOtherDisc(const NTag &file, const NTag &track)
{
    const int64_t disc = file.GetValue(L"Disc").ToInt64();
    const XStr album = file.GetValue(L"Album");
    return (disc > 0 && disc != discNumberOf(track)) ||
           (!album.IsEmpty() && !album.Equals(track.GetValue(L"Album"), true));
}

// For files that the ripper's cache doesn't know, since they were moved or are from another computer. A later
// edition can have the tracks of the first one.
bool isOfOtherRelease(const NTag &file, const NTag &track, const DiscRecord &disc)
{
    const XStr id = file.GetValue(L"CorrivexDiscID");
    return (!id.IsEmpty() && !id.StartsWith(GetVerificationRecordName(disc.TOCs.CDTocCDExtraLBA) + L"-")) ||
           AreOtherEditions(file.GetValue(L"UPC"), track.GetValue(L"UPC"));
}

// Reads an existing file with the name of a track, and notes whose it is. The tags of the disc's own files
// may have been corrected since.
QXMediaFileInfo examineFile(ZKTCheckFilenamesState &state, const XStr &path, const PlannedTrack &track,
                            size_t encoder, OtherRips &otherRips)
{
    QXMediaFileInfo file = QXMediaFileInfo::readLiteInfoFromFile(path);
    const bool isOwn = isOwnFile(path, track);
    const bool wasRipped = findRip(path, track) != nullptr;
    const NTag tags = writtenTags(track, state.encoders[encoder]);
    const bool isOfOtherDisc =
        !isOwn && (hasTagsOfOtherDisc(file.IDTags, tags) || otherRips.include(path, !wasRipped) ||
                   (!wasRipped && isOfOtherRelease(file.IDTags, tags, otherRips.disc())));
    if (isOwn)
        state.ownFiles.insert(path);
    else if (wasRipped)
        state.changedFiles.insert(path);
    if (isOfOtherDisc)
        state.otherDiscs.insert(path);
    else if (isOwn || countDifferences(file, track) == 0)
        state.sameTracks.insert(path);
    const DiscRecord &disc = otherRips.disc();
    if (!isOfOtherDisc && !hasOtherLength(file.lengthMS(), track) &&
        file.IDTags.GetValue(L"CorrivexDiscID") ==
            MakeVerifiedTrackId(disc.TOCs.CDTocCDExtraLBA, disc.Tracks[track.index].Number))
        state.taggedResults[path] = file.IDTags.GetValue(L"CorrivexResult");
    return file;
}

// After titles were corrected, a file can have the name of one track and hold another one. Neither its number
// nor its length is certain: the user may have changed the number of the first track, and effects the length.
const PlannedTrack &findTrackIn(const QXMediaFileInfo &file, bool isOfOtherDisc, const PlannedTrack &named,
                                const std::vector<PlannedTrack> &tracks)
{
    const PlannedTrack *held = &named;
    for (const PlannedTrack &track : tracks)
        if (countDifferences(file, track) < countDifferences(file, *held))
            held = &track;
    return isOfOtherDisc && countDifferences(file, *held) > 0 ? named : *held;
}

// The episodes of a series can have the same titles, and several tracks that were ripped as one have the name
// of the first. The user may also have cut a song. Only the length tells, but effects change that, too. Most
// damaged files still state their whole length.
bool mayHoldOtherAudio(const XStr &path, const QXMediaFileInfo &file, const PlannedTrack &held)
{
    return file.lengthMS() > 0 && hasOtherLength(file.lengthMS(), held) && !isOwnFile(path, held);
}

// Apple Lossless and AAC have the same extension, for example. The disc may not be there any more when the
// user wants the better file back.
bool losesQuality(const XStr &path, const QXMediaFileInfo &existing, const ZKTMultiEncEntry &output)
{
    const bool isOfEitherKind = IsOneOfNoCase(GetFileExtension(path), {L".m4a", L".wv", L".ogg"});
    clQxEncoder encoder;
    return isOfEitherKind && IsLosslessQuality(existing.MediaProps.GetValue(L"Audio Quality")) &&
           LoadEncoder(output.encoder, encoder, {}) &&
           !encoder.Has(Property::IsLossless, output.encoderArgsV2.strArgs);
}

// The discs of a set may have songs with the same number and title. By default, none replaces that of another
// disc or of a track that is not ripped now, and no image replaces one with more tracks. All tracks of a CD
// can be in one image, so each file is judged only once. hasOtherAudio: whether a file with the name of an
// unchecked track holds another song.
void keepOtherSongs(ZKTCheckFilenamesState &state, const std::vector<PlannedTrack> &tracks,
                    bool hasOtherAudio, OtherRips &otherRips)
{
    std::map<XStr, bool> isKept;
    for (ZKTCheckFileNamesEntry &entry : state.entries) {
        const auto track = std::ranges::find(tracks, entry.userData, &PlannedTrack::index);
        for (const XStr &path : entry.songs()) {
            if (!state.alreadyExists.contains(path))
                continue;
            const auto [kept, isNew] = isKept.try_emplace(path);
            if (isNew) {
                const QXMediaFileInfo file = examineFile(state, path, *track, entry.encoder, otherRips);
                const bool isImage = entry.destination.IsEmpty();
                if (isImage && hasOtherLengths(path, tracks))
                    state.otherDiscs.insert(path);
                const bool isOther = state.otherDiscs.contains(path);
                const PlannedTrack &held = isImage ? *track : findTrackIn(file, isOther, *track, tracks);
                if (&held != &*track)
                    entry.renamedSource = held.index;
                const bool isOtherAudio = !isImage && !isOther && mayHoldOtherAudio(path, file, held);
                hasOtherAudio = hasOtherAudio || isOtherAudio;
                if (!isImage && losesQuality(path, file, state.encoders[entry.encoder]))
                    state.losslessFiles.insert(path);
                kept->second = isOther || !held.isChecked || hasOtherTracks(path, tracks) || isOtherAudio ||
                               state.losslessFiles.contains(path);
            }
            entry.checked = entry.checked && !kept->second;
        }
    }
    // Further tracks of that disc may have the length of these, most of all in an audio book.
    state.mayMeetOtherFiles = state.mayMeetOtherFiles || hasOtherAudio;
    if (state.mayMeetOtherFiles)
        std::erase_if(state.sameTracks, [&](const XStr &path) {
            return std::ranges::none_of(
                tracks, [&](const PlannedTrack &track) { return findRip(path, track) != nullptr; });
        });
}

// Removes the results of the previous rip, and empty fields. The old checksum is kept for comparison, and all
// results in case that this rip is cancelled.
void removeOldResults(STCDTrack &track)
{
    track.EarlierResults = track.MetaData.Read([](const NTag &tag) {
        NTag results;
        std::ranges::copy_if(tag.Tags, std::back_inserter(results.Tags), IsRipResult, &STInternalTag::Name);
        return results;
    });
    // A rip that failed or was cancelled has no checksum, so the one before it stays.
    if (const XStr crc = track.MetaData.GetValue(L"_CRC"); !crc.IsEmpty())
        track.LastRipCRC = static_cast<uint32_t>(crc.HexToUInt64());
    track.RemoveRipResults();
    track.MetaData.Edit([](NTag &tag) {
        if (const XStr rating = tag.TakeValue(L"Rating"); rating.ToInt64() != 0)
            tag.Add(L"Rating", rating);
        std::erase_if(tag.Tags, [](const STInternalTag &element) {
            return element.Value.IsEmpty() && element.Data.empty();
        });
    });
}

// The cache stores no paths of images, so only the time tells whether one is from the last rip.
void findEarlierImages(ZKTCheckFilenamesState &state, const std::vector<PlannedTrack> &tracks)
{
    for (ZKTCheckFileNamesEntry &entry : state.entries) {
        if (!IsCueImageEncoder(state.encoders[entry.encoder].encoder) || entry.ownFiles.IsEmpty())
            continue;
        const XStr image = entry.ownFiles[0];
        if (!state.alreadyExists.contains(image) || lacksTracks(RemoveFileExtension(image) + L".cue", tracks))
            continue;
        entry.earlierImage = image;
        const auto track = std::ranges::find(tracks, entry.userData, &PlannedTrack::index);
        if (const RippedFile *const rip = findRip({}, *track)) {
            RippedFile file = *rip;
            file.Path = image;
            entry.isOwnImage = isAsRipped(file);
        }
    }
}

// Returns what is known about this file of the track if it still exists.
RippedFile findRippedFile(const ZKTCheckFilenamesState &state, const XStr &path, const XStr &storedPath,
                          const std::vector<RippedFile> &rippedFiles)
{
    const auto file = std::ranges::find(rippedFiles, storedPath, &RippedFile::Path);
    return file != rippedFiles.end() && state.alreadyExists.contains(path) ? *file : RippedFile();
}

void queueTrack(STCDTrack &track)
{
    removeOldResults(track);
    track.Status = TrackStatus::Queued;
    track.PCRipDone = 0;
    track.PCEncodeDone = 0;
    track.RippingOrRipped = true;
    track.ThisTrackUserCancelled = false;
    track.lstTrackEncoders.clear();
}

}   // namespace

XStr planOutputs(ZKTCheckFilenamesState &state, std::vector<PlannedTrack> tracks, const DiscRecord &disc,
                 const std::vector<SongBeingRipped> &ofOtherWindows)
{
    for (ZKTMultiEncEntry &output : state.encoders)
        if (XStr problem = prepareFolder(output); !problem.IsEmpty())
            return problem;
    std::vector<PlannedOutputs> planned(state.encoders.begin(), state.encoders.end());
    std::set<XStr> usedPaths;
    CommonSpelling spelling;
    OtherRips otherRips(disc);
    std::vector<std::optional<XStr>> paths;   // as many for each track as there are encoders
    std::set<XStr> newPaths;
    for (const PlannedTrack &track : tracks)
        for (ZKTMultiEncEntry &output : state.encoders) {
            paths.push_back(findPath(output, track, usedPaths, spelling));
            if (track.isChecked && paths.back())
                newPaths.insert(*paths.back());
        }
    findMovedFiles(state, tracks, paths);
    for (const PlannedTrack &track : tracks)
        for (const RippedFile &file : track.rippedFiles)
            if (FileExists(file.Path) && isAsRipped(file))
                state.unchangedFiles.insert(file.Path);
    bool hasOtherAudio = false;
    for (auto next = paths.begin(); const PlannedTrack &track : tracks) {
        for (size_t encoder = 0; encoder < state.encoders.size(); ++encoder) {
            const std::optional<XStr> &path = *next++;
            const XStr existing = path ? findExistingFile(*path, track, tracks, newPaths) : XStr();
            if (!track.isChecked) {
                if (existing.IsEmpty())
                    continue;
                state.skipped.push_back({{}, existing, encoder, track.index});
                const QXMediaFileInfo file = examineFile(state, existing, track, encoder, otherRips);
                const bool isOther = state.otherDiscs.contains(existing);
                const PlannedTrack &held = findTrackIn(file, isOther, track, tracks);
                hasOtherAudio = hasOtherAudio || (!isOther && mayHoldOtherAudio(existing, file, held));
                continue;
            }
            if (!path)
                return state.noNamesMessage;
            ZKTCheckFileNamesEntry &entry = state.entries.emplace_back();
            entry.trackName =
                L"Track " + XStr::FromInt64(track.writtenInfo.IDTags.GetValue(L"Track").ToInt64());
            entry.destination = *path;
            entry.encoder = encoder;
            entry.userData = track.index;
            if (existing != *path && !existing.IsEmpty()) {
                entry.olderFile = existing;
                examineFile(state, existing, track, encoder, otherRips);
            }
            planned[encoder].AddFilesTo(entry, [&] { return &track.writtenInfo; });
        }
    }
    if (XStr problem = findSongsBeingRipped(state, ofOtherWindows); !problem.IsEmpty())
        return problem;
    if (!tracks.empty())
        state.separatingField = findSeparatingField(state.encoders[0], tracks[0]);
    AddPlaylists(state, planned);
    state.updateExistingFiles();
    findEarlierImages(state, tracks);
    keepOtherSongs(state, tracks, hasOtherAudio, otherRips);
    findDividedAlbums(state, tracks);
    findSongsLeftBehind(state, tracks, paths);
    const auto isNew = [&](const XStr &path) { return !state.alreadyExists.contains(path); };
    const auto isNewOrOfOtherDisc = [&](const XStr &path) {
        return isNew(path) || state.otherDiscs.contains(path);
    };
    for (size_t encoder = 0; encoder < state.encoders.size(); ++encoder) {
        XStrList songs;
        for (const ZKTCheckFileNamesEntry &entry : state.entries)
            if (entry.encoder == encoder)
                songs.Append(entry.songs(), false);
        if (state.repeatedDiscNumber == 0 && std::ranges::any_of(songs, isNew) &&
            std::ranges::all_of(songs, isNewOrOfOtherDisc))
            findMixedDisc(state, encoder, tracks, paths, otherRips, ofOtherWindows);
    }
    return {};
}

std::vector<SongBeingRipped> listSongs(const ZKTCheckFilenamesState &state,
                                       const std::vector<PlannedTrack> &tracks)
{
    std::vector<SongBeingRipped> songs;
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        for (const XStr &path : entry.checked ? entry.songs() : XStrList())
            songs.push_back(
                {path, writtenTags(*std::ranges::find(tracks, entry.userData, &PlannedTrack::index),
                                   state.encoders[entry.encoder])});
    return songs;
}

void queueTracks(const ZKTCheckFilenamesState &state, CDDATrackList &disc)
{
    disc.earlierRips = state.sameTracks;
    disc.ripStart = GetTimeTicks();
    for (RippedFile &file : disc.rippedFiles)
        if (const auto moved = state.movedFiles.find(file.Path); moved != state.movedFiles.end())
            file.Path = moved->second;
    const std::vector<STCDTrack *> tracks = disc.trackRecords();
    const bool deemphasize = XRegistry::GetDWORD(L"NoDeemphasis") == 0;
    for (STCDTrack *track : tracks) {
        if (track->Status != TrackStatus::Error)
            track->Status = TrackStatus::Idle;
        track->lstEarlierOutputs.clear();
    }
    std::set<XFileName> written;   // the user may have typed the name of a skipped one
    bool writesImage = false;
    for (const ZKTCheckFileNamesEntry &entry : state.entries) {
        if (!entry.checked)
            continue;
        written.insert(entry.destination);
        writesImage = writesImage || IsCueImageEncoder(state.encoders[entry.encoder].encoder);
    }
    for (const ZKTSkippedSource &skipped : state.skipped)
        if (!written.contains(skipped.existingOutput))
            tracks[skipped.userData]->lstEarlierOutputs.push_back(
                {skipped.existingOutput, skipped.encoder, state.otherDiscs.contains(skipped.existingOutput),
                 state.ownFiles.contains(skipped.existingOutput)});
    int unnamed = 0;
    for (const ZKTCheckFileNamesEntry &entry : state.entries) {
        STCDTrack &track = *tracks[entry.userData];
        if (!entry.checked) {
            if (state.alreadyExists.contains(entry.destination) && !written.contains(entry.destination))
                track.lstEarlierOutputs.push_back({entry.destination, entry.encoder,
                                                   state.otherDiscs.contains(entry.destination),
                                                   state.ownFiles.contains(entry.destination)});
            continue;
        }
        const std::vector<RippedFile> files = disc.rippedFilesOf(*disc.tracks()[entry.userData]);
        if (track.Status != TrackStatus::Queued) {
            queueTrack(track);
            track.EarlierRips = files;
        }
        const ZKTMultiEncEntry &output = state.encoders[entry.encoder];
        DSPChain effects = output.dspEffects;
        const XStr filter = DeemphasisEffect;   // the user may have added it
        if (deemphasize && track.Preemphasis && std::ranges::count(effects, filter, &ChainEffect::Path) == 0)
            effects.insert(effects.begin(), {filter, {}});
        const XStr path = entry.destination.IsEmpty()
                              ? XStr::Printf(L"no_filename_specified_%i.ignore", ++unnamed)
                              : entry.destination;
        const XFileName &existing = entry.earlierImage.IsEmpty() ? entry.destination : entry.earlierImage;
        RippedFile earlier = findRippedFile(state, existing, entry.destination, files);
        const auto tagged = state.taggedResults.find(entry.destination);
        // The cache may know a file that another one has replaced since, such as one from a backup.
        const bool isTagged = tagged != state.taggedResults.end() &&
                              !state.ownFiles.contains(entry.destination) && earlier.Result != tagged->second;
        if (isTagged) {
            earlier = RippedFile();
            earlier.Result = tagged->second;
        }
        std::vector<RippedFile> remaining;
        std::ranges::copy_if(files, std::back_inserter(remaining), [&](const RippedFile &file) {
            return state.unchangedFiles.contains(file.Path) && !written.contains(file.Path) &&
                   isOfOutput(file, output, path);
        });
        track.lstTrackEncoders.push_back(
            {path, output.encoder, output.encoderArgsV2.strArgs, WriteDSPChain(effects), entry.existing,
             entry.companions, entry.encoder, entry.renamedSource ? tracks[*entry.renamedSource] : nullptr,
             earlier.Result, earlier.Audio,
             entry.isOwnImage ||
                 state.ownFiles.contains(entry.olderFile.IsEmpty() ? entry.destination : entry.olderFile),
             isTagged, output.fileNaming.destination ? output.fileNaming.destination->url() : XStr(),
             entry.olderFile, remaining, entry.earlierImage});
    }
    const auto isReplaced = [&](const STTrackEncoder &output) {
        return output.IsCueImage() ? writesImage : written.contains(output.OutputName);
    };
    for (STCDTrack *track : tracks) {
        // Other tracks get the files that this one was ripped to.
        if (track->Status == TrackStatus::Idle && !track->WasLeftOut() &&
            std::erase_if(track->lstTrackEncoders, isReplaced) > 0 && track->lstTrackEncoders.empty())
            track->RemoveRipResults();
        track->StatusChanged = true;
    }
}

bool lacksTrack(const CDDATrackList &disc)
{
    return std::ranges::any_of(disc.tracks(), [&](const auto &track) {
        return track->checked &&
               std::ranges::any_of(track->theTrack.lstEarlierOutputs,
                                   [&](const STEarlierOutput &file) { return disc.isOtherTrack(file); });
    });
}

bool shouldEject(uint32_t ejectAfterRip, const CDDATrackList &disc)
{
    enum { Never = 0, WhenSecure = 2, WhenAccurate = 3 };
    if (ejectAfterRip != WhenSecure && ejectAfterRip != WhenAccurate)
        return ejectAfterRip != Never;
    return !lacksTrack(disc) && std::ranges::all_of(disc.trackRecords(), [&](const STCDTrack *track) {
        const RipResult result = track->GetRipResult();
        return (!track->RippingOrRipped && !track->WasLeftOut()) ||
               (track->Status != TrackStatus::Error &&
                (result.IsAccurate() || (ejectAfterRip == WhenSecure && result.IsConfirmed())));
    });
}
