#pragma once

#include "support/simulated_drive/mechanism.h"

#include <chrono>
#include <optional>
#include <span>

// An MMC drive whose state lies in the files of a folder.
class Drive
{
public:
    struct Answer {
        XMem Bytes = {};
        uint8_t SenseKey = 0;   // 0: success
        uint8_t SenseCode = 0;
        double Milliseconds = 0;
    };

    Drive(std::string folder, const std::string &name)
        : folder_(std::move(folder)), path_(folder_ + "/" + name)
    {
    }

    bool Refresh();   // looks at the files; false when the drive is not connected
    const DriveOptions &Options() const { return options_; }
    const std::optional<DiscImage> &Disc() const { return disc_; }

    bool IsHeld(std::span<const uint8_t> command) const;
    Answer Execute(std::span<const uint8_t> command);
    bool Eject();   // false while the door is locked

    bool IsDoorLocked = true;   // as a desktop leaves it
    bool MediaChanged = false;
    std::chrono::steady_clock::time_point BusyUntil;   // when the last command is done

private:
    Answer Dispatch(std::span<const uint8_t> command);
    Answer Inquiry() const;
    Answer ModeSense(uint8_t page) const;
    Answer ReadTOC(std::span<const uint8_t> command) const;
    XMem FullTOC() const;
    Answer ReadSubChannel(uint8_t kind, uint8_t track) const;
    Answer ReadCD(std::span<const uint8_t> command);
    void Damage(Answer &answer);

    const std::string folder_;
    const std::string path_;
    DriveOptions options_;
    std::string sheet_;
    std::optional<DiscImage> disc_;
    bool hasLooked_ = false;
    bool hasUnitAttention_ = false;
    Mechanism mechanism_;
    unsigned damagedAnswers_ = 0;
};
