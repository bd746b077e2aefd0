#pragma once

#include "support/simulated_drive/mechanism.h"

#include <chrono>
#include <optional>
#include <span>

// An MMC drive. Files in a folder define its options and its disc.
class Drive
{
public:
    struct Response {
        XMem Bytes = {};
        uint8_t SenseKey = 0;   // 0: success
        uint8_t SenseCode = 0;
        double Milliseconds = 0;
    };

    Drive(std::string folder, const std::string &name)
        : folder_(std::move(folder)), path_(folder_ + "/" + name)
    {
    }

    bool Refresh();   // reads the files; false when the drive is not connected
    const DriveOptions &Options() const { return options_; }
    const std::optional<DiscImage> &Disc() const { return disc_; }

    bool IsHeld(std::span<const uint8_t> command) const;
    Response Execute(std::span<const uint8_t> command);
    bool Eject();   // false while the door is locked

    bool IsDoorLocked = true;   // desktops lock the door
    bool MediaChanged = false;
    std::chrono::steady_clock::time_point BusyUntil;   // until the last command is finished

private:
    Response Dispatch(std::span<const uint8_t> command);
    Response Inquiry() const;
    Response ModeSense(uint8_t page) const;
    Response ReadTOC(std::span<const uint8_t> command) const;
    XMem FullTOC() const;
    Response ReadSubChannel(uint8_t kind, uint8_t track) const;
    Response ReadCD(std::span<const uint8_t> command);
    void Damage(Response &response);

    const std::string folder_;
    const std::string path_;
    DriveOptions options_;
    std::string sheet_;
    std::optional<DiscImage> disc_;
    bool wasRefreshed_ = false;
    bool hasUnitAttention_ = false;
    Mechanism mechanism_;
    unsigned damagedResponses_ = 0;
};
