/*
 * Parses the options of a drive and simulates how it reads single frames. Read first looks for the
 * frame in a cache; on a miss it adds seek and transfer times for the caller to collect and
 * decides whether the frame is damaged. The audio comes from the disc each time and the stored
 * damage is applied to it again, so a cached frame repeats its errors.
 */
#include "support/simulated_drive/mechanism.h"

#include <sstream>
#include <utility>

DriveOptions::DriveOptions(const std::string &text)
{
    std::istringstream words(text);
    // A repeated name replaces the earlier value. A word without '=' becomes its own value,
    // because npos + 1 is 0.
    for (std::string word; words >> word;)
        values_[word.substr(0, word.find('='))] = word.substr(word.find('=') + 1);
}

std::string DriveOptions::Text(const std::string &name, const std::string &defaultValue) const
{
    const auto value = values_.find(name);
    return value == values_.end() ? defaultValue : value->second;
}

int DriveOptions::Number(const std::string &name, int defaultValue) const
{
    return values_.contains(name) ? std::stoi(Text(name)) : defaultValue;
}

bool DriveOptions::ContainsFrame(const std::string &name, int frame) const
{
    const auto value = values_.find(name);
    if (value == values_.end())
        return false;
    // The end of a range is excluded: 100-110,200-205 contains 109 but not 110. Negative addresses
    // work too, as in -10--5.
    for (const char *range = value->second.c_str(); *range;) {
        char *rest;
        const long start = std::strtol(range, &rest, 10), end = std::strtol(rest + 1, &rest, 10);
        if (frame >= start && frame < end)
            return true;
        range = rest + (*rest == ',');
    }
    return false;
}

Mechanism::Outcome Mechanism::Read(const DiscImage &disc, const DriveOptions &options, int frame,
                                   uint8_t *audio)
{
    if (const auto hit = cached_.find(frame); hit != cached_.end()) {
        cache_.splice(cache_.begin(), cache_, hit->second);
    } else {
        // The position moves on even when the frame turns out to be unreadable, so reading the
        // next one needs no seek.
        if (std::exchange(nextFrame_, frame + 1) != frame)
            SeekMs += options.Number("seek_ms", 8);
        if (const int speed = options.Number("speed"))
            TransferMs += 1000.0 / 75 / speed;
        if (options.ContainsFrame("unreadable", frame))
            return Outcome::Unreadable;
        const bool isWrong = options.ContainsFrame("hopeless", frame) ||
                             (options.ContainsFrame("unstable", frame) && random_() % 5 < 2);
        cache_.push_front({frame, isWrong ? static_cast<unsigned>(random_()) : 0});
        cached_[frame] = cache_.begin();
    }
    // Copied before the loop, which with cache_kb=0 removes this entry too. With cache_kb=64 there
    // is room for 65536 / 2352 = 27 frames, and the least recently used ones go first.
    const unsigned damage = cache_.front().Damage;
    for (const size_t room = options.Number("cache_kb") * size_t{1024} / FrameBytes; cache_.size() > room;
         cache_.pop_back())
        cached_.erase(cache_.back().Frame);

    // A drive with the offset +6 returns the first sample of the disc as the seventh.
    disc.ReadAudio(int64_t{frame} * 588 - options.Number("offset"), audio);
    std::minstd_rand errors(damage);
    // Changes one byte in each eighth of the frame. The XOR value is between 1 and 255, so the
    // byte always becomes different.
    for (int i = 0; damage && i < 8; ++i)
        audio[i * (FrameBytes / 8) + errors() % (FrameBytes / 8)] ^= static_cast<uint8_t>(errors() % 255 + 1);
    return damage ? Outcome::Wrong : Outcome::Right;
}

void Mechanism::OnDiscChanged()
{
    // cached_ holds iterators into cache_, so both must be cleared together.
    cache_.clear();
    cached_.clear();
    nextFrame_ = -1;
}
