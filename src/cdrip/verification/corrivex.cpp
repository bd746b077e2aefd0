/*
 * Finds out which checksums the Corrivex database has for a disc, and compares those of a rip with
 * them. The layout of the audio tracks is hashed into identifiers, which name the record both on
 * the server and in the cache folder. LoadDiscRecord downloads or reads that record and parses it,
 * and LookupVerificationConfidence then judges one track against it. All requests share the state
 * of the last timeout, so that an unresponsive server delays the later ones less. The results of a
 * rip are appended to a local file.
 */
#include "cdrip/verification/corrivex.h"

#include "cdrip/drive/tables.h"
#include "cdrip/rip_results.h"
#include "cdrip/verification/drive_offsets.h"
#include "core/application.h"
#include "core/byte_order.h"
#include "core/clock.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/md5.h"
#include "core/process/process_mutex.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "core/threads/waits.h"
#include "net/http/clients.h"

#include <algorithm>
#include <atomic>
#include <mutex>

namespace
{

using Status = VerificationRecord::Status;

// One byte for the number of tracks and three 32-bit identifiers. A pressing with 2 tracks takes
// 13 + 2 * 9 = 31 bytes.
constexpr size_t HeaderSize = 13;
// One byte for the confidence and two 32-bit checksums.
constexpr size_t EntrySize = 9;
constexpr int64_t MaxRecordSize = 1000000;
constexpr int32_t TimeoutMs = 15000, TimeoutInOutageMs = 3000;
constexpr double MaxOutageSeconds = 5 * 60;
constexpr int MaxRecordAgeDays = 5;

// LoadDiscRecord writes this without a lock. It is 0 until the first lookup.
std::atomic<uint32_t> lastDiscId = 0;

// Begins when a request times out. It ends with the next response, or after some minutes, since the server
// may only be too slow for the shorter timeout.
struct Outage {
    std::mutex Mutex;   // guards the members below
    XStr Server;        // empty unless the last request timed out
    KL::stopwatch Since;

    // The caller must hold Mutex. Another server in the settings is not included, since the
    // timeout says nothing about it.
    bool Includes(const XStr &server) const
    {
        return !Server.IsEmpty() && Server == server && Since.elapsed() < MaxOutageSeconds;
    }
} outage;

// Parses the pressings up to the first truncated one.
std::vector<VerificationRecord::Pressing> ParseRecord(std::span<const uint8_t> bytes)
{
    std::vector<VerificationRecord::Pressing> pressings;
    // The first comparison must come first, because bytes[0] does not exist in an empty span. Even
    // a pressing without tracks consumes its header, so the loop ends.
    while (bytes.size() >= HeaderSize && bytes.size() >= HeaderSize + bytes[0] * EntrySize) {
        VerificationRecord::Pressing &pressing = pressings.emplace_back();
        pressing.Ids = {
            bytes[0],
            {ReadLittleEndian(&bytes[1]), ReadLittleEndian(&bytes[5]), ReadLittleEndian(&bytes[9])}};
        bytes = bytes.subspan(HeaderSize);
        for (int i = 0; i < pressing.Ids.TrackCount; ++i, bytes = bytes.subspan(EntrySize))
            pressing.Tracks.push_back({bytes[0], ReadLittleEndian(&bytes[1]), ReadLittleEndian(&bytes[5])});
    }
    return pressings;
}

bool StorePressings(const XMem &bytes, VerificationRecord &record)
{
    record.Pressings = ParseRecord(bytes);
    // Pressings with other identifiers stay in the list, so whoever reads it must compare them.
    // Empty input means NotInDatabase.
    const bool found =
        std::ranges::count(record.Pressings, record.Ids, &VerificationRecord::Pressing::Ids) > 0;
    record.Result = found ? Status::Found : Status::NotInDatabase;
    return found;
}

// Returns false when the server did not respond, or not with a record. The login page of a public network
// would otherwise mean that the disc is unknown.
bool FetchRecord(const TOC &toc, VerificationRecord &record)
{
    XMem bytes;
    const unsigned status = FetchFromCorrivex(L"records/" + GetVerificationRecordName(toc) + L".bin",
                                              MaxRecordSize, CorrivexTimeoutMs(), bytes);
    if (status != 200 && status != 404)
        return false;
    // The caller's record stays untouched until the answer is accepted, because LoadDiscRecord
    // continues with it when this fails.
    VerificationRecord fetched;
    fetched.Ids = record.Ids;
    // After a 404, the body is empty, which gives the valid answer NotInDatabase. A body that
    // lacks this disc is no answer.
    const bool found = StorePressings(bytes, fetched);
    if (!found && !bytes.empty())
        return false;
    record = std::move(fetched);
    const XStr path = VerificationRecordCachePath(toc);
    // An error is ignored: without the cached copy, the record is downloaded again next time.
    if (found && CreateFolderPath(GetParentFolder(path)))
        (void)XFile::WriteFileAtomic(path, bytes.data(), bytes.size());
    return true;
}

}   // namespace

XStr GetCorrivexServer()
{
    return XRegistry::GetString(L"CorrivexServer");
}

int32_t CorrivexTimeoutMs()
{
    const std::lock_guard lock(outage.Mutex);
    return outage.Includes(GetCorrivexServer()) ? TimeoutInOutageMs : TimeoutMs;
}

unsigned FetchFromCorrivex(const XStr &path, int64_t byteLimit, int32_t timeoutMs, XMem &body)
{
    const XStr setting = GetCorrivexServer();
    XStr server = RemoveTrailingSlashes(setting);
    if (server.IsEmpty())
        return 0;
    if (!server.Contains(L"://"))
        server = L"https://" + server;
    XHttpDownloader downloader;
    downloader.byteLimit = byteLimit;
    downloader.timeoutMs = timeoutMs;
    const KL::stopwatch watch;
    const bool fetched =
        downloader.Get((server + L"/corrivex/" + path).ToUTF8(), body) && !downloader.truncated;
    // This throws before the outage is updated, so an aborted request does not count as a timeout.
    KL::checkAbort();
    // A body that was cut off at the limit gives 0 despite its status of 200. Errors such as 404
    // are passed on.
    const unsigned status = fetched ? 200 : downloader.statusCode >= 300 ? downloader.statusCode : 0;
    if (status != 200)
        body.clear();
    // The stopwatch counts seconds. A connection that fails at once also has status 0, but it is
    // no timeout and ends the outage.
    const bool hasTimedOut = status == 0 && watch.elapsed() * 1000 >= timeoutMs;
    // Locked only after the download, so that other threads can ask for their timeout meanwhile.
    // CorrivexTimeoutMs locks the same mutex and must not be called from here on.
    const std::lock_guard lock(outage.Mutex);
    if (!hasTimedOut) {
        outage.Server.Clear();
    } else if (!outage.Includes(setting)) {
        // This is the setting as it was read, without the added scheme, because CorrivexTimeoutMs
        // compares it with the setting.
        outage.Server = setting;
        // Further timeouts in an outage do not get here and so do not prolong it. After 5 minutes,
        // a request may take 15 seconds again instead of 3.
        outage.Since.start();
    }
    return status;
}

bool IsFileYoungerThan(const XStr &path, int days)
{
    constexpr uint64_t ticksPerDay = FileTimeFromUnix(24 * 60 * 60) - FileTimeFromUnix(0);
    // A missing file is not young, but one with a date in the future is.
    return FileExists(path) && GetFileModificationTime(path) + days * ticksPerDay > GetTimeTicks();
}

VerificationDiscIds ComputeDiscIds(const TOC &toc)
{
    const std::vector<FrameRange> tracks = AudioTrackRanges(toc);
    XMem addresses;
    // Tracks that start at 0 and 15000, with the audio ending at 30000, give the values 0, 15000
    // and 30000. Other values or another order would change the names of all records.
    for (const FrameRange &track : tracks)
        AppendLittleEndian(addresses, track.Start);
    AppendLittleEndian(addresses, tracks.empty() ? 0 : tracks.back().End);
    MD5Context md5;
    uint8_t digest[16];
    MD5Init(md5);
    MD5Update(md5, addresses.data(), addresses.size());
    MD5Final(digest, md5);
    return {static_cast<uint8_t>(tracks.size()),
            {ReadLittleEndian(digest), ReadLittleEndian(digest + 4), ReadLittleEndian(digest + 8)}};
}

XStr GetVerificationRecordName(const TOC &toc)
{
    const VerificationDiscIds ids = ComputeDiscIds(toc);
    return XStr::Printf(L"%03d-%08x-%08x-%08x", ids.TrackCount, ids.Ids[0], ids.Ids[1], ids.Ids[2]);
}

XStr MakeVerifiedTrackId(const TOC &toc, int32_t trackNumber)
{
    return XStr::Printf(L"%s-%d", GetVerificationRecordName(toc), trackNumber);
}

XStr VerificationRecordCachePath(const TOC &toc)
{
    return GetAppFolderPath(L"CorrivexCache/QxCV-" + GetVerificationRecordName(toc) + L".bin");
}

uint32_t LastCorrivexDiscId()
{
    return lastDiscId;
}

VerificationRecord LoadDiscRecord(const TOC &toc)
{
    VerificationRecord record;
    record.Ids = ComputeDiscIds(toc);
    // Set before the lookup, so it also identifies a disc whose lookup fails.
    lastDiscId = record.Ids.Ids[2];
    const XStr path = VerificationRecordCachePath(toc);
    // A copy that is too old for this is still used below if the download fails or is not allowed.
    const bool mayFetch =
        QXGlobalOptions::allowInternetAccess() && !IsFileYoungerThan(path, MaxRecordAgeDays);
    if (mayFetch && FetchRecord(toc, record))
        return record;
    XMem cached;
    // If the copy is empty, the record keeps its initial status NoConnection.
    if (!XFile::LoadFile(path, cached))
        record.Result = Status::Failed;
    else if (!cached.empty())
        StorePressings(cached, record);
    return record;
}

std::optional<bool> CheckDiscInVerificationDatabase(const TOC &toc)
{
    // Without internet access, LoadDiscRecord can only use the cache, and this setting decides
    // whether that is wanted.
    if (!QXGlobalOptions::allowInternetAccess() && XRegistry::GetDWORD(L"Corrivex-UseOfflineCV") == 0)
        return std::nullopt;
    const VerificationRecord record = LoadDiscRecord(toc);
    return record.IsAnswer() ? std::optional(record.Result == Status::Found) : std::nullopt;
}

VerificationMatch LookupVerificationConfidence(const VerificationRecord &record, int track, uint32_t checksum)
{
    // A checksum of 0 stands for none. It leaves this list empty, which leads to NotInDatabase.
    std::vector<VerificationRecordEntry> entries;
    for (const VerificationRecord::Pressing &pressing : record.Pressings)
        if (pressing.Ids == record.Ids && track >= 1 && track <= std::ssize(pressing.Tracks) && checksum != 0)
            entries.push_back(pressing.Tracks[track - 1]);
    VerificationMatch match;
    // If the database has the checksum A with confidence 12, a rip with A gets 12 and a rip with B
    // gets -12. The negative sign marks a difference.
    if (const auto same = std::ranges::find(entries, checksum, &VerificationRecordEntry::Checksum);
        same != entries.end())
        match = {same->Confidence, checksum};
    else if (std::ranges::any_of(entries, &VerificationRecordEntry::Checksum))
        match = {-entries[0].Confidence, entries[0].Checksum};
    if (match.Confidence == 0)
        match.Confidence = RipResult::NotInDatabase;
    return match;
}

void RecordVerificationResults(const TOC &toc, const std::vector<VerificationRecordEntry> &tracks,
                               std::wstring_view driveName)
{
    if (!IsDriveOffsetConfigured(driveName) ||
        std::ranges::none_of(tracks, &VerificationRecordEntry::Checksum))
        return;
    const VerificationDiscIds ids = ComputeDiscIds(toc);
    const XStr path = GetAppFolderPath(L"CorrivexUpload.bin");
    XProcessMutex mutex(L"CorrivexUpload");
    // The file is read, extended and replaced as a whole. Without the lock, two processes could
    // each drop the record of the other.
    const XProcessMutex::Guard guard(mutex);
    XMem bytes;
    if (!guard.IsHeld() || !XFile::LoadFile(path, bytes))
        return;
    // The layout is that of ParseRecord, followed by a zero. The confidence of each entry is 0.
    bytes.push_back(ids.TrackCount);
    for (const uint32_t id : ids.Ids)
        AppendLittleEndian(bytes, id);
    for (const VerificationRecordEntry &track : tracks) {
        bytes.push_back(0);
        AppendLittleEndian(bytes, track.Checksum);
        AppendLittleEndian(bytes, track.Frame450Checksum);
    }
    AppendLittleEndian(bytes, 0);
    // An error is ignored, because the rip itself does not depend on this file.
    (void)(CreateFolderPath(GetParentFolder(path)) &&
           XFile::WriteFileAtomic(path, bytes.data(), bytes.size()));
}
