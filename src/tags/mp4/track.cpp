/*
 * Finds where a sample lies in the file, how large it is and when it plays, using tables whose
 * entries cover runs of samples. SampleOffset goes from the sample to its chunk and then to the
 * byte, and GetSampleInfo, ReadSample and IsWithin build on it. Lookups need ascending tables and
 * throw exception_out_of_range for numbers they can't resolve. IsWithin turns that into false, so
 * CountSamplesWithin can probe damaged tables.
 */
#include "tags/mp4/track.h"

#include <algorithm>

namespace lib4pm
{

// Returns the entry that applies to a sample. Each entry of the table has the number of its first sample.
template <class Entry>
static const Entry &EntryOf(const std::vector<Entry> &table, uint64_t sample)
{
    // With first samples 0, 100 and 250, sample 100 finds the entry of 250 and steps back to that
    // of 100. The last entry has no upper limit here.
    const auto next =
        std::upper_bound(table.begin(), table.end(), sample,
                         [](uint64_t wanted, const Entry &e) { return wanted < e.FirstSample; });
    if (next == table.begin())
        throw exception_out_of_range();
    return next[-1];
}

uint32_t mp4track::AverageBitRate() const
{
    if (Duration == 0)
        return StatedBitRate;
    // 1920000 bytes with a time scale of 44100 and a duration of 2646000, which is 60 seconds,
    // give 256000 bits per second.
    return static_cast<uint32_t>(SampleRangeBytes(0, SampleCount) * TimeScale * 8 / Duration);
}

uint64_t mp4track::SampleRangeBytes(uint64_t first, uint64_t end) const
{
    if (first > end || end > SampleCount)
        throw exception_out_of_range();
    if (first == end)
        return 0;
    if (constantSize_)
        return (end - first) * constantSize_;
    // Sizes 10, 20 and 30 have the totals 10, 30 and 60, so samples 1 up to but not including 3
    // take 60 - 10 = 50 bytes.
    return sizeTotals_[end - 1] - (first ? sizeTotals_[first - 1] : 0);
}

uint64_t mp4track::SampleOffset(uint64_t sample) const
{
    const ChunkEntry &entry = EntryOf(chunks_, sample);
    if (entry.SamplesPerChunk == 0)
        throw exception_out_of_range();
    // If an entry starts at sample 20 and chunk 3 with 5 samples per chunk, sample 32 lies 2
    // chunks further, in chunk 5, which starts with sample 30. Its offset is that of the chunk
    // plus the sizes of samples 30 and 31.
    const uint64_t chunksBefore = (sample - entry.FirstSample) / entry.SamplesPerChunk;
    const uint64_t chunk = entry.FirstChunk + chunksBefore;
    if (chunk == 0 || chunk > chunkOffsets_.size())
        throw exception_out_of_range();
    const uint64_t firstInChunk = entry.FirstSample + chunksBefore * entry.SamplesPerChunk;
    return chunkOffsets_[chunk - 1] + SampleRangeBytes(firstInChunk, sample);
}

std::pair<uint64_t, uint64_t> mp4track::SampleForTime(uint64_t time) const
{
    const auto next =
        std::upper_bound(times_.begin(), times_.end(), time,
                         [](uint64_t wanted, const TimeEntry &e) { return wanted < e.FirstTime; });
    if (next == times_.begin() || time >= EndTime())
        throw exception_out_of_range();
    const TimeEntry &entry = next[-1];
    if (entry.Duration == 0)   // only if invalid durations have caused an overflow
        throw exception_out_of_range();
    // For an entry with first sample 10, first time 10240 and duration 1024, time 12000 gives
    // sample 11 and offset 736. Composition offsets aren't considered.
    const uint64_t elapsed = time - entry.FirstTime;
    return {entry.FirstSample + elapsed / entry.Duration, elapsed % entry.Duration};
}

bool mp4track::HasLongerSample(uint64_t time) const
{
    return std::ranges::any_of(times_, [&](const TimeEntry &entry) {
        return entry.Duration > time && entry.FirstSample + 1 < SampleCount;
    });
}

SampleInfo mp4track::GetSampleInfo(uint64_t sample) const
{
    SampleInfo info{.Offset = SampleOffset(sample), .Size = SampleSize(sample)};
    const TimeEntry &time = EntryOf(times_, sample);
    info.Duration = time.Duration;
    info.Time = time.FirstTime + (sample - time.FirstSample) * time.Duration;
    if (!compositionOffsets_.empty()) {
        const int64_t offset = EntryOf(compositionOffsets_, sample).Offset;
        // A negative offset can't move the time below 0: time 100 with offset -300 becomes 0.
        info.Time += static_cast<uint64_t>(std::max(offset, -static_cast<int64_t>(info.Time)));
    }
    return info;
}

uint64_t mp4track::SyncSampleBefore(uint64_t sample) const
{
    if (syncSamples_.empty())
        return sample;
    const auto next = std::ranges::upper_bound(syncSamples_, sample);
    return next == syncSamples_.begin() ? 0 : next[-1];
}

void mp4track::ReadSample(uint64_t sample, file_reader &reader, XMem &bytes) const
{
    // Checking before the resize keeps a damaged size from requesting more memory than the file is
    // long.
    if (!IsWithin(reader.size(), sample))
        throw exception("frame data incomplete");
    bytes.resize(SampleSize(sample));
    reader.read_exact(SampleOffset(sample), bytes.data(), bytes.size());
}

bool mp4track::IsWithin(uint64_t fileSize, uint64_t sample) const
try {
    const uint64_t offset = SampleOffset(sample);
    // Subtracting avoids the overflow that offset plus size could cause.
    return offset <= fileSize && SampleSize(sample) <= fileSize - offset;
} catch (const exception_out_of_range &) {   // damaged tables don't tell where it is
    return false;
}

uint64_t mp4track::CountSamplesWithin(uint64_t fileSize) const
{
    uint64_t count = std::min(SampleCount, fileSize);   // damaged tables can list billions
    // The search runs backwards and stops at the first sample that fits, so earlier samples aren't
    // checked.
    while (count > 0 && !IsWithin(fileSize, count - 1))
        --count;
    return count;
}

}   // namespace lib4pm
