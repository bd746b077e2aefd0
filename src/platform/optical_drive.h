#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// The device nodes that optical drives can have, whether or not they exist: "sr0", "sr1" …
std::vector<std::string> ListOpticalDriveNodes();

// How a SCSI command ended.
struct ScsiResult {
    bool Succeeded = false;
    bool DeviceGone = false;
    uint8_t SenseKey = 0;   // 0 also when a failure came without sense data
    uint8_t SenseCode = 0;
    size_t Received = 0;   // bytes
    // The lower of the kernel's and our own measurement: the one is coarse, the other includes the time that
    // the thread waited for a processor.
    double Milliseconds = 0;
};

// An open drive. It stays usable while discs come and go.
class OpticalDrive
{
public:
    explicit OpticalDrive(const std::string &node);
    ~OpticalDrive();
    OpticalDrive(const OpticalDrive &) = delete;
    OpticalDrive &operator=(const OpticalDrive &) = delete;

    bool IsOpen() const { return descriptor_ >= 0; }
    bool WasAccessDenied() const { return accessDenied_; }

    bool HasDisc() const;
    bool TakeMediaChange() const;   // whether the disc was exchanged since anybody last asked
    // Sends a command that reads, and waits up to 60 s for it.
    ScsiResult Send(std::span<const uint8_t> command, std::span<uint8_t> answer) const;
    void SetSpeed(int multiple) const;   // 0 is the fastest; a drive may ignore it

private:
    int descriptor_;
    bool accessDenied_;
};

// Unmounts what is mounted from the drive, unlocks its door and opens it.
bool EjectOpticalDrive(const std::string &node);
