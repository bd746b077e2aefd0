#pragma once

#include "formats/m4a/packet_source.h"
#include "net/media_file.h"

// Reads a raw AAC file with an ADIF header: one header at the start, then packets without any sizes. Only the
// codec can find their ends, so all of the audio is returned as a single packet.
class ADIFFile final : public PacketSource
{
public:
    ADIFFile(XMediaFile &input, int64_t end) : input_(input), end_(end) {}

    bool ReadHeader();                                             // false if the file has no ADIF header
    const XMem &Configuration() const { return configuration_; }   // for the decoder

    bool Next(XMem &packet) override;
    void MoveTo(uint64_t packet) override { isRead_ = packet > 0; }

private:
    void ReadProgram(lib4pm::BitReader &bits);

    XMediaFile &input_;
    int64_t end_;
    int64_t audioStart_ = 0;   // offset
    XMem configuration_;
    bool isRead_ = false;
};
