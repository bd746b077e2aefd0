#include "formats/speex/packets.h"

#include <algorithm>
#include <stdexcept>

SpeexPackets::SpeexPackets(XMediaFile &file) : file_(file)
{
    ogg_sync_init(&sync_);
    ogg_stream_init(&stream_, 0);
}

SpeexPackets::~SpeexPackets()
{
    ogg_stream_clear(&stream_);
    ogg_sync_clear(&sync_);
}

bool SpeexPackets::ReadPage()
{
    ogg_page page;
    for (int found; (found = ogg_sync_pageout(&sync_, &page)) != 1;) {
        if (found < 0)
            continue;   // bytes that are no page; ogg_stream_packetout reports it if a page is missing
        const long count = std::min<long>(file_.GetSize() - position_, 1 << 16);
        if (count <= 0) {
            IsTruncated = sync_.fill > sync_.returned && !ogg_stream_eos(&stream_);
            return false;
        }
        char *const buffer = ogg_sync_buffer(&sync_, count);
        if (!buffer || !file_.ReadAt(position_, buffer, static_cast<size_t>(count)))
            throw std::runtime_error("Error reading data from file.");
        ogg_sync_wrote(&sync_, count);
        position_ += count;
    }
    if (pages_++ == 0)
        ogg_stream_reset_serialno(&stream_, ogg_page_serialno(&page));
    IsChained = ogg_page_bos(&page) && stream_.packetno > 1;
    if (!IsChained)
        ogg_stream_pagein(&stream_, &page);
    return !IsChained;
}

bool SpeexPackets::Next(ogg_packet &packet)
{
    for (int found; (found = ogg_stream_packetout(&stream_, &packet)) != 1;) {
        HasGap = HasGap || found < 0;
        if (found == 0 && (IsChained || !ReadPage()))
            return false;
    }
    return true;
}
