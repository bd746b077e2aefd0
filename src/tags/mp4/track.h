#pragma once

#include "tags/mp4/boxes.h"

#include <string>
#include <utility>
#include <vector>

namespace lib4pm
{

constexpr uint64_t UnknownTime = ~uint64_t{0};

struct SampleInfo {
    uint64_t Offset = 0;
    uint32_t Size = 0;
    uint32_t Duration = 0;   // times are in units of the track's time scale
    uint64_t Time = 0;
};

// Samples of a movie fragment that lie end to end in the file.
struct FragmentRun {
    struct Group {
        uint32_t Count;
        uint32_t Size;
        uint32_t Duration;
    };

    uint64_t Offset = 0;
    std::vector<Group> Groups;
};

// One track of a file: what it holds, and where its samples lie. Samples count from 0; a sample is a packet
// of the codec.
class mp4track
{
public:
    uint32_t Id = 0;
    uint32_t Codec = 0;        // the type of its sample description, such as "alac"_box; 0 if unknown
    uint32_t ObjectType = 0;   // tells what an "mp4a" track holds: 0x40 is MPEG-4 audio
    uint32_t Channels = 0;
    uint32_t BitsPerSample = 0;
    uint32_t SampleRate = 0;
    uint32_t StatedBitRate = 0;
    XMem Setup;   // what the codec's decoder starts with
    std::string Name;
    uint32_t ChapterTrack = 0;   // the ID of the track that names the chapters of this one

    uint32_t TimeScale = 0;
    uint64_t Duration = 0;
    uint32_t EditStart = 0;    // the part that is heard, when one edit says so
    uint32_t EditLength = 0;   // in the time scale of the movie; 0: up to the end

    uint64_t SampleCount = 0;

    bool IsVideo() const;
    uint32_t AverageBitRate() const;

    uint32_t SampleSize(uint64_t sample) const
    {
        return static_cast<uint32_t>(SampleRangeBytes(sample, sample + 1));
    }
    uint64_t SampleRangeBytes(uint64_t first, uint64_t end) const;
    uint64_t SampleOffset(uint64_t sample) const;
    // The sample that plays at a time, and how far into it that time lies.
    std::pair<uint64_t, uint64_t> SampleForTime(uint64_t time) const;
    uint64_t EndTime() const;
    SampleInfo GetSampleInfo(uint64_t sample) const;
    void ReadSample(uint64_t sample, file_reader &reader, XMem &bytes) const;

    // The sample tables of the file. Each stands in it once, at most.
    void ParseStts(stream_reader_mem fields);
    void ParseStsz(stream_reader_mem fields);
    void ParseStz2(stream_reader_mem fields);
    void ParseStsc(stream_reader_mem fields);
    void ParseChunkOffsets(stream_reader_mem fields, size_t offsetBytes);
    // Settles counts and duration once all tables are read.
    void Finish();
    // Adds the samples of movie fragments behind those of the tables.
    void BuildFromFragments(const std::vector<FragmentRun> &runs);

private:
    // Each entry holds from its first sample up to that of the next entry.
    struct TimeEntry {
        uint64_t FirstSample;
        uint64_t FirstTime;
        uint32_t Duration;
    };
    struct ChunkEntry {
        uint64_t FirstSample;
        uint64_t FirstChunk;   // counted from 1, as in the file
        uint32_t SamplesPerChunk;
    };

    void SetSampleSizes(const std::vector<uint32_t> &sizes);
    void AppendSizes(uint32_t count, uint32_t size);
    void AppendTimes(uint32_t count, uint32_t duration);

    uint32_t constantSize_ = 0;          // 0: the sizes differ
    std::vector<uint64_t> sizeTotals_;   // bytes of all samples up to and with each one
    uint64_t sizeCount_ = 0;
    std::vector<TimeEntry> times_;
    uint64_t timeCount_ = 0;
    std::vector<ChunkEntry> chunks_;
    std::vector<uint64_t> chunkOffsets_;
};

}   // namespace lib4pm
