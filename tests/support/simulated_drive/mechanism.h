#pragma once

#include "support/simulated_drive/disc_image.h"

#include <list>
#include <map>
#include <random>

// The options of a drive. README.md lists them.
class DriveOptions
{
public:
    explicit DriveOptions(const std::string &text = {});

    std::string Text(const std::string &name, const std::string &defaultValue = {}) const;
    int Number(const std::string &name, int defaultValue = 0) const;
    bool ContainsFrame(const std::string &name, int frame) const;

private:
    std::map<std::string, std::string> values_;
};

// Simulates the read errors, the cache and the seek times of a drive.
class Mechanism
{
public:
    enum class Outcome { Right, Wrong, Unreadable };

    Outcome Read(const DiscImage &disc, const DriveOptions &options, int frame, uint8_t *audio);
    void OnDiscChanged();

    // Accumulated times. The caller resets them.
    double SeekMs = 0;
    double TransferMs = 0;

private:
    struct CachedFrame {
        int Frame;
        unsigned Damage;   // the seed of its errors; 0 for none
    };

    std::list<CachedFrame> cache_;   // the latest first
    std::map<int, std::list<CachedFrame>::iterator> cached_;
    int nextFrame_ = -1;
    std::minstd_rand random_;
};
