/*
 * Manages the read offset of each drive model. An offset is kept twice, as a setting and as a
 * record in MyOffsetsConfig.bin, and a difference between them makes the setting invalid.
 * ConfigureNewDrive checks whether an offset is needed, refreshes the downloaded list if it is
 * old, looks up the drive and stores the result in both places. Both files consist of records with
 * a fixed size, which FindRecord searches by name.
 */
#include "cdrip/verification/drive_offsets.h"

#include "cdrip/drive/drives.h"
#include "cdrip/verification/corrivex.h"
#include "core/app_log.h"
#include "core/application.h"
#include "core/byte_order.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/placement.h"
#include "core/process/process_mutex.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "core/text/text_tools.h"

#include <algorithm>
#include <cstring>

namespace
{

// The records of both files begin with a 16-bit offset and a name.
constexpr size_t NameOffset = 2;
constexpr size_t MaxNameLength = 32;
constexpr size_t ListRecordSize = 69;   // DriveOffsets.bin
// The offset takes 2 bytes and the name 33 with its terminator, so the disc identifier begins at
// byte 35. The rest is padding.
constexpr size_t OwnRecordSize = 71;    // MyOffsetsConfig.bin

XStr DeviceName(std::wstring_view driveName)
{
    // The files hold ANSI names. Converting to ANSI and back changes characters that it lacks in
    // the same way here, so that the names can still be equal.
    return XStr::FromAnsi(DriveNameInBrackets(driveName).ToAnsi());
}

XStr SettingName(std::wstring_view driveName)
{
    return L"CD-DriveSampleOffset-" + DeviceName(driveName);
}

XStr OwnOffsetsPath()
{
    return GetAppFolderPath(L"MyOffsetsConfig.bin");
}

XStr NormaliseOffsetDriveName(XStr name)
{
    // "VENDOR  - Model" and "vendor - model" both become "vendor-model". This is for the
    // downloaded list, while the own file is searched with Trimmed, which keeps the case.
    for (const wchar_t *space : {L" ", L"\t", L"\r", L"\n"})
        name.Replace(space, L"");
    return name.Lower();
}

// Returns the position of the first record with this name. The names are normalised before comparing.
std::optional<size_t> FindRecord(const XMem &file, size_t recordSize, std::wstring_view driveName,
                                 XStr (*normalise)(XStr))
{
    const XStr wanted = normalise(DeviceName(driveName));
    // An incomplete record at the end is ignored.
    for (size_t at = 0; at + recordSize <= file.size(); at += recordSize) {
        const auto *const name = reinterpret_cast<const char *>(&file[at + NameOffset]);
        // A name that fills all 32 bytes may have no terminator, so the length has to be limited.
        if (normalise(XStr::FromAnsi({name, strnlen(name, MaxNameLength)})) == wanted)
            return at;
    }
    return std::nullopt;
}

bool StoreOwnRecord(std::wstring_view driveName, int32_t offset)
{
    XMem record;
    // Only the low 16 bits are stored: -30 becomes the bytes E2 FF.
    AppendLittleEndian(record, static_cast<uint32_t>(offset), 2);
    // A longer name is left out, so FindRecord does not find this record later, and only the
    // setting counts for that drive.
    if (const std::string name = Trimmed(DeviceName(driveName)).ToAnsi(); name.size() <= MaxNameLength)
        std::ranges::copy(name, std::back_inserter(record));
    record.resize(NameOffset + MaxNameLength + 1);
    AppendLittleEndian(record, LastCorrivexDiscId());   // part of the file format
    record.resize(OwnRecordSize);

    XMem file;
    if (!CreateFolderPath(GetAppFolder()) || !XFile::LoadFile(OwnOffsetsPath(), file))
        return false;
    // Drops an incomplete record at the end, which would shift the new one. A file of 150 bytes is
    // cut to 142, and a new drive then extends it to 213. A known drive is overwritten in place.
    const size_t end = file.size() - file.size() % OwnRecordSize;
    const size_t at = FindRecord(file, OwnRecordSize, driveName, Trimmed).value_or(end);
    file.resize(std::max(end, at + OwnRecordSize));
    std::ranges::copy(record, &file[at]);
    return XFile::WriteFileAtomic(OwnOffsetsPath(), file.data(), file.size());
}

// Protects the setting and the file MyOffsetsConfig.bin, which always change together.
struct OffsetsLock {
    // The order of the members matters: the guard refers to the mutex, so it must be constructed
    // after it and destroyed before it.
    XProcessMutex Mutex{L"DriveOffsets"};
    XProcessMutex::Guard Guard{Mutex};
};

}   // namespace

bool IsDriveOffsetConfigured(std::wstring_view driveName)
{
    const OffsetsLock lock;
    // GetDriveOffset cannot tell a stored 0 from a missing setting, so the existence is checked
    // here.
    if (!XRegistry::ValueExists(SettingName(driveName)))
        return false;
    XMem file;
    const std::optional<size_t> at = XFile::LoadFile(OwnOffsetsPath(), file)
                                         ? FindRecord(file, OwnRecordSize, driveName, Trimmed)
                                         : std::nullopt;
    // The setting is accepted if there is no record to compare it with. The same applies without
    // the lock, when another process may have written only one of the two. It is reduced to 16
    // bits because the file holds no more.
    if (!lock.Guard.IsHeld() || !at ||
        ReadLittleEndian<int16_t>(&file[*at]) == static_cast<int16_t>(GetDriveOffset(driveName)))
        return true;
    ForgetDriveOffset(driveName);
    return false;
}

int32_t GetDriveOffset(std::wstring_view driveName)
{
    return XRegistry::GetDWORD(SettingName(driveName));
}

bool StoreDriveOffset(std::wstring_view driveName, int32_t offset)
{
    const OffsetsLock lock;
    // The steps stop at the first failure. If only the record fails, the new setting remains, and
    // an older record with another offset makes IsDriveOffsetConfigured delete it.
    return lock.Guard.IsHeld() &&
           XRegistry::SetDWORD(static_cast<uint32_t>(offset), SettingName(driveName)) &&
           StoreOwnRecord(driveName, offset);
}

void ForgetDriveOffset(std::wstring_view driveName)
{
    XRegistry::DeleteValue(SettingName(driveName));
}

bool RememberSuggestedOffset(std::wstring_view driveName, int32_t offset, const XStr &disc)
{
    const XStr name = L"CD-SuggestedOffset-" + DeviceName(driveName);
    // The space after the number keeps "+6 " from matching a stored "+60 ".
    const XStr suggestion = XStr::Printf(L"%+d ", offset), before = XRegistry::GetString(name);
    // If disc A suggests +6, "+6 A" is stored. A again confirms nothing, but B does and stores "+6
    // confirmed", after which any disc with +6 is confirmed. Another offset starts again.
    const bool isConfirmed = before.StartsWith(suggestion) && before != suggestion + disc;
    // If this fails, further discs are needed.
    XRegistry::SetString(suggestion + (isConfirmed ? XStr(L"confirmed") : disc), name);
    return isConfirmed;
}

bool LacksDriveOffset(std::wstring_view driveName)
{
    const XStr name = DeviceName(driveName).Lower();
    const bool isExempt =
        name.Contains(L"vmware") || name == L"apple - superdrive" || name == L"discsoft - virtual";
    return !isExempt && !IsDriveOffsetConfigured(driveName);
}

bool DriveOffsetNeedsConfiguring(std::wstring_view driveName)
{
    // LacksDriveOffset comes last because it can delete a setting that differs from its record.
    // Without internet access or a server, no replacement could be downloaded.
    return QXGlobalOptions::allowInternetAccess() && !GetCorrivexServer().IsEmpty() &&
           LacksDriveOffset(driveName);
}

XStr DriveOffsetsCachePath()
{
    return GetAppFolderPath(L"DriveOffsets.bin");
}

bool DriveOffsetsCacheIsStale()
{
    return !IsFileYoungerThan(DriveOffsetsCachePath(), 30);
}

XStr DownloadDriveOffsets()
{
    if (!QXGlobalOptions::allowInternetAccess())
        return L"Vellumsong internet access disabled";
    XMem list;
    // The limit is 16 MiB. A longer list gives status 0 and ends as a network error.
    const int status = FetchFromCorrivex(L"DriveOffsets.bin", 16 << 20, CorrivexTimeoutMs(), list);
    if (status == 404)
        return L"The server has no list of drive offsets.";
    // The size check rejects the login page of a public network, which must not replace the list.
    if (status != 200 || list.empty() || list.size() % ListRecordSize != 0)
        return L"Network error";
    const XStr path = DriveOffsetsCachePath();
    AppLogWriteF(L"Opening CV offsets cache: %s\n", path);
    // Set by the callback, so it tells a failure while writing from one before the file was open.
    bool opened = false;
    const auto write = [&](XFile &file) {
        opened = true;
        AppLogWrite("Writing CV cache content\n");
        return file.Write(list.data(), list.size());
    };
    if (CreateFolderPath(GetAppFolder()) && ReplaceFile(path, write))
        return {};
    return opened ? XStr(L"Corrivex cache file writing failure")
                  : L"Could not open Corrivex cache file: " + path;
}

std::optional<int32_t> ConfigureNewDrive(std::wstring_view driveName)
{
    if (!DriveOffsetNeedsConfiguring(driveName))
        return std::nullopt;
    // A failed download is only logged, because the old list stays in place and can still contain
    // the drive.
    if (DriveOffsetsCacheIsStale())
        if (const XStr error = DownloadDriveOffsets(); !error.IsEmpty())
            AppLogWriteF(L"The list of drive offsets could not be downloaded: %s\n", error);
    const std::optional<int32_t> offset = LookupDriveOffset(driveName);
    // An offset that could not be stored is not returned either.
    return offset && StoreDriveOffset(driveName, *offset) ? offset : std::nullopt;
}

std::optional<int32_t> LookupDriveOffset(std::wstring_view driveName)
{
    XMem list;
    if (!XFile::LoadFile(DriveOffsetsCachePath(), list) || list.size() % ListRecordSize != 0)
        return std::nullopt;
    const std::optional<size_t> at = FindRecord(list, ListRecordSize, driveName, NormaliseOffsetDriveName);
    // The offset is signed, so the bytes E2 FF give -30 again.
    return at ? std::optional<int32_t>(ReadLittleEndian<int16_t>(&list[*at])) : std::nullopt;
}
