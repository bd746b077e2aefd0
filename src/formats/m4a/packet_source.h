#pragma once

#include "core/memory.h"
#include "tags/mp4/track.h"

// Reads the packets of a file in order.
class PacketSource
{
public:
    virtual ~PacketSource() = default;
    // Returns false after the last packet. Throws when a packet can't be read; the next call then returns the
    // one after it.
    virtual bool Next(XMem &packet) = 0;
    virtual void MoveTo(uint64_t packet) = 0;
    // Returns the last packet up to this one at which decoding can start.
    virtual uint64_t SyncPacketBefore(uint64_t packet) const { return packet; }
};

// Reads the first packets of a track in an MP4 file.
class TrackPackets final : public PacketSource
{
public:
    TrackPackets(const lib4pm::mp4track &track, uint64_t count, lib4pm::file_reader &reader)
        : track_(track), count_(count), reader_(reader)
    {
    }
    bool Next(XMem &packet) override
    {
        if (next_ >= count_)
            return false;
        track_.ReadSample(next_++, reader_, packet);
        return true;
    }
    void MoveTo(uint64_t packet) override { next_ = packet; }
    uint64_t SyncPacketBefore(uint64_t packet) const override { return track_.SyncSampleBefore(packet); }

private:
    const lib4pm::mp4track &track_;
    uint64_t count_;
    lib4pm::file_reader &reader_;
    uint64_t next_ = 0;
};
