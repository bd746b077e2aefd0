// Replaces the functions of the C library that programs use to access a drive.

#undef _FORTIFY_SOURCE
#include "support/simulated_drive/library.h"

#include "support/simulated_drive/drive.h"

#include <algorithm>
#include <climits>
#include <cstdarg>
#include <cstring>
#include <mutex>
#include <thread>
#include <utility>

#include <dlfcn.h>
#include <fcntl.h>
#include <scsi/sg.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <linux/cdrom.h>

namespace
{

// Execute refuses larger buffers, and SG_GET_RESERVED_SIZE tells programs this limit.
constexpr int MaxTransferSize = 128 * 1024;

// A Drive is created at its first use and kept even while it is disconnected, so its state
// survives between calls. Find reads its files again each time, so edits take effect at the next
// call. Hold the mutex during Find and for as long as its result is used.
struct Drives {
    std::mutex Mutex;   // guards the members below
    std::string Folder = getenv("SIMULATED_DRIVES") ? getenv("SIMULATED_DRIVES") : "";
    std::map<std::string, Drive> ByPath;

    Drive *Find(int number)   // null when it is not connected
    {
        const std::string name = "sr" + std::to_string(number);
        // The folder is part of the key, so drives of the same name in two folders are separate
        // objects.
        Drive &drive = ByPath.try_emplace(Folder + "/" + name, Folder, name).first->second;
        return drive.Refresh() ? &drive : nullptr;
    }
};

Drives &AllDrives()
{
    // Never deleted, because other threads may still use it when the process ends.
    static Drives &drives = *new Drives;
    return drives;
}

// The descriptor of an open drive refers to a file in memory with this content. So close
// and dup need no replacement.
struct Handle {
    // ioctl recognizes a simulated drive by this mark. The handle stores a number and no pointer,
    // so each request looks the drive up again and notices when it was disconnected.
    char Mark[16] = "simulated drive";
    int Number = 0;
    bool MayWrite = false;
};

int Fail(int error)
{
    errno = error;
    return -1;
}

// Returns -1 for other paths. All paths of drives are simulated, so that no test can eject a real disc.
int DriveNumber(const char *path)
{
    // /dev/sr12 gives 12, while /dev/sr without a digit gives -1.
    return path && strncmp(path, "/dev/sr", 7) == 0 && isdigit(path[7]) ? atoi(path + 7) : -1;
}

int OpenDrive(int number, int flags)
{
    const std::lock_guard lock(AllDrives().Mutex);
    const Drive *const drive = AllDrives().Find(number);
    if (!drive)
        return Fail(ENOENT);
    if (drive->Options().Number("denied"))
        return Fail(EACCES);
    // As on Linux, a drive without a disc can be opened only with O_NONBLOCK.
    if (!drive->Disc() && !(flags & O_NONBLOCK))
        return Fail(ENOMEDIUM);
    const Handle handle{.Number = number, .MayWrite = (flags & O_ACCMODE) != O_RDONLY};
    const int descriptor = memfd_create("drive", flags & O_CLOEXEC ? MFD_CLOEXEC : 0);
    // When memfd_create fails, the write to descriptor -1 fails too, so the result is -1 in both
    // cases.
    return syscall(SYS_pwrite64, descriptor, &handle, sizeof handle, 0) == sizeof handle ? descriptor : -1;
}

int Open(const char *path, int flags, mode_t mode)
{
    const int number = DriveNumber(path);
    // This file replaces open, so calling it here would recurse without end. The system call goes
    // straight to the kernel.
    return number >= 0 ? OpenDrive(number, flags)
                       : static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

int Stat(const char *path, struct stat *status, int flags)
{
    const int number = DriveNumber(path);
    if (number < 0)
        return fstatat(AT_FDCWD, path, status, flags);
    const std::lock_guard lock(AllDrives().Mutex);
    *status = {};
    status->st_mode = S_IFBLK | 0660;
    // 11 is the major number of SCSI CD-ROM drives on Linux.
    status->st_rdev = makedev(11, number);
    return AllDrives().Find(number) ? 0 : Fail(ENOENT);
}

// Fails only for errors of the system call. Errors of the drive are part of the response.
int Execute(const Handle &handle, std::span<const uint8_t> bytes, std::span<uint8_t> buffer,
            Drive::Response &response)
{
    constexpr uint8_t needWriteAccess[] = {0x15, 0x1E, 0x55, 0xBB};
    // The drive reads fixed offsets, so shorter commands are filled up with zeros to 16 bytes.
    std::array<uint8_t, 16> command = {};
    if (bytes.size() < 6 || bytes.size() > command.size())
        return Fail(EINVAL);
    if (buffer.size() > MaxTransferSize)
        return Fail(EIO);
    if (!handle.MayWrite && std::ranges::count(needWriteAccess, bytes[0]))
        return Fail(EPERM);
    std::ranges::copy(bytes, command.begin());
    // Each turn refreshes the drive, so a held read continues once its range is gone from the
    // options file. The lock ends with the loop body, before the sleep, so other threads can work
    // meanwhile.
    for (;; std::this_thread::sleep_for(std::chrono::milliseconds(5))) {
        std::unique_lock lock(AllDrives().Mutex);
        Drive *const drive = AllDrives().Find(handle.Number);
        if (!drive)
            return Fail(ENODEV);
        if (drive->IsHeld(command))
            continue;
        response = drive->Execute(command);
        // Copied under the lock, because another thread may change BusyUntil. The wait comes after
        // the unlock and blocks nobody else.
        const auto done = drive->BusyUntil;
        lock.unlock();
        response.Bytes.resize(std::min(response.Bytes.size(), buffer.size()));
        std::ranges::copy(response.Bytes, buffer.begin());
        std::this_thread::sleep_until(done);
        return 0;
    }
}

std::array<uint8_t, 18> FixedSense(const Drive::Response &response)
{
    // The key is byte 2 and the code byte 12. The 10 in byte 7 counts the bytes after it: 8 + 10 =
    // 18.
    return {0x70, 0, response.SenseKey, 0, 0, 0, 0, 10, 0, 0, 0, 0, response.SenseCode};
}

// An error of the drive still returns 0, and the caller finds it in the status and the sense
// bytes. -1 means that the drive did not execute the command.
int SendGeneric(const Handle &handle, sg_io_hdr_t &request)
{
    Drive::Response response;
    if (request.interface_id != 'S')
        return Fail(EINVAL);
    if (Execute(handle, {request.cmdp, request.cmd_len},
                {static_cast<uint8_t *>(request.dxferp), request.dxfer_len}, response))
        return -1;
    const bool failed = response.SenseKey != 0;
    request.status = failed ? 2 : 0;
    request.masked_status = request.info = failed;
    request.driver_status = failed ? 8 : 0;
    request.host_status = request.msg_status = 0;
    // Execute has already cut the bytes to the buffer, so this cannot be negative. A buffer of 96
    // bytes with 36 bytes of inquiry data leaves 60.
    request.resid = static_cast<int>(request.dxfer_len - response.Bytes.size());
    request.duration = static_cast<unsigned>(response.Milliseconds);
    // The sense buffer of the caller may be shorter than 18 bytes. After a success nothing is
    // written to it.
    request.sb_len_wr = failed ? std::min<uint8_t>(request.mx_sb_len, 18) : 0;
    std::copy_n(FixedSense(response).begin(), request.sb_len_wr, request.sbp);
    return 0;
}

// Unlike SendGeneric, this turns an error of the drive into EIO. The details are in the sense
// buffer if the caller gave one.
int SendPacket(const Handle &handle, cdrom_generic_command &request)
{
    Drive::Response response;
    if (Execute(handle, request.cmd, {request.buffer, request.buflen}, response))
        return -1;
    if (request.sense && response.SenseKey)
        std::memcpy(request.sense, FixedSense(response).data(), 18);
    return response.SenseKey ? Fail(EIO) : 0;
}

void SetAddress(cdrom_addr &address, int format, int frame)
{
    const auto time = ToMSF(frame + 150);
    // cdrom_addr is a union, so a time overwrites the address that was just stored.
    address.lba = frame;
    if (format == CDROM_MSF)
        address.msf = {time[0], time[1], time[2]};
}

int HandleDiscRequest(const DiscImage &disc, unsigned long request, void *argument)
{
    const std::vector<DiscImage::Track> &tracks = disc.Tracks;
    if (request == CDROMREADTOCHDR) {
        *static_cast<cdrom_tochdr *>(argument) = {static_cast<uint8_t>(tracks.front().Number),
                                                  static_cast<uint8_t>(tracks.back().Number)};
    } else if (request == CDROMREADTOCENTRY) {
        auto &entry = *static_cast<cdrom_tocentry *>(argument);
        const auto track = std::ranges::find(tracks, entry.cdte_track, &DiscImage::Track::Number);
        // The lead-out is not in the list of tracks, so its search also ends here. It takes the
        // control bits of the last track, while other unknown numbers are errors.
        const bool isLeadOut = track == tracks.end();
        if (isLeadOut && entry.cdte_track != CDROM_LEADOUT)
            return Fail(EINVAL);
        entry.cdte_adr = 1;
        entry.cdte_ctrl = (isLeadOut ? tracks.back() : *track).Control & 0x0F;
        SetAddress(entry.cdte_addr, entry.cdte_format, isLeadOut ? disc.LeadOuts.back() : track->Indexes[0]);
    } else if (request == CDROMMULTISESSION) {
        auto &session = *static_cast<cdrom_multisession *>(argument);
        session.xa_flag = tracks.back().Session > 1;
        SetAddress(session.addr, session.addr_format, session.xa_flag ? tracks.back().Indexes[0] : 0);
    } else {
        return Fail(EINVAL);
    }
    return 0;
}

int Control(const Handle &handle, unsigned long request, void *argument)
{
    // These two lock the mutex themselves in Execute. It is not recursive, so they must be handled
    // before the lock below.
    if (request == SG_IO)
        return SendGeneric(handle, *static_cast<sg_io_hdr_t *>(argument));
    if (request == CDROM_SEND_PACKET)
        return SendPacket(handle, *static_cast<cdrom_generic_command *>(argument));
    const std::lock_guard lock(AllDrives().Mutex);
    Drive *const drive = AllDrives().Find(handle.Number);
    if (!drive)
        return Fail(ENODEV);
    switch (request) {
    case SG_GET_VERSION_NUM:
    case SG_GET_RESERVED_SIZE:
        *static_cast<int *>(argument) = request == SG_GET_VERSION_NUM ? 30527 : MaxTransferSize;
        return 0;
    case SG_SET_RESERVED_SIZE:
    case SG_SET_TIMEOUT:
    // Accepted without effect, since the speed comes from the options file.
    case CDROM_SELECT_SPEED:
        return 0;
    case CDROM_GET_CAPABILITY:
        return CDC_OPEN_TRAY | CDC_LOCK | CDC_SELECT_SPEED | CDC_MEDIA_CHANGED | CDC_DRIVE_STATUS |
               CDC_GENERIC_PACKET;
    case CDROM_DRIVE_STATUS:
        return drive->Disc() ? CDS_DISC_OK : CDS_TRAY_OPEN;
    case CDROM_MEDIA_CHANGED:
        // Reports a change once. The unit attention is a separate flag, so a command can still
        // report the same change.
        return std::exchange(drive->MediaChanged, false);
    case CDROM_LOCKDOOR:
        // The argument is a number in the place of a pointer: zero unlocks the door, and other
        // values lock it.
        drive->IsDoorLocked = argument != nullptr;
        return 0;
    case CDROMEJECT:
        return drive->Eject() ? 0 : Fail(EBUSY);
    }
    return drive->Disc() ? HandleDiscRequest(*drive->Disc(), request, argument) : Fail(ENOMEDIUM);
}

}   // namespace

// Open descriptors hold only a drive number, so their next request goes to the drive with that
// number in the new folder.
void SetSimulatedDrivesFolder(const char *folder)
{
    const std::lock_guard lock(AllDrives().Mutex);
    AllDrives().Folder = folder;
}

#pragma GCC visibility push(default)
extern "C" {

int open(const char *path, int flags, ...)
{
    va_list arguments;
    va_start(arguments, flags);
    const mode_t mode = va_arg(arguments, mode_t);
    va_end(arguments);
    return Open(path, flags, mode);
}
int open64(const char *, int, ...) __attribute__((alias("open")));

// Programs compiled with _FORTIFY_SOURCE can call this instead of open, and would otherwise bypass
// the simulation.
int __open_2(const char *path, int flags)
{
    return Open(path, flags, 0);
}
int __open64_2(const char *, int) __attribute__((alias("__open_2")));

int stat(const char *path, struct stat *status) noexcept
{
    return Stat(path, status, 0);
}

int lstat(const char *path, struct stat *status) noexcept
{
    return Stat(path, status, AT_SYMLINK_NOFOLLOW);
}

int stat64(const char *path, struct stat64 *status) noexcept
{
    // On 64-bit Linux, both structures have the same layout.
    return Stat(path, reinterpret_cast<struct stat *>(status), 0);
}

int lstat64(const char *path, struct stat64 *status) noexcept
{
    return Stat(path, reinterpret_cast<struct stat *>(status), AT_SYMLINK_NOFOLLOW);
}

// Programs that were compiled with a C library before 2.33 call these functions.
int __xstat(int, const char *path, struct stat *status)
{
    return Stat(path, status, 0);
}

int __lxstat(int, const char *path, struct stat *status)
{
    return Stat(path, status, AT_SYMLINK_NOFOLLOW);
}

char *realpath(const char *path, char *resolved) noexcept
{
    // A simulated drive need not exist as a file, so the real function could fail. Without a
    // buffer, the caller must free the result.
    if (DriveNumber(path) >= 0)
        return resolved ? strcpy(resolved, path) : strdup(path);
    // RTLD_NEXT finds the function of the C library, while a direct call would come back here.
    return reinterpret_cast<decltype(&realpath)>(dlsym(RTLD_NEXT, "realpath"))(path, resolved);
}

char *__realpath_chk(const char *path, char *resolved, size_t) noexcept
{
    return realpath(path, resolved);
}

int ioctl(int descriptor, unsigned long request, ...) noexcept
{
    va_list arguments;
    va_start(arguments, request);
    void *const argument = va_arg(arguments, void *);
    va_end(arguments);
    // The part above the low byte is the family of the request, 0x22 for SG_IO and 0x53 for
    // CDROMEJECT. Only these families cost an extra read, and pread64 does not move the position
    // of a descriptor that belongs to another file.
    const bool isForDrives = request >> 8 == SG_IO >> 8 || request >> 8 == CDROMEJECT >> 8;
    if (Handle handle; isForDrives &&
                       syscall(SYS_pread64, descriptor, &handle, sizeof handle, 0) == sizeof handle &&
                       std::memcmp(handle.Mark, Handle().Mark, sizeof handle.Mark) == 0)
        return Control(handle, request, argument);
    return static_cast<int>(syscall(SYS_ioctl, descriptor, request, argument));
}
}
#pragma GCC visibility pop
