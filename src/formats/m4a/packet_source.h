#pragma once

#include "core/memory.h"
#include "tags/mp4/track.h"

// Where the packets of a codec come from, one after the other.
class PacketSource
{
public:
    virtual ~PacketSource() = default;
    // False behind the last one. Throws when the file does not hold what it promises; the next call then
    // gives the next packet.
    virtual bool Next(XMem &packet) = 0;
    virtual void MoveTo(uint64_t packet) = 0;
};

// A track of an MP4 file.
class TrackPackets final : public PacketSource
{
public:
    TrackPackets(const lib4pm::mp4track &track, lib4pm::file_reader &reader) : track_(track), reader_(reader)
    {
    }
    bool Next(XMem &packet) override
    {
        if (next_ >= track_.SampleCount)
            return false;
        track_.ReadSample(next_++, reader_, packet);
        return true;
    }
    void MoveTo(uint64_t packet) override { next_ = packet; }

private:
    const lib4pm::mp4track &track_;
    lib4pm::file_reader &reader_;
    uint64_t next_ = 0;
};
