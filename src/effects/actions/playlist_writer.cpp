#include "effects/actions/playlist_writer.h"

#include "core/files/creation_error.h"
#include "core/files/file.h"
#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/process/process_mutex.h"
#include "core/text/letter_case.h"
#include "effects/bases/output_files.h"
#include "engine/batch_files.h"
#include "engine/queries/media_file_info.h"
#include "naming/chosen_folder.h"
#include "naming/pattern.h"
#include "naming/replacement.h"
#include "naming/variables.h"
#include "platform/volumes.h"
#include "tags/common_names.h"
#include "tags/playlists/m3u.h"
#include "tags/playlists/pls.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>
#include <utility>

namespace
{

constexpr wchar_t TagRecords[] = L"IDTags-BigBin.tmp";

XStr TextOption(const XListElementValue &options, const wchar_t *name, const XStr &defaultValue)
{
    const XStr text = options.Value(name);
    return text.IsEmpty() ? defaultValue : text;
}

// Returns an empty path while the disk of the chosen folder is not mounted.
XStr FindPlaylistFolder(const XListElementValue &options, const XStr &output)
{
    return options.Contains(L"writeto")
               ? FindChosenFolder(options.Value(L"writepath"), options, L"writepathbookmark")
               : GetParentFolder(output);
}

static XStr ExplainMissingFolder(const XListElementValue &options)
{
    return FormatMissingFolderError(options.Value(L"writepath"), options, L"writepathbookmark");
}

// The playlist is named after the first file. On a compilation, its artist would be that of a single track,
// and the playlist of the remaining tracks would get another name.
XStr MakePlaylistPath(const XListElementValue &options, const XStr &folder, NTag tags)
{
    if (const XStr artist = FindAlbumArtist(tags); !artist.IsEmpty())
        tags.SetValue(L"artist", artist);
    XStr pattern = TextOption(options, L"filename", L"[artist] - [album]");
    if (tags.GetValue(L"artist").IsEmpty())
        pattern.Replace(L"[artist] - ", L"", true);
    if (tags.GetValue(L"album").IsEmpty())
        pattern.Replace(L" - [album]", L"", true);
    XStr name = ExpandNamingPath(pattern, tags);
    if (!HasNamingValues(pattern, tags))
        name = name.Left(name.ReverseFindChar(L'/'));   // keeps the folders that the user has typed
    if (name.IsEmpty() || name.EndsWith(L"/"))
        name += L"Playlist";
    const XStr type = options.Value(L"type");
    return AppendGeneratedPath(folder, FoldIfOnlyAscii(name),
                               type == L"m3u8" || type == L"pls" ? L"." + type : L".m3u");
}

NTag MakeEntry(const XListElementValue &options, const XStr &output, const NTag &tags)
{
    NTag entry;
    entry.Add(L"filename", output);
    const XStr titles = TextOption(options, L"titles", L"[title]");
    // Otherwise the playlist shows the name of the file.
    const bool hasTitle = !tags.GetValue(L"title").IsEmpty() || !titles.Contains(L"[title]", true);
    if (hasTitle) {
        NTag variables = tags;
        for (const auto &[name, other] :
             {std::pair(L"artist", L"album artist"), std::pair(L"album artist", L"artist")})
            if (tags.GetValue(name).IsEmpty())
                variables.SetValue(name, tags.GetValue(other));
        entry.Add(L"title", ExpandNamingPattern(titles, variables));
    }
    entry.Add(L"length", tags.GetValue(L"LenMS"));
    // M3U files would add the artist again.
    const bool namesArtist =
        hasTitle && (titles.Contains(L"[artist]", true) || titles.Contains(L"[album artist]", true));
    for (const wchar_t *name : {L"artist", L"album artist", L"album", L"disc"})
        if (!namesArtist || !XStr(name).EndsWith(L"artist"))
            entry.Add(name, tags.GetValue(name));
    return entry;
}

bool IsPLS(const XStr &playlist)
{
    return playlist.EndsWith(L".pls");
}

// Returns nothing if the file can't be read or is no playlist.
Playlist ReadPlaylist(const XStr &path)
{
    XMem bytes;
    Playlist entries;
    const XStr folder = GetParentFolder(path);
    const bool isRead = XFile::LoadFile(path, bytes) &&
                        (IsPLS(path) ? PlsReadFromMemory(entries, bytes, folder)
                                     : ReadM3UPlaylist(entries, bytes, path.EndsWith(L".m3u8"), folder));
    return isRead ? entries : Playlist();
}

XStr PathOf(const NTag &entry)
{
    return entry.GetValue(L"filename");
}

// Songs that the user has moved since are listed where they are now. The existing ones are those that the new
// entries have from earlier runs. The length tells songs with equal names apart.
Playlist ReadPlaylist(const XStr &path, const std::set<XStr> &existing)
{
    Playlist entries = ReadPlaylist(path);
    std::set<XStr> listed;
    for (const NTag &entry : entries)
        listed.insert(PathOf(entry));
    std::multimap<XStr, XStr> others;   // by name
    for (const XStr &song : existing)
        if (!listed.contains(song))
            others.emplace(GetFileName(song), song);
    for (NTag &entry : entries) {
        const XStr song = PathOf(entry);
        if (!song.StartsWith(L"/") || FileExists(song))
            continue;
        const int64_t lengthMs = entry.GetValue(L"length").ToInt64();
        const auto hasOtherLength = [&](const XStr &other) {
            constexpr int64_t toleranceMs = 1000;   // playlists have full seconds
            return lengthMs > 0 &&
                   std::abs(QXMediaFileInfo::readLiteInfoFromFile(other).lengthMS() - lengthMs) > toleranceMs;
        };
        std::vector<XStr> places;
        for (auto [place, end] = others.equal_range(GetFileName(song)); place != end; ++place)
            places.push_back(place->second);
        std::erase_if(places, hasOtherLength);
        if (places.size() == 1)
            entry.SetValue(L"filename", places[0]);
    }
    return entries;
}

// A song that was only converted to another format counts as the same.
size_t SongOf(const NTag &entry, FileNumbers &numbers)
{
    return numbers.Of(RemoveFileExtension(PathOf(entry)));
}

// Returns whether a new song comes before an older one: by their names, but the discs of an album that lie in
// one folder follow each other.
bool IsBefore(const NTag &song, const XStr &old)
{
    const XStr path = PathOf(song), discText = song.GetValue(L"disc");
    const int64_t disc = NamingNumberPart(discText, false).ToInt64(),
                  discs = std::max(disc, NamingNumberPart(discText, true).ToInt64());
    if (discs > 1 && GetParentFolder(path) == GetParentFolder(old)) {
        const NTag tags = QXMediaFileInfo::readLiteInfoFromFile(old).IDTags;
        const int64_t oldDisc = tags.GetValue(L"disc").ToInt64();
        if (oldDisc > 0 && oldDisc != disc && tags.GetValue(L"album") == song.GetValue(L"album"))
            return disc < oldDisc;
    }
    return FoldCase(path).Text() < FoldCase(old).Text();
}

bool HasComments(const NTag &entry)
{
    return entry.Contains(CommentsField) || entry.Contains(EndCommentsField);
}

// Returns whether an older entry can go, since its file was deleted or renamed. In a playlist that the user
// puts together, the file may also be on a disk that isn't connected, and then its folder is missing, too. A
// comment there may belong to several songs, so it keeps its entry.
bool IsGone(const NTag &entry, bool isOfAlbum)
{
    const XStr path = PathOf(entry);
    return path.StartsWith(L"/") && !FileExists(path) &&
           (isOfAlbum || (!HasComments(entry) && IsFolder(GetParentFolder(path)) &&
                          MountedVolumes().IsStillMounted(PathToOS(path))));
}

// Adds the older entries, unless their files are gone. They may belong to another disc of the album, or to
// tracks that were not ripped again. They keep their order. No song is listed twice if it was converted to
// another format, or if its name now differs in case on a disk that ignores it. Further songs are sorted into
// the playlist of an album, and added at the end of others.
void AddOlderEntries(Playlist &entries, const Playlist &old, FileNumbers &numbers, bool isOfAlbum = true)
{
    std::map<size_t, size_t> places;   // of the new songs
    for (size_t i = 0; i < entries.size(); ++i)
        places.emplace(SongOf(entries[i], numbers), i);
    std::set<size_t> oldSongs;
    for (const NTag &entry : old)
        oldSongs.insert(SongOf(entry, numbers));

    Playlist merged;
    size_t next = 0;
    const auto takeNext = [&] { merged.push_back(std::move(entries[next++])); };
    for (const NTag &entry : old) {
        const XStr path = PathOf(entry);
        if (const auto place = places.find(SongOf(entry, numbers)); place != places.end()) {
            while (next <= place->second)
                takeNext();
        } else if (!IsGone(entry, isOfAlbum)) {
            while (isOfAlbum && next < entries.size() && !oldSongs.contains(SongOf(entries[next], numbers)) &&
                   IsBefore(entries[next], path))
                takeNext();
            merged.push_back(entry);
        }
    }
    while (next < entries.size())
        takeNext();
    entries = std::move(merged);
}

// Gives the songs the comments that the user or another program has added to their older entries.
void AdoptComments(Playlist &entries, const Playlist &old, FileNumbers &numbers)
{
    std::map<size_t, const NTag *> commented;
    for (const NTag &entry : old)
        if (HasComments(entry))
            commented.emplace(SongOf(entry, numbers), &entry);
    if (commented.empty())
        return;
    for (NTag &entry : entries)
        if (const auto found = commented.find(SongOf(entry, numbers)); found != commented.end())
            for (const wchar_t *field : {CommentsField, EndCommentsField})
                if (found->second->Contains(field))
                    entry.Add(field, found->second->GetValue(field));
}

// Gives the songs that the playlist has already the order that they have there. New songs keep their places.
void AdoptOrder(Playlist &entries, const Playlist &old, FileNumbers &numbers)
{
    std::map<size_t, size_t> places;
    for (size_t i = 0; i < entries.size(); ++i)
        places.emplace(SongOf(entries[i], numbers), i);
    std::vector<size_t> oldOrder;
    for (const NTag &entry : old)
        if (const auto place = places.extract(SongOf(entry, numbers)))
            oldOrder.push_back(place.mapped());
    std::vector<size_t> newOrder = oldOrder;
    std::ranges::sort(newOrder);
    const Playlist before = entries;
    for (size_t i = 0; i < newOrder.size(); ++i)
        entries[newOrder[i]] = before[oldOrder[i]];
}

// Returns whether the songs that both lists have are in the same order.
bool HaveSameOrder(const Playlist &first, const Playlist &second, FileNumbers &numbers)
{
    std::map<size_t, size_t> places;
    for (size_t i = 0; i < first.size(); ++i)
        places.emplace(SongOf(first[i], numbers), i);
    size_t last = 0;
    return std::ranges::all_of(second, [&](const NTag &entry) {
        const auto place = places.find(SongOf(entry, numbers));
        return place == places.end() || std::exchange(last, place->second) <= place->second;
    });
}

// Puts new songs behind those that the playlist has already, which keep their order. If an earlier run was
// interrupted, the playlist has the order of this one, and only lacks some of its songs: these get their
// places.
void AddToEnd(Playlist &entries, const Playlist &converted, const Playlist &old, FileNumbers &numbers)
{
    AdoptOrder(entries, old, numbers);
    std::set<size_t> listed, songs;
    for (const NTag &entry : old)
        listed.insert(SongOf(entry, numbers));
    for (const NTag &entry : entries)
        songs.insert(SongOf(entry, numbers));
    if (!std::ranges::includes(songs, listed) || !HaveSameOrder(converted, old, numbers))
        std::ranges::stable_partition(
            entries, [&](const NTag &entry) { return listed.contains(SongOf(entry, numbers)); });
}

// The user has left those skipped songs out of the playlist that were there when it was last written. Newer
// ones are from an interrupted run, unless listed ones are newer, too: then something else has changed them.
void RemoveLeftOut(Playlist &entries, const std::set<XStr> &skipped, const XStr &playlist,
                   const Playlist &old, FileNumbers &numbers)
{
    const uint64_t lastTime = GetFileModificationTime(playlist) + FileTimePrecision;
    const auto isNewer = [&](const NTag &entry) { return GetFileModificationTime(PathOf(entry)) > lastTime; };
    const bool canTellNewer = std::ranges::none_of(old, isNewer);
    std::set<size_t> listed;
    for (const NTag &entry : old)
        listed.insert(SongOf(entry, numbers));
    std::erase_if(entries, [&](const NTag &entry) {
        return skipped.contains(PathOf(entry)) && !listed.contains(SongOf(entry, numbers)) &&
               !(canTellNewer && isNewer(entry));
    });
}

// Returns whether the playlist has nothing to do with these entries: it lists the same songs in another
// folder, songs in another format, or only songs that can't be found, for example because their disk is
// missing. Different albums may have a few names in common, such as "Intro".
bool ListsOtherFiles(const Playlist &entries, const XStr &path, const Playlist &playlist,
                     FileNumbers &numbers)
{
    std::set<size_t> files, songs;
    std::set<XStr> titles, extensions;
    for (const NTag &entry : entries) {
        const XStr name = PathOf(entry);
        files.insert(numbers.Of(name));
        songs.insert(SongOf(entry, numbers));
        titles.insert(GetFileTitle(name));
        extensions.insert(FoldCase(GetFileExtension(name)));
    }
    std::set<XStr> sharedTitles;
    bool hasOtherTitle = false, sharesFormat = false, hasFile = false;
    bool isLost = GetFileSize(path) != 0;   // an empty file can be filled
    for (const NTag &entry : playlist) {
        const XStr name = PathOf(entry);
        if (files.contains(numbers.Of(name)))
            return false;
        // The new songs replace those that were deleted in another format.
        isLost = isLost && !songs.contains(SongOf(entry, numbers)) && !name.Contains(L"://");
        if (!FileExists(name))
            continue;
        hasFile = true;
        if (const XStr title = GetFileTitle(name); titles.contains(title))
            sharedTitles.insert(title);
        else
            hasOtherTitle = true;
        sharesFormat = sharesFormat || extensions.contains(FoldCase(GetFileExtension(name)));
    }
    const bool sharesAllTitles = titles.size() > 1 && sharedTitles.size() == titles.size();
    const bool hasSameSongs = !sharedTitles.empty() && (sharesAllTitles || !hasOtherTitle);
    return hasFile ? hasSameSongs || !sharesFormat : isLost;
}

// Returns whether the playlist loses no song if these entries are added to it, and keeps its order. If the
// user has refused to replace it, it must consist of some of these entries.
bool IsCompletedBy(Playlist entries, Playlist old, bool isRefused, FileNumbers &numbers)
{
    if (!isRefused) {
        AddOlderEntries(entries, old, numbers);
        std::erase_if(old, [](const NTag &entry) {
            return PathOf(entry).StartsWith(L"/") && !FileExists(PathOf(entry));
        });
    }
    size_t found = 0;
    for (const NTag &entry : entries)
        if (found < old.size() && numbers.Of(PathOf(old[found])) == numbers.Of(PathOf(entry)))
            ++found;
    return found == old.size() && (found > 0 || !isRefused);
}

// For runs without a new song. The user may have shortened or sorted the existing playlist, which can't be
// told from one that an interrupted run left incomplete. So it is only completed if the user agreed.
// Otherwise, this returns how many songs it lacks.
std::optional<size_t> CountLeftOut(const XStr &path, const Playlist &entries, const ReplaceableFiles &agreed,
                                   const std::set<XStr> &existing, FileNumbers &numbers)
{
    for (int number = 1;; ++number) {
        const XStr playlist = MakeNumberedPath(path, number);
        if (!FileExists(playlist))
            return std::nullopt;
        const Playlist old = ReadPlaylist(playlist, existing);
        if (ListsOtherFiles(entries, playlist, old, numbers))
            continue;
        std::set<size_t> listed;
        for (const NTag &entry : old)
            listed.insert(numbers.Of(PathOf(entry)));
        const auto count = static_cast<size_t>(std::ranges::count_if(
            entries, [&](const NTag &entry) { return !listed.contains(numbers.Of(PathOf(entry))); }));
        return count > 0 && agreed.Contains(playlist) ? std::nullopt : std::optional(count);
    }
}

// Whether a memory card or another disk that can be removed has the playlist, but not all of its songs.
bool IsOnOtherDisk(const XStr &playlist, const Playlist &songs)
{
    const MountedVolumes volumes;
    const std::string disk = volumes.FindPoint(PathToOS(playlist));
    return !disk.empty() && !volumes.IsOnFixedPoint(PathToOS(playlist)) &&
           std::ranges::any_of(
               songs, [&](const NTag &entry) { return volumes.FindPoint(PathToOS(PathOf(entry))) != disk; });
}

// Returns the playlist that will be replaced, or a free name. If several encoders write to one folder, the
// playlists of the later ones have numbers.
XStr FindReplaced(const XStr &path, const ReplaceableFiles &replaceable, const std::set<XStr> &taken = {})
{
    for (int number = 1;; ++number)
        if (const XStr playlist = MakeNumberedPath(path, number);
            !taken.contains(playlist) && (!FileExists(playlist) || replaceable.Contains(playlist)))
            return playlist;
}

// If an earlier run was interrupted, its playlist lacks the later files. Completing it loses nothing, so the
// user need not agree. Then it also keeps its order, which the names of the sources may no longer have.
ReplaceableFiles FindReplaceable(const XStr &path, Playlist &entries, const std::set<XStr> &existing,
                                 const std::set<XStr> &skipped, ReplaceableFiles agreed, FileNumbers &numbers,
                                 const std::set<XStr> &taken = {})
{
    for (int number = 1;; ++number) {
        const XStr playlist = MakeNumberedPath(path, number);
        if (taken.contains(playlist))
            continue;
        if (!FileExists(playlist))
            return agreed;
        const Playlist old = ReadPlaylist(playlist, existing);
        if (ListsOtherFiles(entries, playlist, old, numbers)) {
            agreed.Remove(playlist);   // the user agreed that it is extended
            continue;
        }
        if (agreed.Contains(playlist))
            return agreed;
        Playlist completed = entries;
        RemoveLeftOut(completed, skipped, playlist, old, numbers);
        if (!agreed.IsRefused(playlist))
            AdoptOrder(completed, old, numbers);
        if (!IsCompletedBy(completed, old, agreed.IsRefused(playlist), numbers))
            continue;
        entries = std::move(completed);
        ReplaceableFiles incomplete;
        incomplete.Add(playlist);
        return incomplete;
    }
}

}   // namespace

void clDSP_PlaylistWriter::PlanOutputs(const XListElementValue &options, STPlannedOutputs &planned) const
{
    NTag tags;
    tags.FromRaw(planned.Conversion.TagData);
    XStr folder = FindPlaylistFolder(options, planned.Conversion.FinalDestination);
    // While the disk is missing, a run for the playlist alone has to start, so that it reports this.
    if (folder.IsEmpty() && options.Contains(L"writeto"))
        folder = options.Value(L"writepath");
    if (!folder.IsEmpty())
        planned.Files.Add(MakePlaylistPath(options, folder, NamingVariablesFromTags(tags)));
}

bool clDSP_PlaylistWriter::Get(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::BatchFileName && value.Data) {
        STBatchFileName &file = *static_cast<STBatchFileName *>(value.Data);
        Playlist entries;
        std::set<XStr> existing;
        for (const XStr &output : file.Outputs) {
            entries.emplace_back().Add(L"filename", output);
            if (FileExists(output))
                existing.insert(output);
        }
        FileNumbers numbers;
        const ReplaceableFiles replaceable =
            FindReplaceable(file.Path, entries, existing, {}, {}, numbers, file.Taken);
        file.Path = FindReplaced(file.Path, replaceable, file.Taken);
        return true;
    }
    if (name == Property::LacksPlaylistFolder) {
        const XListElementValue options(value.Text1);
        value.Text2 = ExplainMissingFolder(options);
        return options.Contains(L"writeto") && FindPlaylistFolder(options, {}).IsEmpty();
    }
    return name == Property::WritesForWholeBatch || FileAction::Get(name, value);
}

bool clDSP_PlaylistWriter::Set(std::wstring_view name, STModuleValue &value)
{
    if (name == Property::BatchEndConversion || name == Property::BatchCancelled)
        return WritePlaylist(FinishedBatch(value), value.OutValue);
    if (name == Property::BatchID)
        batchId_ = value.Number;
    return clDSP::Set(name, value);
}

static NTag MakeVariables(const NTag &tags, int64_t lengthMs)
{
    NTag variables = NamingVariablesFromTags(tags);
    variables.SetValue(L"LenMS", XStr::FromInt64(lengthMs));
    return variables;
}

static NTag ReadVariables(const STPassDSPListFiles &file)
{
    const QXMediaFileInfo info = QXMediaFileInfo::readLiteInfoFromOutput(file.out, file.in);
    return MakeVariables(info.IDTags, info.lengthMS());
}

bool clDSP_PlaylistWriter::AfterConversion(STQxEncoderFluid &conversion)
{
    if (!batchId_ || conversion.Error || !IsRealOutput(conversion.Destination))
        return true;
    NTag tags;
    tags.FromRaw(conversion.TagData);
    // The stated length may be an estimate, and effects may have changed it. A ripper's temporary file has no
    // extension by which its length could be read.
    const int64_t written = QXMediaFileInfo::readLiteInfoFromFile(conversion.Destination).lengthMS();
    const int64_t lengthMs = written > 0 ? written : conversion.Info->Lengthmsec;
    return BatchRecords(batchId_, TagRecords).Append(conversion.Destination, MakeVariables(tags, lengthMs)) ||
           Fail(L"Error noting the file for the playlist: " + GetLastErrorText());
}

bool clDSP_PlaylistWriter::WritePlaylist(const FinishedBatch &batch, int64_t &written) const
{
    BatchRecords records(batch.Id, TagRecords);
    const bool hasAllFiles = records.Load(report_);
    Playlist entries;
    // The user chooses the songs of a playlist whose name he has typed. Others are for all songs of an album.
    const bool hasTypedName = !batch.Options.Value(L"filename", L"[album]").Contains(L"[");
    std::set<XStr> existing, skipped;   // the last not by the run that this one repeats
    XStr path;
    bool hasNewFile = false;
    for (const STPassDSPListFiles &file : batch.AllFiles) {
        const NTag *const record = records.FindOutput(file);
        // If its new version failed, for example on a full disk, an earlier file is still there.
        const bool isEarlier = file.isFromEarlierRun || (file.conversionhaderrors && !record);
        if (!isEarlier && (!record || file.conversionhaderrors))
            continue;
        if (!isEarlier && !IsDiskConnected(file.out, report_))
            return false;   // the playlist would lack songs
        if (!FileExists(file.out))
            continue;
        const NTag tags = isEarlier ? ReadVariables(file) : *record;
        hasNewFile = hasNewFile || !isEarlier;
        if (isEarlier)
            existing.insert(file.out);
        if (isEarlier && !file.isOfRepeatedRun && hasTypedName)
            skipped.insert(file.out);
        if (entries.empty()) {
            const XStr folder = FindPlaylistFolder(batch.Options, file.out);
            if (folder.IsEmpty())
                return Fail(ExplainMissingFolder(batch.Options) + L" No playlist was written.");
            path = MakePlaylistPath(batch.Options, folder, tags);
        }
        entries.push_back(MakeEntry(batch.Options, file.out, tags));
    }
    if (entries.empty()) {
        // Only for command lines: in the windows, the list of effects tells it.
        const auto isOfTask = [](const STPassDSPListFiles &file) {
            return !file.in.IsEmpty() && IsNoFileExtension(file.out);
        };
        if (std::ranges::any_of(batch.AllFiles, isOfTask))
            StdReportInfo(L"No playlist was written, since this task creates no new file for each song.",
                          report_);
        return hasAllFiles;
    }
    if (!MountedVolumes().IsStillMounted(PathToOS(path)))
        return Fail(FormatUnmountedError(path));
    // Two rips into one folder may complete the same playlist.
    XProcessMutex mutex(L"QxAccessPlaylist");
    const XProcessMutex::Guard guard(mutex);
    FileNumbers numbers;   // shared, since a large playlist on a slow disk needs many queries
    const std::optional<size_t> leftOut =
        hasNewFile ? std::nullopt : CountLeftOut(path, entries, batch.Replaceable, existing, numbers);
    const auto reportLeftOut = [&](size_t count) {
        if (count > 0 && hasTypedName)
            StdReportInfo(
                XStr::Printf(L"The playlist '%s' lacks songs that existed already: %u. You may have "
                             L"left them out. To add them, delete it, and convert again.",
                             GetFileName(path), count),
                report_);
    };
    if (leftOut) {
        reportLeftOut(*leftOut);
        return hasAllFiles;
    }
    const Playlist converted = entries;
    const ReplaceableFiles replaceable =
        FindReplaceable(path, entries, existing, skipped, batch.Replaceable, numbers);
    reportLeftOut(converted.size() - entries.size());
    const XStr replaced = FindReplaced(path, replaceable);
    const Playlist old = ReadPlaylist(replaced, existing);
    AdoptComments(entries, old, numbers);
    if (hasTypedName)
        AddToEnd(entries, converted, old, numbers);
    AddOlderEntries(entries, old, numbers, !hasTypedName);
    const bool utf8 = HasUTF8Letters(replaced);
    const bool isWritten = CreateFolderPath(GetParentFolder(path)) &&
                           (IsPLS(path) ? PlsWriteFile(entries, path, true, utf8, replaceable)
                                        : WriteM3UPlaylist(entries, path, true, false, utf8, replaceable));
    if (!isWritten)
        return Fail(L"Error writing playlist '" + path + L"' : " + GetLastErrorText());
    // A later run compares it with those of the songs. An unchanged playlist is not written again.
    std::error_code error;
    std::filesystem::last_write_time(PathToOS(replaced), std::filesystem::file_time_type::clock::now(),
                                     error);
    if (IsOnOtherDisk(path, converted))
        StdReportInfo(L"The playlist '" + GetFileName(path) +
                          L"' is on another disk than its songs. Other devices won't find them.",
                      report_);
    written = BatchOutput::Playlist;
    return hasAllFiles;
}
