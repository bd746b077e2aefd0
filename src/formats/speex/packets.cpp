/*
 * Finds the first Speex stream among the pages of an Ogg file and hands out its packets in order.
 * Next takes packets from stream_ and calls ReadPage when it has none left; ReadPage gets pages
 * from sync_, which it fills from the file in steps of 64 KiB.
 */
#include "formats/speex/packets.h"

#include <cstdio>
#include <stdexcept>
#include <string_view>
#include <utility>

static bool BeginsSpeex(const ogg_page &page)
{
    constexpr std::string_view signature = "Speex   ";
    return page.body_len >= std::ssize(signature) &&
           std::equal(signature.begin(), signature.end(), page.body);
}

SpeexPackets::SpeexPackets(OggInput &input) : input_(input)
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
        constexpr long step = 1 << 16;
        char *const buffer = ogg_sync_buffer(&sync_, step);
        // Seeks before each read, so reading doesn't depend on where the input was left.
        const size_t count = buffer && input_.Seek(position_, SEEK_SET) == 0
                                 ? input_.Read(buffer, static_cast<size_t>(step))
                                 : 0;
        // Must come before the test for 0 bytes, or a failed read would pass for the end of the
        // file.
        if (!buffer || input_.HasFailed)
            throw std::runtime_error("Error reading data from file.");
        if (count == 0)
            return false;
        ogg_sync_wrote(&sync_, static_cast<long>(count));
        position_ += static_cast<int64_t>(count);
    }
    // Other streams may begin before that of the audio.
    if (!hasBegun_ && !BeginsSpeex(page))
        return true;
    if (!std::exchange(hasBegun_, true))
        ogg_stream_reset_serialno(&stream_, ogg_page_serialno(&page));
    // At the stream's own first page packetno is 0, and first pages of parallel streams come while
    // it is at most 1. After the comments, a first page therefore starts another stream.
    IsChained = ogg_page_bos(&page) && stream_.packetno > 1;
    if (!IsChained)
        ogg_stream_pagein(&stream_, &page);
    return !IsChained;
}

bool SpeexPackets::Next(ogg_packet &packet)
{
    for (int found; (found = ogg_stream_packetout(&stream_, &packet)) != 1;) {
        // Stays set once a gap was found. The loop goes on after a gap, since the packets behind
        // it are still usable.
        HasGap = HasGap || found < 0;
        if (found == 0 && (IsChained || !ReadPage()))
            return false;
    }
    return true;
}
