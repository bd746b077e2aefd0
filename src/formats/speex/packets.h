#pragma once

#include "formats/ogg/input.h"

#include <ogg/ogg.h>

// Reads the packets of the first Speex stream in an Ogg file.
class SpeexPackets
{
public:
    explicit SpeexPackets(OggInput &input);
    ~SpeexPackets();
    SpeexPackets(const SpeexPackets &) = delete;
    SpeexPackets &operator=(const SpeexPackets &) = delete;

    // Returns false at the end of the stream. The packet is valid until the next call. Throws when a read
    // fails.
    bool Next(ogg_packet &packet);

    bool HasGap = false;      // pages are missing or damaged
    bool IsChained = false;   // another stream follows this one

private:
    bool ReadPage();

    OggInput &input_;
    int64_t position_ = 0;
    bool hasBegun_ = false;
    ogg_sync_state sync_;
    ogg_stream_state stream_;
};
