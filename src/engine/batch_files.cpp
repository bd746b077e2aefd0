/*
 * Carries data from the workers of a batch to the modules that finish it. FinishedBatch decodes
 * the list that clsBatchConversion::End passes. During the conversions, workers append tags to a
 * record file in the batch's folder; afterwards Load reads them into a map, and Find looks them up
 * by path. Both loading and looking up go through MakeKey, so a change to it affects both sides
 * alike.
 */
#include "engine/batch_files.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/md5.h"
#include "core/process/process_mutex.h"
#include "platform/volumes.h"

#include <algorithm>
#include <functional>

namespace
{

// Written as raw bytes in front of each blob, so a record with a blob of 100 bytes takes 108
// bytes. Writer and reader have to agree on this layout.
struct RecordHeader {
    uint32_t Length;   // of the tag blob that follows
    uint32_t Magic;
};
constexpr uint32_t RecordMagic = 1393973;
constexpr wchar_t FileNameElement[] = L"FileNameInBigBin";   // "big bin" is an old name of these files

// Returns the same key for all paths to a file, also after it was moved: workers resolve the links in their
// paths, but the process that ends the batch may not.
XStr MakeKey(const XStr &file)
{
    return FileExists(file) ? MakeAbsolutePath(file)
                            : AppendPathComponent(MakeAbsolutePath(GetParentFolder(file)), GetFileName(file));
}

}   // namespace

FinishedBatch::FinishedBatch(const STModuleValue &value)
    : Id(static_cast<uint32_t>(value.InValue)), Options(value.Text1)
{
    NTag list;
    list.FromRaw(value.Data, value.Number);
    for (const STInternalTag &element : list.Tags) {
        if (element.Name == BatchReplaceableElement)
            Replaceable = ReplaceableFiles::FromText(element.Value);
        else if (element.Name.EndsWith(L"_in"))
            AllFiles.emplace_back().in = element.Value;
        else if (AllFiles.empty())
            continue;
        else if (element.Name.EndsWith(L"_out"))
            AllFiles.back().out = element.Value;
        else if (element.Name.EndsWith(L"_outtmp"))
            AllFiles.back().outtmp = element.Value;
        else if (element.Name.EndsWith(L"_planned"))
            AllFiles.back().planned = element.Value;
        else if (element.Name.EndsWith(L"_conversionhaderrors"))
            AllFiles.back().conversionhaderrors = true;
        else if (element.Name.EndsWith(L"_earlier"))
            AllFiles.back().isFromEarlierRun = true;
        else if (element.Name.EndsWith(L"_repeated"))
            AllFiles.back().isOfRepeatedRun = true;
    }
    std::ranges::copy_if(AllFiles, std::back_inserter(Files), std::logical_not(),
                         &STPassDSPListFiles::isFromEarlierRun);
}

bool IsDiskConnected(const XStr &file, const STNStdReport &report)
{
    // A missing file on a volume that is still mounted also counts as connected.
    if (FileExists(file) || MountedVolumes().IsStillMounted(PathToOS(file)))
        return true;
    StdReportError(L"'" + file + L"' may be incomplete: its disk or share is no longer connected.",
                   report.About(file));
    return false;
}

XStr BatchFileFor(uint32_t batchId, std::wstring_view prefix, const XStr &key)
{
    MD5Context md5;
    uint8_t digest[16];
    MD5Init(md5);
    // Hashing gives a name of fixed length without separators, even if the key is a path. For
    // batch 5 and the prefix "a", the file is "a-", 32 hex digits and ".tmp" in the folder Qx5.
    MD5Update(md5, key.c_str(), key.Text().size() * sizeof(wchar_t));
    MD5Final(digest, md5);
    return GetBatchFolder(batchId) + prefix + L"-" + XStr::FromBytesHex(digest, sizeof digest) + L".tmp";
}

bool BatchRecords::Append(const XStr &file, NTag tags) const
{
    tags.SetValue(FileNameElement, file);
    const XMem blob = tags.ToRaw();
    const RecordHeader header = {static_cast<uint32_t>(blob.size()), RecordMagic};
    // Workers are separate processes that append to the same file. Without the mutex, two could
    // take the same end and overwrite each other's record.
    XProcessMutex mutex(L"QxAccessBigBin");
    const XProcessMutex::Guard guard(mutex);
    XFile records;
    if (!guard.IsHeld() || !records.OpenAlways(path_))
        return false;
    const int64_t end = records.GetSize();
    if (records.Seek(end) && records.Write(&header, sizeof header) && records.Write(blob.data(), blob.size()))
        return records.Close();
    // SetSize can change errno, but the caller should see why the writing failed.
    const int error = errno;
    (void)records.SetSize(end);   // an incomplete record would make all later ones unreadable
    errno = error;
    return false;
}

bool BatchRecords::Load(const STNStdReport &report)
{
    if (ReadRecords())
        return true;
    StdReportError(L"Error reading the list of converted files '" + path_ + L"' : " + GetLastErrorText(),
                   report, "BatchRecords");
    return false;
}

bool BatchRecords::ReadRecords()
{
    XFile file;
    if (!file.OpenRead(path_))
        return errno == ENOENT;   // no worker has added a record
    const int64_t size = file.GetSize();
    while (file.Tell() != size) {
        RecordHeader header;
        if (!file.ReadExactly(&header, sizeof header))
            return false;
        // The length is checked before memory is reserved for it. If 20 bytes are left and the
        // header says 50, the record is damaged. No system call has failed here, so errno is set
        // for the message in Load.
        if (header.Magic != RecordMagic || header.Length > size - file.Tell()) {
            errno = EIO;
            return false;
        }
        XMem blob(header.Length);
        if (!file.ReadExactly(blob.data(), blob.size()))
            return false;
        NTag tags;
        tags.FromRaw(blob);
        const XStr key = MakeKey(tags.TakeValue(FileNameElement));
        // A later record of the same file replaces the earlier one.
        records_[key] = std::move(tags);
    }
    return true;
}

const NTag *BatchRecords::Find(const XStr &file) const
{
    const auto found = records_.find(MakeKey(file));
    return found == records_.end() ? nullptr : &found->second;
}

const NTag *BatchRecords::FindOutput(const STPassDSPListFiles &file) const
{
    // The worker may have stored its record under the path where it wrote the output, so this is
    // tried before the final path.
    const NTag *const record = file.outtmp.IsEmpty() ? nullptr : Find(file.outtmp);
    return record ? record : Find(file.out);
}
