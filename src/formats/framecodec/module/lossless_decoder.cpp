#include "formats/framecodec/module/lossless_decoder.h"

#include "core/byte_order.h"
#include "formats/framecodec/module/lossless_packet.h"

#include <cstring>

// The library expects the whole "alac" box.
static XMem BoxOf(const XMem &configuration)
{
    if (configuration.size() < 24)
        throw std::runtime_error("The configuration of this Apple Lossless stream is too short.");
    XMem box(36);
    memcpy(&box[0],
           "\0\0\0\x24"
           "alac"
           "\0\0\0\0",
           12);
    memcpy(&box[12], configuration.data(), 24);
    return box;
}

LosslessDecoder::LosslessDecoder(const XMem &configuration)
    : LibraryDecoder(AV_CODEC_ID_ALAC, BoxOf(configuration)),
      blocksPerPacket_(ReadBigEndian(configuration.data()))
{
}

// The library also accepts a damaged packet that begins with an end element, and returns no samples.
bool LosslessDecoder::Decode(std::span<const uint8_t> packet, XMem &samples)
{
    if ((LibraryDecoder::Decode(packet, samples) && !samples.empty()) || IsEmptyPacket(packet))
        return true;
    const XMem completed = WithEndElement(packet, Format(), blocksPerPacket_);
    return !completed.empty() && LibraryDecoder::Decode(completed, samples);
}
