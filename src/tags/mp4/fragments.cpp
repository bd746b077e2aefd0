/*
 * Turns the "trex" and "moof" boxes of a fragmented file into runs of samples for each track.
 * ParseTrex has to see a track before its first fragment, because ParseTfhd throws for an unknown
 * ID. ParseMoof passes the end of the data from one run to the next, and ParseTrun adds the
 * finished runs to runs_. The total in sampleBytes_ covers all fragments, which keeps overlapping
 * runs from claiming the same bytes endlessly.
 */
#include "tags/mp4/fragments.h"

#include <algorithm>
#include <optional>

namespace lib4pm
{

void FragmentParser::ParseTrex(ByteView payload)
{
    stream_reader_mem fields(payload);
    fields.Skip(4);
    const uint32_t trackId = fields.ReadU32BE();
    fields.Skip(4);
    const uint32_t duration = fields.ReadU32BE();
    defaults_[trackId] = {duration, fields.ReadU32BE()};
}

void FragmentParser::ParseMoof(const Box &moof)
{
    // If a fragment has no data offset, its data follows the previous one.
    uint64_t dataEnd = moof.Start;
    parse_with(reader_, moof, [&](const Box &traf) {
        if (traf.Type != "traf"_box)
            return;
        std::optional<TrackFragment> fragment;
        parse_with(reader_, traf, [&](const Box &child) {
            if (child.Type == "tfhd"_box) {
                fragment =
                    ParseTfhd(reader_.Load(child.PayloadStart(), child.PayloadSize()), moof.Start, dataEnd);
                // The first run without an offset of its own starts at the base. After it, each
                // run moves this on, also for the next "traf".
                dataEnd = fragment->BaseOffset;
            } else if (child.Type == "trun"_box) {
                if (!fragment)
                    throw exception("Got trun, expected tfhd first");
                dataEnd =
                    ParseTrun(reader_.Load(child.PayloadStart(), child.PayloadSize()), *fragment, dataEnd);
            }
        });
    });
}

FragmentParser::TrackFragment FragmentParser::ParseTfhd(ByteView payload, uint64_t moofStart,
                                                        uint64_t dataEnd) const
{
    stream_reader_mem fields(payload);
    const uint32_t flags = fields.ReadU32BE();
    const uint32_t trackId = fields.ReadU32BE();
    const auto defaults = defaults_.find(trackId);
    if (defaults == defaults_.end())
        throw exception("Invalid track ID");

    TrackFragment fragment{trackId, dataEnd, defaults->second};
    // An explicit base takes precedence over the start of the "moof" box. Without either, the base
    // stays at the end of the previous data.
    if (flags & 0x1)
        fragment.BaseOffset = fields.ReadU64BE();
    else if (flags & 0x20000)
        fragment.BaseOffset = moofStart;
    // Optional fields follow each other without gaps, so an unused one must still be skipped or
    // the next would be read from the wrong place.
    if (flags & 0x2)
        fields.Skip(4);   // sample description index
    if (flags & 0x8)
        fragment.Samples.Duration = fields.ReadU32BE();
    if (flags & 0x10)
        fragment.Samples.Size = fields.ReadU32BE();
    return fragment;
}

// Returns the end of the run's data.
uint64_t FragmentParser::ParseTrun(ByteView payload, const TrackFragment &fragment, uint64_t dataEnd)
{
    stream_reader_mem fields(payload);
    const uint32_t flags = fields.ReadU32BE();
    const uint32_t count = fields.ReadU32BE();
    uint64_t end = dataEnd;
    // The offset is signed. Extended to 64 bits, -16 wraps around in the addition and so subtracts
    // 16.
    if (flags & 0x1)
        end = fragment.BaseOffset + static_cast<uint64_t>(int64_t{static_cast<int32_t>(fields.ReadU32BE())});
    if (flags & 0x4)
        fields.Skip(4);   // flags of the first sample

    FragmentRun run{end, {}};
    const auto add = [&](uint32_t samples, uint32_t size, uint32_t duration) {
        // A few bytes can claim any number of samples. Only those that the file can contain are counted.
        const uint64_t available = reader_.size() > end ? reader_.size() - end : 0;
        // With 1000 bytes left, 50 samples of 300 bytes give 3 existing ones. 900 bytes are added
        // to the total, and 4 samples are kept.
        const uint64_t existing = size ? std::min<uint64_t>(samples, available / size) : 0;
        sampleBytes_ += existing * size;
        if (size == 0 || sampleBytes_ > reader_.size())
            throw exception("Malformed file");
        // If the file is truncated, one of the missing samples is kept, so that reading it reports the
        // damage.
        samples = static_cast<uint32_t>(std::min<uint64_t>(samples, existing + 1));
        end += uint64_t{samples} * size;
        // Equal neighbors share a group, so the list stays short when sizes and durations repeat.
        if (!run.Groups.empty() && run.Groups.back().Size == size && run.Groups.back().Duration == duration)
            run.Groups.back().Count += samples;
        else
            run.Groups.push_back({samples, size, duration});
    };
    // Without fields for single samples, one call covers the entire run. An empty run must not get
    // there: add throws for size 0 and would otherwise store a group without samples.
    if (!(flags & 0xF00)) {
        if (count)
            add(count, fragment.Samples.Size, fragment.Samples.Duration);
    } else {
        for (uint32_t sample = 0; sample < count; ++sample) {
            const uint32_t duration = flags & 0x100 ? fields.ReadU32BE() : fragment.Samples.Duration;
            const uint32_t size = flags & 0x200 ? fields.ReadU32BE() : fragment.Samples.Size;
            fields.Skip((flags & 0x400 ? 4 : 0) + (flags & 0x800 ? 4 : 0));
            add(1, size, duration);
        }
    }
    runs_[fragment.TrackId].push_back(std::move(run));
    return end;
}

}   // namespace lib4pm
