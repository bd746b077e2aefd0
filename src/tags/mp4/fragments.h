#pragma once

#include "tags/mp4/track.h"

#include <map>

namespace lib4pm
{

// Collects the samples of a fragmented file ("moof" boxes).
class FragmentParser
{
public:
    explicit FragmentParser(file_reader &reader) : reader_(reader) {}

    void ParseTrex(ByteView payload);   // the default values of a track
    void ParseMoof(const Box &moof);

    // By track ID, in file order.
    const std::map<uint32_t, std::vector<FragmentRun>> &Runs() const { return runs_; }

private:
    struct Defaults {
        uint32_t Duration;
        uint32_t Size;
    };
    struct TrackFragment {
        uint32_t TrackId;
        uint64_t BaseOffset;
        Defaults Samples;
    };

    TrackFragment ParseTfhd(ByteView payload, uint64_t moofStart, uint64_t dataEnd) const;
    uint64_t ParseTrun(ByteView payload, const TrackFragment &fragment, uint64_t dataEnd);

    file_reader &reader_;
    std::map<uint32_t, Defaults> defaults_;
    std::map<uint32_t, std::vector<FragmentRun>> runs_;
    uint64_t sampleBytes_ = 0;
};

}   // namespace lib4pm
