/*
 * Converts sample tables into compact runs and running totals, in which samples count from 0. The
 * data comes either from the boxes of a track, which the Parse methods read and Finish then
 * reconciles, or from fragments through BuildFromFragments. Finish relies on the tables being read
 * before it. The counts of times and sizes are kept apart while reading and must agree at the end,
 * because the length of the last run follows from them.
 */
#include "tags/mp4/track.h"

// Reads the tables with the durations, sizes and offsets of a track's samples.

namespace lib4pm
{

void mp4track::ParseStts(stream_reader_mem fields)
{
    if (!times_.empty())
        throw exception("duplicate stts data");
    fields.Skip(4);
    const uint32_t entries = fields.ReadU32BE();
    // Asks for the bytes before memory is reserved for them. The product needs 64 bits: 20000000
    // (hex) entries times 8 would wrap to 0 in 32 bits.
    fields.need(uint64_t{entries} * 8);
    times_.reserve(entries);
    for (uint32_t entry = 0; entry < entries; ++entry) {
        // Read in a statement of its own because C++ doesn't fix the order in which arguments are
        // evaluated.
        const uint32_t count = fields.ReadU32BE();
        AppendTimes(count, fields.ReadU32BE());
    }
}

// Each entry stores its first sample instead of a count. Counts of 2, 3 and 1 give the first
// samples 0, 2 and 5. The offsets are signed.
void mp4track::ParseCtts(stream_reader_mem fields)
{
    if (!compositionOffsets_.empty())
        throw exception("duplicate ctts data");
    fields.Skip(4);
    const uint32_t entries = fields.ReadU32BE();
    fields.need(uint64_t{entries} * 8);
    compositionOffsets_.reserve(entries);
    uint64_t sample = 0;
    for (uint32_t entry = 0; entry < entries; ++entry) {
        const uint32_t count = fields.ReadU32BE();
        compositionOffsets_.push_back({sample, static_cast<int32_t>(fields.ReadU32BE())});
        sample += count;
    }
}

void mp4track::ParseStss(stream_reader_mem fields)
{
    fields.Skip(4);
    const uint32_t entries = fields.ReadU32BE();
    fields.need(uint64_t{entries} * 4);
    syncSamples_.clear();
    syncSamples_.reserve(entries);
    uint32_t before = 0;
    for (uint32_t entry = 0; entry < entries; ++entry) {
        const uint32_t number = fields.ReadU32BE();   // counts from 1
        // The numbers must strictly increase. As before starts at 0, this also rejects a number of
        // 0, which would wrap below.
        if (number <= before)
            throw exception("invalid stss data");
        syncSamples_.push_back(number - 1);
        before = number;
    }
}

// Merges neighbouring runs of equal duration. The runs 10 x 100, 5 x 100 and 2 x 50 become two
// entries, the second with first sample 15 and first time 1500. EndTime must be taken before
// timeCount_ grows, as it is the start of the new run.
void mp4track::AppendTimes(uint32_t count, uint32_t duration)
{
    if (!count)
        return;
    if (times_.empty() || times_.back().Duration != duration)
        times_.push_back({timeCount_, EndTime(), duration});
    timeCount_ += count;
}

// No entry stores its length, so that of the last one comes from timeCount_. In the example of
// AppendTimes, this is 1500 + (17 - 15) * 50 = 1600.
uint64_t mp4track::EndTime() const
{
    if (times_.empty())
        return 0;
    const TimeEntry &last = times_.back();
    return last.FirstTime + (timeCount_ - last.FirstSample) * last.Duration;
}

void mp4track::ParseStsz(stream_reader_mem fields)
{
    fields.Skip(4);
    constantSize_ = fields.ReadU32BE();
    sizeCount_ = fields.ReadU32BE();
    sizeTotals_.clear();
    // With a constant size there is no table, and sizeTotals_ stays empty.
    if (constantSize_)
        return;
    fields.need(sizeCount_ * 4);
    std::vector<uint32_t> sizes(sizeCount_);
    for (uint32_t &size : sizes)
        size = fields.ReadU32BE();
    SetSampleSizes(sizes);
}

void mp4track::ParseStz2(stream_reader_mem fields)
{
    fields.Skip(7);
    const uint8_t bits = fields.ReadU8();
    const uint32_t count = fields.ReadU32BE();
    // A width of 0 would need no data at all, so the length check below would accept every count.
    if (bits < 1 || bits > 32)
        throw exception("Invalid data");
    fields.need(uint64_t{count} * bits / 8);
    BitReader packed(fields.ReadBytes(fields.Left()));
    std::vector<uint32_t> sizes(count);
    for (uint32_t &size : sizes)
        size = packed.Read(bits);
    SetSampleSizes(sizes);
}

// Stores running totals: sizes of 10, 20 and 5 become 10, 30 and 35. A constantSize_ of 0 marks
// the totals as valid.
void mp4track::SetSampleSizes(const std::vector<uint32_t> &sizes)
{
    constantSize_ = 0;
    sizeCount_ = sizes.size();
    sizeTotals_.clear();
    sizeTotals_.reserve(sizes.size());
    uint64_t total = 0;
    for (const uint32_t size : sizes)
        sizeTotals_.push_back(total += size);
}

void mp4track::ParseStsc(stream_reader_mem fields)
{
    fields.Skip(4);
    const uint32_t entries = fields.ReadU32BE();
    fields.need(uint64_t{entries} * 12);
    chunks_.clear();
    chunks_.reserve(entries);
    for (uint32_t index = 0; index < entries; ++index) {
        // Braces guarantee evaluation from left to right, so the first chunk is read before the
        // samples per chunk.
        ChunkEntry entry{0, fields.ReadU32BE(), fields.ReadU32BE()};
        fields.Skip(4);   // sample description index
        if (index > 0) {
            const ChunkEntry &before = chunks_.back();
            // Otherwise the unsigned subtraction below would wrap. If 4 samples per chunk apply
            // from chunk 1 and a new entry starts at chunk 3, its first sample is (3 - 1) * 4 = 8.
            if (entry.FirstChunk < before.FirstChunk)
                throw exception("Malformed file");
            entry.FirstSample =
                before.FirstSample + (entry.FirstChunk - before.FirstChunk) * before.SamplesPerChunk;
        }
        chunks_.push_back(entry);
    }
}

void mp4track::ParseChunkOffsets(stream_reader_mem fields, size_t offsetBytes)
{
    fields.Skip(4);
    const uint32_t count = fields.ReadU32BE();
    fields.need(uint64_t{count} * offsetBytes);
    chunkOffsets_.resize(count);
    for (uint64_t &offset : chunkOffsets_)
        offset = fields.ReadNumber(offsetBytes);
}

void mp4track::Finish()
{
    if (TimeScale == 0)
        throw exception("Invalid track time scale");
    // A track without any times is accepted and ends up with no samples.
    if (timeCount_ > 0 && (sizeCount_ == 0 || chunks_.empty() || chunkOffsets_.empty()))
        throw exception("Track contains no readable frames");
    // If the tables have different lengths, only the samples that are in both can be used.
    SampleCount = std::min(timeCount_, sizeCount_);
    // Removes runs that start behind the last usable sample. A run that only extends beyond it is
    // shortened by the new timeCount_, which is why EndTime comes last.
    while (!times_.empty() && times_.back().FirstSample >= SampleCount)
        times_.pop_back();
    if (!constantSize_)
        sizeTotals_.resize(SampleCount);
    timeCount_ = sizeCount_ = SampleCount;
    if (Duration == 0 || Duration == UnknownTime)
        Duration = EndTime();
}

// Turns each run with samples into one chunk and appends it to the tables. Runs of 30 and 20
// samples give chunk 1 from sample 0 and chunk 2 from sample 30.
void mp4track::BuildFromFragments(const std::vector<FragmentRun> &runs)
{
    for (const FragmentRun &run : runs) {
        uint64_t samples = 0;
        for (const FragmentRun::Group &group : run.Groups) {
            AppendSizes(group.Count, group.Size);
            AppendTimes(group.Count, group.Duration);
            samples += group.Count;
        }
        if (samples > 0) {
            chunkOffsets_.push_back(run.Offset);
            // The offset is already added, so the size of the list is the chunk's number counted
            // from 1, as in "stsc". SampleCount is still the first sample of this run.
            chunks_.push_back({SampleCount, chunkOffsets_.size(), static_cast<uint32_t>(samples)});
            SampleCount += samples;
        }
    }
    Duration = EndTime();
}

// Keeps a single constant size as long as possible and changes to running totals at the first
// different one. Three samples of 100 followed by one of 40 give 100, 200, 300 and 340.
void mp4track::AppendSizes(uint32_t count, uint32_t size)
{
    if (sizeCount_ == 0)
        constantSize_ = size;
    if (constantSize_ && constantSize_ != size) {
        sizeTotals_.resize(sizeCount_);
        for (uint64_t sample = 0; sample < sizeCount_; ++sample)
            sizeTotals_[sample] = (sample + 1) * constantSize_;
        constantSize_ = 0;
    }
    if (!constantSize_)
        for (uint32_t sample = 0; sample < count; ++sample)
            sizeTotals_.push_back((sizeTotals_.empty() ? 0 : sizeTotals_.back()) + size);
    sizeCount_ += count;
}

}   // namespace lib4pm
