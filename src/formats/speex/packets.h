#pragma once

#include "net/media_file.h"

#include <ogg/ogg.h>

// The packets of the first stream of an Ogg file, from its start.
class SpeexPackets
{
public:
    explicit SpeexPackets(XMediaFile &file);
    ~SpeexPackets();
    SpeexPackets(const SpeexPackets &) = delete;
    SpeexPackets &operator=(const SpeexPackets &) = delete;

    // False at the end of the file. The packet stays until the next call. Throws when a read fails.
    bool Next(ogg_packet &packet);

    bool HasGap = false;       // pages are missing or damaged
    bool IsCutShort = false;   // the file ends inside a page
    bool IsChained = false;    // another stream begins behind this one, which ends there

private:
    bool ReadPage();

    XMediaFile &file_;
    int64_t position_ = 0;
    int64_t pages_ = 0;
    ogg_sync_state sync_;
    ogg_stream_state stream_;
};
