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
    uint32_t Duration = 0;   // times are in the track's time scale
    uint64_t Time = 0;       // when the sample is played
};

// Consecutive samples of a movie fragment.
struct FragmentRun {
    struct Group {
        uint32_t Count;
        uint32_t Size;
        uint32_t Duration;
    };

    uint64_t Offset = 0;
    std::vector<Group> Groups;
};

// A part of a track that is played.
struct Edit {
    uint64_t Start = 0;    // in the track's time scale
    uint64_t Length = 0;   // in the movie's time scale; 0 means up to the end
};

// A track of an MP4 file with its codec and the positions of its samples. Samples count from 0; each sample
// is one packet of the codec.
class mp4track
{
public:
    uint32_t Id = 0;
    uint32_t MediaType = 0;    // "soun"_box for audio, "vide"_box for video
    uint32_t Codec = 0;        // the type of the sample description, such as "alac"_box; 0 if unknown
    uint32_t ObjectType = 0;   // the codec of an "mp4a" track: 0x40 means MPEG-4 audio
    uint32_t Channels = 0;
    uint32_t BitsPerSample = 0;
    uint32_t SampleRate = 0;
    uint32_t StatedBitRate = 0;
    uint32_t HighestBitRate = 0;
    uint16_t Width = 0, Height = 0;
    std::string Language;   // its code in ISO 639-2; empty if unknown
    XMem Setup;             // the decoder configuration
    std::string Name;
    uint32_t ChapterTrack = 0;   // the ID of the track with the chapter names

    uint32_t TimeScale = 0;
    uint64_t Duration = 0;
    std::vector<Edit> Edits;   // if it is empty, the whole track is played

    uint64_t SampleCount = 0;

    bool IsVideo() const;
    uint32_t AverageBitRate() const;

    uint32_t SampleSize(uint64_t sample) const
    {
        return static_cast<uint32_t>(SampleRangeBytes(sample, sample + 1));
    }
    uint64_t SampleRangeBytes(uint64_t first, uint64_t end) const;
    uint64_t SampleOffset(uint64_t sample) const;
    // Returns the sample that plays at this time, and the offset of the time within it.
    std::pair<uint64_t, uint64_t> SampleForTime(uint64_t time) const;
    uint64_t EndTime() const;
    // Whether a sample other than the last one plays for longer than this time.
    bool HasLongerSample(uint64_t time) const;
    SampleInfo GetSampleInfo(uint64_t sample) const;
    // Returns the last sample up to this one at which decoding can start.
    uint64_t SyncSampleBefore(uint64_t sample) const;
    void ReadSample(uint64_t sample, file_reader &reader, XMem &bytes) const;
    // Returns the number of samples up to the last one that a file of this size holds.
    uint64_t CountSamplesWithin(uint64_t fileSize) const;

    // Read the sample tables. Each of them occurs at most once.
    void ParseStts(stream_reader_mem fields);
    void ParseCtts(stream_reader_mem fields);
    void ParseStss(stream_reader_mem fields);
    void ParseStsz(stream_reader_mem fields);
    void ParseStz2(stream_reader_mem fields);
    void ParseStsc(stream_reader_mem fields);
    void ParseChunkOffsets(stream_reader_mem fields, size_t offsetBytes);
    // Calculates counts and duration after all tables were read.
    void Finish();
    // Appends the samples of movie fragments.
    void BuildFromFragments(const std::vector<FragmentRun> &runs);

private:
    // An entry applies to all samples from its first one up to the next entry.
    struct TimeEntry {
        uint64_t FirstSample;
        uint64_t FirstTime;
        uint32_t Duration;
    };
    struct CompositionEntry {
        uint64_t FirstSample;
        int32_t Offset;   // from the time of decoding to that of playing
    };
    struct ChunkEntry {
        uint64_t FirstSample;
        uint64_t FirstChunk;   // counts from 1, as in the file
        uint32_t SamplesPerChunk;
    };

    bool IsWithin(uint64_t fileSize, uint64_t sample) const;
    void SetSampleSizes(const std::vector<uint32_t> &sizes);
    void AppendSizes(uint32_t count, uint32_t size);
    void AppendTimes(uint32_t count, uint32_t duration);

    uint32_t constantSize_ = 0;          // 0 if the sizes differ
    std::vector<uint64_t> sizeTotals_;   // the total size up to and including each sample
    uint64_t sizeCount_ = 0;
    std::vector<TimeEntry> times_;
    uint64_t timeCount_ = 0;
    std::vector<CompositionEntry> compositionOffsets_;
    std::vector<uint32_t> syncSamples_;   // empty if decoding can start at all of them
    std::vector<ChunkEntry> chunks_;
    std::vector<uint64_t> chunkOffsets_;
};

}   // namespace lib4pm
