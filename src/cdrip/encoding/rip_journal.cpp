/*
 * Keeps a list on disk of the temporary files of a running rip, and cleans up after rips that did
 * not end normally. During the rip, Add() writes an entry for a file, and AddResult() and
 * AddFault() append what is learned about it later. At the next start, RecoverInterruptedRips()
 * joins these entries by the temporary name, and Recover() moves, discards or deletes each file.
 * StoreFiles() then adds the finished ones to the cached record of their disc. A journal is
 * deleted only when none of its entries has to wait for a disk.
 */
#include "cdrip/encoding/rip_journal.h"

#include "cdrip/disc/track_list.h"
#include "cdrip/drive/tables.h"
#include "cdrip/encoding/output_files.h"
#include "cdrip/encoding/rip_folders.h"
#include "conversion/disconnected_disks.h"
#include "core/app_log.h"
#include "core/application.h"
#include "core/files/emptied_folders.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/options.h"
#include "engine/queries/media_file_info.h"
#include "metadata/cache.h"
#include "platform/folders.h"

#include <algorithm>

namespace
{

constexpr char EntryEnd = '\0';   // the only character that no path contains

XStr JournalFolder()
{
    return GetAppFolderPath(L"UnfinishedRips/");
}

// The lock is exclusive and is not waited for. The system drops it when the process ends, however
// that happens, so whoever gets it knows that the rip is no longer running.
bool OpenLocked(XFile &file, const XStr &path, XFile::Disposition disposition)
{
    constexpr bool isLockShared = false;
    return file.Open(path, XFile::Access::ReadWrite, disposition, XFile::Locking::Try, isLockShared);
}

// The user may have ripped the disc again since then, and corrected the title before. Files of earlier rips,
// and other formats of this one, don't count.
bool WasRippedAgain(const XStr &path, const std::map<XStr, XStr> &recovered)
{
    // Without a length or a track number, the file can't be compared with others, so it is kept.
    const QXMediaFileInfo info = QXMediaFileInfo::readLiteInfoFromFile(path);
    if (info.lengthMS() <= 0 || info.IDTags.GetValue(L"Track").IsEmpty())
        return false;
    const auto isSameTrack = [&](const QXMediaFileInfo &other) {
        return info.lengthMS() == other.lengthMS() &&
               info.IDTags.GetValue(L"Track") == other.IDTags.GetValue(L"Track") &&
               info.IDTags.GetValue(L"Album") == other.IDTags.GetValue(L"Album");
    };
    const uint64_t time = GetFileModificationTime(path);
    // The cheap conditions come first, so that tags are read only from files that can count. Those
    // in "recovered" are left out, because they come from interrupted rips themselves and would
    // otherwise make each other look superfluous.
    for (XFindFile entry(L"*" + GetFileExtension(path), GetParentFolder(path)); entry.FindNext();)
        if (entry != path && !entry.IsDirectory() && entry.GetModifiedTime() >= time &&
            !recovered.contains(entry) && isSameTrack(QXMediaFileInfo::readLiteInfoFromFile(entry)))
            return true;
    return false;
}

// Whether the record is that of a track on the disc, and not of a range that is ripped as one.
bool IsTrackOfDisc(const STCDTrack &track, const STMetaCDTOCs &disc)
{
    // The hidden track is included, so that its record is found too. A range from track 3 to 5 may
    // have the number and start of track 3, but its end differs, so all three values are compared.
    constexpr bool withHiddenTrack = true;
    const CDDATrackList list(CDDADrive({}), disc, withHiddenTrack);
    return std::ranges::any_of(list.tracks(), [&](const auto &own) {
        return own->number() == track.TrackNumber && own->startLBA() == track.StartLBAAddress &&
               own->endLBA() == track.EndLBAAddress;
    });
}

// Returns what the disc's record needs. The result is missing in the journals of older versions.
std::optional<RippedFile> DescribeFile(const XListElementValue &entry, const XListElementValue &result,
                                       const XStr &path)
{
    // Add() leaves out "disc" for a range. Such a file is still recovered, but does not get into
    // the disc's record.
    if (!entry.Contains(L"disc") || !result.Contains(L"result"))
        return std::nullopt;
    return RippedFile{entry.IntValue(L"track"),
                      path,
                      GetFileModificationTime(path),
                      entry.Value(L"fields"),
                      result.Value(L"result"),
                      {result.IntValue(L"faultyframes"),
                       static_cast<uint32_t>(result.Value(L"crc").HexToUInt64()), result.Value(L"reader"),
                       result.IntValue(L"unmendedgaps") != 0, 0, result.IntValue(L"whole") != 0}};
}

void StoreFiles(const RecoveredRips::Disc &disc)
{
    constexpr bool withHiddenTrack = true;   // the cache ignores it if the disc has none
    CDDATrackList list(CDDADrive({}), disc.TOCs, withHiddenTrack);
    // The cached results are restored before the metadata is moved out of the same object. The
    // recovered files come last, on top of what the cache already knew. If saving fails, only the
    // record lacks them, since they already have their final names.
    DiscRecord record = list.discRecord();
    record.UPC = disc.BarCode;
    if (std::optional<DiscMetadata> cached = LoadCachedMetadata(record)) {
        list.restoreRipResults(cached->Tracks);
        list.setMetadata(std::move(*cached));
    }
    list.addRecoveredFiles(disc.Files);
    if (!SaveCachedMetadata(record, list.metadata()))
        AppLogWriteF(L"The recovered files could not be stored with their disc: %s\n", GetLastErrorText());
}

// Returns false if the entry has to be tried again at the next start, because the disk with the file is
// missing or full.
bool Recover(const XListElementValue &entry, const XListElementValue &result, const RipFolders &folders,
             RecoveredRips &recovered, std::vector<RippedFile> &files)
{
    // Rebuilds as much of the output as the functions for placing and discarding need. OutputName,
    // TemporaryName and the companions are those from the time of the rip until the folders are
    // updated.
    STTrackEncoder output{XFileName(entry.Value(L"output")), {}};
    output.TemporaryName = XFileName(entry.Value(L"file"));
    output.Replaceable = ReplaceableFiles::FromText(entry.Value(L"replaceable"));
    std::set<XStr> newFolders;
    for (const auto &element : entry)
        if (element.Name == L"companion")
            output.Companions.Add(element.Value);
        else if (element.Name == L"newfolder")
            newFolders.insert(element.Value);
    // This comes before the first look at the disk, since the old paths lead nowhere if the user
    // has renamed the folder.
    folders.Update(output);
    XStrList outputs = output.Companions;
    outputs.Add(output.OutputName);
    // Without this, an old file that the rip should replace would count as someone else's, and the
    // new one would get another name.
    for (const XStr &path : outputs)
        if (output.Replaceable.ContainsOnAnyDisk(path))   // which has another number after a restart
            output.Replaceable.Add(path);
    // If the disk is missing, its mount point can still exist as an ordinary folder. Without this
    // check, files could be placed there, or the entry given up.
    MountedVolumes volumes;
    if (const XStr volume = entry.Value(L"volume"); !volume.IsEmpty())
        volumes.Add(PathToOS(volume));
    if (!volumes.IsStillMounted(PathToOS(output.OutputName)))
        return false;
    // A missing folder settles the entry only if it was in the system's temporary folder, where
    // the file is gone for good. Elsewhere, the folder may come back, so the entry is kept.
    if (!IsFolder(GetParentFolder(output.TemporaryName)))
        return output.TemporaryName.StartsWith(PathFromOS(TemporaryFolder()));   // which the system empties
    // It stays empty until the worker replaces it by the complete file.
    if (GetFileSize(output.TemporaryName) <= 0) {
        // The files go first, because a folder that still holds them is not unused.
        DeleteUnfinished(output.TemporaryName);
        RemoveUnusedFolders(newFolders);
        return true;
    }
    if (!PlaceOutput(output)) {
        AppLogWriteF(L"'%s' could not be moved to '%s': %s\n", output.TemporaryName, output.OutputName,
                     GetLastErrorText());
        return false;
    }
    // Checked only now, because the file must have its final folder and extension to be compared
    // with its neighbours. Under its temporary name, it could end in ".tmp" and would find no
    // other songs.
    if (WasRippedAgain(output.OutputName, recovered.Files)) {
        // DiscardOutput() deletes what TemporaryName refers to, and the file has just been moved
        // from there.
        output.TemporaryName = output.OutputName;
        DiscardOutput(output);
    } else {
        // The fault is empty if the rip noted none. A single output that waits for ReplayGain is
        // enough to set the flag for all.
        recovered.Files.emplace(output.OutputName, result.Value(L"fault"));
        recovered.LackReplayGain |= !entry.Value(L"getsgain").IsEmpty();
        if (std::optional<RippedFile> file = DescribeFile(entry, result, output.OutputName))
            files.push_back(std::move(*file));
    }
    return true;
}

}   // namespace

// Errors are ignored, since the rip itself does not need the journal.
RipJournal::RipJournal(const MountedVolumes &volumes, const STMetaCDTOCs &disc, const XStr &barCode)
    : volumes_(volumes), disc_(disc), barCode_(barCode)
{
    // Each rip has its own journal under a unique name. If it can't be created, file_ stays
    // closed, and the other methods do nothing. The three arguments are kept as references, so
    // they must outlive the journal.
    const XStr folder = JournalFolder();
    (void)(CreateFolderPath(folder) &&
           OpenLocked(file_, folder + MakeUniqueTag(), XFile::Disposition::CreateNew));
}

RipJournal::~RipJournal()
{
    // If a disk is gone, its files could be neither moved nor deleted, so the journal stays for
    // the next start. A rip without temporary files leaves none. The file is deleted while it is
    // still locked, so that no other process can begin to recover from it.
    const auto isConnected = [this](const std::string &file) { return volumes_.IsStillMounted(file); };
    if (file_.IsOpen() && std::ranges::all_of(files_, isConnected))
        DeleteFile(file_.Path());
}

void RipJournal::Add(const STCDTrack &track, const STTrackEncoder &output, const std::set<XStr> &newFolders,
                     bool getsGainAtEnd)
{
    if (output.TemporaryName.IsEmpty() || !file_.IsOpen())
        return;
    XListElementValue entry;
    entry.Add(L"file", output.TemporaryName);
    // Lets the recovery find the folder if it is renamed before the next start.
    entry.Add(L"foldernumber", GetFolderNumber(GetParentFolder(output.TemporaryName)));
    entry.Add(L"output", output.OutputName);
    entry.Add(L"replaceable", output.Replaceable.ToText());
    for (const XStr &companion : output.Companions)
        entry.Add(L"companion", companion);
    // Each output gets only the new folders on its own path: with "/m/A" and "/m/B", the file
    // "/m/A/1.flac" notes just "/m/A". These are removed if the file was never finished.
    for (const XStr &folder : newFolders)
        if (output.OutputName.StartsWith(folder))
            entry.Add(L"newfolder", folder);
    entry.Add(L"volume", PathFromOS(volumes_.FindPoint(PathToOS(output.OutputName))));
    if (getsGainAtEnd)
        entry.Add(L"getsgain", L"1");
    // Without these values, the recovery can't assign the file to a track of the disc.
    if (IsTrackOfDisc(track, disc_)) {
        entry.AddBinary(L"disc", TOCToBytes(disc_.CDTocRawLBA));
        entry.Add(L"barcode", barCode_);
        entry.AddInt(L"track", track.TrackNumber);
        entry.Add(L"fields", track.WrittenFields());
    }
    Write(entry);
    files_.push_back(PathToOS(output.TemporaryName));
}

// The entry begins with "read" instead of "file", by which the recovery tells it from those of
// Add(). TemporaryName must be the same as it was there, or the two are not joined.
void RipJournal::AddResult(const STTrackEncoder &output, const XStr &result)
{
    if (output.TemporaryName.IsEmpty() || !file_.IsOpen())
        return;
    XListElementValue entry;
    entry.Add(L"read", output.TemporaryName);
    entry.Add(L"result", result);
    entry.AddInt(L"faultyframes", output.Audio.FaultyFrames);
    entry.Add(L"crc", XStr::Hex32(output.Audio.CRC));
    entry.Add(L"reader", output.Audio.Reader);
    entry.AddInt(L"unmendedgaps", output.Audio.HasUnmendedGaps);
    entry.AddInt(L"whole", output.Audio.IsWhole);
    Write(entry);
}

// Kept apart from the result, as either can be written without the other. The recovery merges both
// under the temporary name.
void RipJournal::AddFault(const STTrackEncoder &output, const XStr &fault)
{
    if (output.TemporaryName.IsEmpty() || !file_.IsOpen())
        return;
    XListElementValue entry;
    entry.Add(L"faulty", output.TemporaryName);
    entry.Add(L"fault", fault);
    Write(entry);
}

// The end mark is written after the text, so an entry that was cut off by a crash has none and is
// ignored later. Sync() brings each entry to the disk at once, since after a power failure, only
// what is there counts.
void RipJournal::Write(const XListElementValue &entry)
{
    const std::string bytes = PathToOS(entry.ToCommandLine()) + EntryEnd;
    (void)(file_.Write(bytes.data(), bytes.size()) && file_.Sync());
}

RecoveredRips RecoverInterruptedRips()
{
    DeleteFilesOnReconnectedDisks();   // those of the workers
    RecoveredRips recovered;
    for (XFindFile journal(L"*", JournalFolder()); journal.FindNext();) {
        XFile file;
        if (!OpenLocked(file, journal, XFile::Disposition::OpenExisting))
            continue;   // the rip is running
        // A negative size counts as empty, since it would become a huge number as size_t.
        std::string text(static_cast<size_t>(std::max<int64_t>(file.GetSize(), 0)), EntryEnd);
        if (!file.ReadExactly(text.data(), text.size()))
            continue;
        std::vector<XListElementValue> entries;
        std::map<XStr, XListElementValue> results;   // by the temporary name
        // Only entries with an end mark are taken: of "A\0B\0C", A and B are read, and the
        // unfinished C is dropped.
        for (size_t start = 0, end; (end = text.find(EntryEnd, start)) != text.npos; start = end + 1) {
            const XListElementValue entry(PathFromOS(text.substr(start, end - start)));
            if (const XStr read = entry.Value(L"read", entry.Value(L"faulty")); !read.IsEmpty())
                results[read].Append(entry);
            else
                entries.push_back(entry);
        }
        // All entries are looked at before the first is recovered, because an output can be in a
        // folder that only the temporary file of a later entry identifies.
        RipFolders folders;
        for (const XListElementValue &entry : entries)
            folders.WatchRenamed(entry.Value(L"file"), entry.Value(L"foldernumber"));
        bool isComplete = true;
        RecoveredRips::Disc disc;
        for (const XListElementValue &entry : entries) {
            // "&=" does not skip the call after a failure, so one missing disk does not hold up
            // the files on others. An entry without a result gets an empty one here.
            isComplete &= Recover(entry, results[entry.Value(L"file")], folders, recovered, disc.Files);
            // The entries of a journal belong to one disc, so it doesn't matter which of them
            // gives the table of contents.
            if (XMem toc; entry.BinaryValue(L"disc", toc)) {
                disc.TOCs = MakeTablesOfContents(TOCFromBytes(toc));
                disc.BarCode = entry.Value(L"barcode");
            }
        }
        if (!disc.Files.empty()) {
            StoreFiles(disc);
            recovered.Discs.push_back(std::move(disc));
        }
        // Otherwise the whole journal stays, also with the entries that are done. One that has no
        // complete entry is deleted here too.
        if (isComplete)
            DeleteFile(journal);
    }
    return recovered;
}
