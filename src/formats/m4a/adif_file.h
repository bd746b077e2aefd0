#pragma once

#include "formats/m4a/packet_source.h"
#include "net/media_file.h"

// The oldest kind of raw AAC file: one header, then packets with nothing between them. Only the codec finds
// out where one ends, so that all of them come as one.
class ADIFFile final : public PacketSource
{
public:
    ADIFFile(XMediaFile &input, int64_t end) : input_(input), end_(end) {}

    bool ReadHeader();                                             // false when it is another kind of file
    const XMem &Configuration() const { return configuration_; }   // for the decoder

    bool Next(XMem &packet) override;
    void MoveTo(uint64_t packet) override { isRead_ = packet > 0; }

private:
    void ReadProgram(lib4pm::BitReader &bits);

    XMediaFile &input_;
    int64_t end_;
    int64_t audio_ = 0;   // where it begins
    XMem configuration_;
    bool isRead_ = false;
};
