#include "platform/optical_drive.h"

#include "platform/volumes.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>

#include <fcntl.h>
#include <scsi/sg.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <linux/cdrom.h>

namespace
{

constexpr int NodeCount = 16;
constexpr unsigned CommandTimeoutMs = 60000;

// Without O_NONBLOCK, the kernel would close the tray and refuse to open an empty drive.
clFD OpenNode(const std::string &node, int access)
{
    return clFD(open(("/dev/" + node).c_str(), access | O_NONBLOCK | O_CLOEXEC));
}

// Sense data has a fixed format and a descriptor format (SPC 4.5).
void ReadSense(std::span<const uint8_t, 32> sense, ScsiResult &result)
{
    const bool hasDescriptors = (sense[0] & 0x7E) == 0x72;
    result.SenseKey = sense[hasDescriptors ? 1 : 2] & 0x0F;
    result.SenseCode = sense[hasDescriptors ? 2 : 12];
}

ScsiResult SendCommand(int descriptor, std::span<const uint8_t> command, std::span<uint8_t> response)
{
    constexpr uint8_t recoveredError = 1;
    constexpr uint16_t hostNoConnect = 1;
    uint8_t sense[32] = {};
    sg_io_hdr_t request = {};
    request.interface_id = 'S';
    request.dxfer_direction = response.empty() ? SG_DXFER_NONE : SG_DXFER_FROM_DEV;
    request.cmdp = const_cast<uint8_t *>(command.data());
    request.cmd_len = static_cast<uint8_t>(command.size());
    request.dxferp = response.data();
    request.dxfer_len = static_cast<unsigned>(response.size());
    request.sbp = sense;
    request.mx_sb_len = sizeof sense;
    request.timeout = CommandTimeoutMs;

    ScsiResult result;
    const auto start = std::chrono::steady_clock::now();
    if (ioctl(descriptor, SG_IO, &request) != 0) {
        result.DeviceGone = errno == ENODEV || errno == ENXIO || errno == ENOMEDIUM || errno == EBADF;
        return result;
    }
    const std::chrono::duration<double, std::milli> elapsed = std::chrono::steady_clock::now() - start;
    result.Milliseconds = std::min<double>(elapsed.count(), request.duration);
    if (request.status != 0)
        ReadSense(sense, result);
    result.DeviceGone = request.host_status == hostNoConnect;
    result.Succeeded = request.host_status == 0 && (request.status == 0 || result.SenseKey == recoveredError);
    result.Received = response.size() - std::min<size_t>(std::max(request.resid, 0), response.size());
    return result;
}

}   // namespace

std::vector<std::string> ListOpticalDriveNodes()
{
    std::vector<std::string> nodes;
    for (int number = 0; number < NodeCount; ++number)
        nodes.push_back("sr" + std::to_string(number));
    return nodes;
}

OpticalDrive::OpticalDrive(const std::string &node)
    : device_(OpenNode(node, O_RDONLY)), accessDenied_(!IsOpen() && errno == EACCES)
{
}

bool OpticalDrive::HasDisc() const
{
    return IsOpen() && ioctl(device_.fd(), CDROM_DRIVE_STATUS, CDSL_CURRENT) == CDS_DISC_OK;
}

bool OpticalDrive::TakeMediaChange() const
{
    return IsOpen() && ioctl(device_.fd(), CDROM_MEDIA_CHANGED, CDSL_CURRENT) == 1;
}

ScsiResult OpticalDrive::Send(std::span<const uint8_t> command, std::span<uint8_t> response) const
{
    return SendCommand(device_.fd(), command, response);
}

// The kernel sends SET CD SPEED itself, because that command is not allowed through a read-only descriptor.
void OpticalDrive::SetSpeed(int multiple) const
{
    ioctl(device_.fd(), CDROM_SELECT_SPEED, static_cast<unsigned long>(multiple));
}

// Desktops lock the tray of a drive with a disc, and CDROMEJECT fails while another program has the drive
// open. These two commands always work, but require a writable descriptor.
bool EjectOpticalDrive(const std::string &node)
{
    constexpr uint8_t allowMediumRemoval[] = {0x1E, 0, 0, 0, 0, 0};
    constexpr uint8_t stopAndEject[] = {0x1B, 0, 0, 0, 0x02, 0};
    UnmountDevice("/dev/" + node);
    if (const clFD drive = OpenNode(node, O_RDWR); drive.isOpen()) {
        SendCommand(drive.fd(), allowMediumRemoval, {});
        return SendCommand(drive.fd(), stopAndEject, {}).Succeeded;
    }
    const clFD drive = OpenNode(node, O_RDONLY);
    ioctl(drive.fd(), CDROM_LOCKDOOR, 0);
    return ioctl(drive.fd(), CDROMEJECT, 0) == 0;
}
