#include "metadata/cache.h"

#include "core/application.h"
#include "core/byte_order.h"
#include "core/clock.h"
#include "core/files/file.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/placement.h"
#include "core/process/process_mutex.h"
#include "core/settings/settings.h"
#include "core/sha1.h"
#include "core/threads/abort.h"
#include "metadata/cache_record.h"

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <ranges>
#include <zlib.h>

// The file holds a header (magic, version, number of entries, CRC-32 of the index), the index, and the
// records in the order of the index, oldest first. Numbers are little-endian. The file is always replaced as
// a whole, so readers need no lock. They only wait for a pending save.

namespace
{

constexpr uint32_t Magic = 0x434D5356;   // "VSMC"
constexpr uint32_t Version = 1;
constexpr size_t HeaderSize = 16, EntrySize = 24;
constexpr const wchar_t *MutexName = L"CDRipperCache";

struct Entry {
    uint64_t KeyHash;
    uint64_t Time;
    uint32_t Size;
    uint32_t CRC;
    int64_t Offset = 0;   // not stored, but computed from the sizes
};

uint32_t Checksum(const XMem &bytes)
{
    return static_cast<uint32_t>(crc32_z(0, bytes.data(), bytes.size()));
}

uint64_t HashOfKey(const DiscRecord &disc)
{
    const XMem key = CacheKey(disc);
    return ReadLittleEndian<uint64_t>(SHA1Digest(std::string(key.begin(), key.end())).data());
}

XMem EncodeHeaderAndIndex(const std::vector<Entry> &entries)
{
    XMem index, out;
    for (const Entry &entry : entries) {
        AppendLittleEndian(index, entry.KeyHash, 8);
        AppendLittleEndian(index, entry.Time, 8);
        AppendLittleEndian(index, entry.Size);
        AppendLittleEndian(index, entry.CRC);
    }
    for (const uint32_t number : {Magic, Version, static_cast<uint32_t>(entries.size()), Checksum(index)})
        AppendLittleEndian(out, number);
    out.insert(out.end(), index.begin(), index.end());
    return out;
}

class CacheFile
{
public:
    enum class State { Usable, Unreadable, Damaged };   // a missing file counts as usable and empty

    std::vector<Entry> Entries;

    State Open()
    {
        const XStr path = GetMetaCachePath();
        if (!file_.Open(path, XFile::Access::Read, XFile::Disposition::OpenExisting, XFile::Locking::None))
            return FileExists(path) ? State::Unreadable : State::Usable;
        const State state = ReadIndex();
        if (state != State::Usable)
            Entries.clear();
        return state;
    }

    [[nodiscard]] bool Read(const Entry &entry, XMem &record)
    {
        record.resize(entry.Size);
        return file_.ReadAt(entry.Offset, record.data(), record.size());
    }

    // Returns false if the record is damaged. Such a record is replaced when the disc is saved again.
    [[nodiscard]] bool ReadSound(const Entry &entry, XMem &record)
    {
        return Read(entry, record) && Checksum(record) == entry.CRC;
    }

    // Returns an empty record if there is none for this edition.
    XMem FindRecord(const DiscRecord &disc)
    {
        const uint64_t keyHash = HashOfKey(disc);
        XMem record, withoutBarCode;
        for (const Entry &entry : std::views::reverse(Entries)) {
            if (entry.KeyHash != keyHash || !ReadSound(entry, record))
                continue;
            const XStr barCode = DecodeBarCode(record);
            if (disc.UPC.IsEmpty() || barCode == disc.UPC)
                return record;
            if (barCode.IsEmpty() && withoutBarCode.empty())
                withoutBarCode = std::move(record);
        }
        return withoutBarCode;
    }

private:
    State ReadIndex()
    {
        bool error = false;
        const int64_t fileSize = file_.GetSize(&error);
        uint8_t header[HeaderSize];
        if (!error && fileSize < std::ssize(header))
            return State::Damaged;
        if (error || !file_.ReadAt(0, header, HeaderSize))
            return State::Unreadable;
        int64_t offset = HeaderSize + int64_t{ReadLittleEndian(header + 8)} * EntrySize;
        if (ReadLittleEndian(header) != Magic || ReadLittleEndian(header + 4) != Version || offset > fileSize)
            return State::Damaged;

        XMem index(static_cast<size_t>(offset) - HeaderSize);
        if (!index.empty() && !file_.ReadAt(HeaderSize, index.data(), index.size()))
            return State::Unreadable;
        if (Checksum(index) != ReadLittleEndian(header + 12))
            return State::Damaged;
        for (size_t at = 0; at < index.size(); at += EntrySize) {
            const uint8_t *entry = &index[at];
            Entries.push_back({ReadLittleEndian<uint64_t>(entry), ReadLittleEndian<uint64_t>(entry + 8),
                               ReadLittleEndian(entry + 16), ReadLittleEndian(entry + 20), offset});
            offset += Entries.back().Size;
        }
        return offset == fileSize ? State::Usable : State::Damaged;
    }

    XFile file_;
};

// Opens the cache, and renames it if it is damaged. The caller must hold the mutex. Returns false when the
// file can be neither read nor renamed, and so must not be replaced.
bool OpenOrRenameDamaged(CacheFile &cache)
{
    const CacheFile::State state = cache.Open();
    if (state == CacheFile::State::Damaged)
        return RenameFile(GetMetaCachePath(), GetMetaCachePath() + L".damaged");
    return state == CacheFile::State::Usable;
}

void TrimMetaCache(std::vector<Entry> &entries)
{
    const int32_t megabytes = XRegistry::GetDWORD(L"QxCacheMaxSize1");
    const uint64_t limit = uint64_t{megabytes == 0 ? 200u : static_cast<uint32_t>(megabytes)} * 1'000'000;
    uint64_t size = HeaderSize;
    const auto newestRemoved = std::find_if(entries.rbegin(), entries.rend(), [&](const Entry &entry) {
        return (size += EntrySize + entry.Size) > limit;
    });
    entries.erase(entries.begin(), newestRemoved.base());
}

// The last entry describes the new record. The others are copied from the old file.
bool WriteCache(XFile &out, CacheFile &old, const std::vector<Entry> &entries, const XMem &newRecord)
{
    XMem bytes = EncodeHeaderAndIndex(entries);
    if (!out.Write(bytes.data(), bytes.size()))
        return false;
    for (size_t i = 0; i + 1 < entries.size(); ++i)
        if (!old.Read(entries[i], bytes) || !out.Write(bytes.data(), bytes.size()))
            return false;
    return out.Write(newRecord.data(), newRecord.size());
}

// Whether the record must stay when the disc is saved. If it lacks the bar code of its disc, the tags tell to
// which edition it belongs.
bool IsOfOtherEdition(const XMem &record, const DiscRecord &disc)
{
    const XStr barCode = DecodeBarCode(record);
    if (!barCode.IsEmpty())
        return barCode != disc.UPC;
    const std::optional<DiscMetadata> metadata = DecodeCacheRecord(disc, record);
    return metadata && std::ranges::any_of(metadata->Tracks, [&](const NTag &tag) {
               return AreOtherEditions(tag.GetValue(L"UPC"), disc.UPC);
           });
}

std::mutex pendingMutex;
std::vector<std::pair<uint64_t, std::shared_ptr<clSignal>>> pendingSaves;   // with the hashes of their keys

void WaitForPendingSaves(uint64_t keyHash, const PendingCacheSave *ownSave)
{
    std::unique_lock lock(pendingMutex);
    const auto saves = pendingSaves;
    lock.unlock();
    for (const auto &[savedKey, done] : saves) {
        if (ownSave && done == ownSave->Done())
            break;
        if (savedKey == keyHash)
            done->wait();
    }
    // The program may have been closed and started again while it still writes.
    XProcessMutex mutex(MutexName);
    const XProcessMutex::Guard untilWritten(mutex);
}

}   // namespace

XStr GetMetaCachePath()
{
    return GetAppFolderPath(L"CDRipperCache.bin");
}

PendingCacheSave::PendingCacheSave(const DiscRecord &disc)
{
    const std::lock_guard lock(pendingMutex);
    pendingSaves.emplace_back(HashOfKey(disc), done_);
}

PendingCacheSave::~PendingCacheSave()
{
    done_->setState(true);
    const std::lock_guard lock(pendingMutex);
    std::erase_if(pendingSaves, [this](const auto &save) { return save.second == done_; });
}

std::optional<DiscMetadata> LoadCachedMetadata(const DiscRecord &disc, const PendingCacheSave *ownSave)
{
    WaitForPendingSaves(HashOfKey(disc), ownSave);
    CacheFile cache;
    if (cache.Open() == CacheFile::State::Damaged) {
        // Another process may have replaced the file in the meantime, so it is checked again under the mutex.
        const KL::noAbortScope noAbort;
        XProcessMutex mutex(MutexName);
        const XProcessMutex::Guard lock(mutex);
        CacheFile again;
        if (lock.IsHeld())
            OpenOrRenameDamaged(again);
    }
    return DecodeCacheRecord(disc, cache.FindRecord(disc));
}

std::map<XStr, uint64_t> ListFilesOfOtherDiscs(const DiscRecord &disc)
{
    std::map<XStr, uint64_t> files;
    CacheFile cache;
    cache.Open();
    const std::vector<RippedFile> ownFiles = DecodeRippedFiles(cache.FindRecord(disc));
    // An entry without a bar code can list them, too, or earlier ones in their places.
    const auto isOwn = [&](const RippedFile &file) {
        return std::ranges::any_of(
            ownFiles, [&](const RippedFile &own) { return own.Path == file.Path && own.Time >= file.Time; });
    };
    XMem record;
    for (const Entry &entry : cache.Entries) {
        KL::checkAbort();
        if (cache.Read(entry, record))
            for (const RippedFile &file : DecodeRippedFiles(record))
                if (!isOwn(file))
                    files[file.Path] = std::max(files[file.Path], file.Time);
    }
    return files;
}

bool SaveCachedMetadata(const DiscRecord &disc, const DiscMetadata &metadata)
{
    if (!disc.TOCs.Valid)
        return true;
    const KL::noAbortScope noAbort;
    XProcessMutex mutex(MutexName);
    const XProcessMutex::Guard lock(mutex);
    CacheFile cache;
    if (!lock.IsHeld() || !OpenOrRenameDamaged(cache))
        return false;
    const XMem stored = cache.FindRecord(disc);
    DiscRecord edition = disc;
    if (edition.UPC.IsEmpty())
        edition.UPC = DecodeBarCode(stored);
    const XMem record = EncodeCacheRecord(edition, metadata);
    const bool wasRipped = !std::ranges::all_of(metadata.RippedFiles, &XStr::IsEmpty, &RippedFile::Fields);
    if (stored.empty() ? HasOnlyAutomaticFields(metadata.Tracks) && !wasRipped : stored == record)
        return true;

    const uint64_t keyHash = HashOfKey(disc);
    std::vector<Entry> entries = cache.Entries;
    std::erase_if(entries, [&](const Entry &old) {
        XMem oldRecord;
        return old.KeyHash == keyHash &&
               !(cache.ReadSound(old, oldRecord) && IsOfOtherEdition(oldRecord, edition));
    });
    entries.push_back({keyHash, GetTimeTicks(), static_cast<uint32_t>(record.size()), Checksum(record)});
    TrimMetaCache(entries);
    if (entries.empty()) {   // this record alone exceeds the limit
        errno = EFBIG;
        return false;
    }
    return CreateFolderPath(GetAppFolder()) && ReplaceFile(GetMetaCachePath(), [&](XFile &out) {
               return WriteCache(out, cache, entries, record);
           });
}
