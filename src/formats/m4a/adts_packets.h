#pragma once

#include "formats/m4a/packet_source.h"
#include "net/media_file.h"

#include <optional>
#include <vector>

// Reads the packets of a raw AAC file with ADTS headers. Tags between the packets are skipped. Any other
// bytes between them are returned as packets of at most 64 KiB, which the decoder will reject as damaged.
class ADTSPackets final : public PacketSource
{
public:
    explicit ADTSPackets(XMediaFile &input, int64_t end = INT64_MAX) : input_(input), end_(end) {}

    bool IsEmpty();   // whether the file has nothing but tags
    bool FindFirst();
    uint64_t CountAll();   // reads the whole file; must be called before MoveTo
    // Whether packets are missing before the first one. Known after FindFirst.
    bool LacksStart() const { return lacksStart_; }
    // Whether the file ends inside a packet, or in unknown data. Known when the end has been read.
    bool IsTruncated() const { return isTruncated_; }
    // Whether the sample rate or the number of channels has changed so far.
    bool ChangesFormat() const { return changesFormat_; }

    bool Next(XMem &packet) override;
    void MoveTo(uint64_t packet) override;

private:
    bool Fill(size_t count);
    void SkipTags();
    size_t SizeAt(size_t distance);
    bool IsPacketAt(size_t distance);
    bool LacksPacketBefore(size_t distance);
    size_t SizeOfJunk();
    bool MayLackPacketsAtEnd();
    int64_t Tell() const { return bufferEnd_ - static_cast<int64_t>(buffer_.size() - used_); }

    XMediaFile &input_;
    int64_t end_;
    XMem buffer_;
    int64_t bufferEnd_ = 0;   // offset in the file
    size_t used_ = 0;         // bytes at the start of buffer_ that were already returned
    std::vector<int64_t> packetOffsets_;
    bool lacksStart_ = false;
    bool isTruncated_ = false;
    bool changesFormat_ = false;
    // The bits of the header that state the format, of the first packet and of the last one.
    std::optional<int> firstFormat_, lastFormat_;
};
