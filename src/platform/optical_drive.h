#pragma once

#include "platform/descriptor_owners.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// Returns the possible device nodes of optical drives ("sr0", "sr1" …), whether or not they exist.
std::vector<std::string> ListOpticalDriveNodes();

// The result of a SCSI command.
struct ScsiResult {
    bool Succeeded = false;
    bool DeviceGone = false;
    uint8_t SenseKey = 0;   // 0 also after a failure without sense data
    uint8_t SenseCode = 0;
    size_t Received = 0;   // bytes
    // The shorter of two measurements. That of the kernel has a low resolution; ours includes the time that
    // the thread waited for a processor.
    double Milliseconds = 0;
};

// An open optical drive. It can stay open while discs are changed.
class OpticalDrive
{
public:
    explicit OpticalDrive(const std::string &node);

    bool IsOpen() const { return device_.isOpen(); }
    bool WasAccessDenied() const { return accessDenied_; }

    bool HasDisc() const;
    bool TakeMediaChange() const;   // returns whether the disc was changed since the last call
    // Sends a command that returns data, and waits up to 60 s.
    ScsiResult Send(std::span<const uint8_t> command, std::span<uint8_t> response) const;
    void SetSpeed(int multiple) const;   // 0 is the maximum; the drive may ignore this

private:
    clFD device_;
    bool accessDenied_;
};

// Unmounts the disc, unlocks the tray and opens it.
bool EjectOpticalDrive(const std::string &node);
