#pragma once

#include "formats/m4a/packet_source.h"
#include "net/media_file.h"

#include <vector>

// The packets of a raw AAC file, each found by its own header. Tags between them are passed over. Any other
// bytes there come as a packet of their own, which no decoder takes.
class ADTSPackets final : public PacketSource
{
public:
    explicit ADTSPackets(XMediaFile &input, int64_t end = INT64_MAX) : input_(input), end_(end) {}

    bool IsEmpty();   // but for its tags
    bool FindFirst();
    uint64_t CountAll();                              // reads the whole file; MoveTo works only after that
    bool IsCutShort() const { return isCutShort_; }   // whether it has met the end inside a packet

    bool Next(XMem &packet) override;
    void MoveTo(uint64_t packet) override;

private:
    bool Fill(size_t count);
    void SkipTags();
    size_t SizeAt(size_t distance);
    bool IsPacketAt(size_t distance);
    size_t SizeOfJunk();
    int64_t Tell() const { return readTo_ - static_cast<int64_t>(buffer_.size() - used_); }

    XMediaFile &input_;
    int64_t end_;
    int64_t readTo_ = 0;
    XMem buffer_;   // ends at readTo_
    size_t used_ = 0;
    std::vector<int64_t> places_;
    bool isCutShort_ = false;
};
