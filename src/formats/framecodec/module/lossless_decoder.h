/*
 * Decodes Apple Lossless, and may retry a rejected packet with an end element added.
 */
#pragma once

#include "formats/framecodec/module/library_decoder.h"

class LosslessDecoder final : public LibraryDecoder
{
public:
    explicit LosslessDecoder(const XMem &configuration);

    bool Decode(std::span<const uint8_t> packet, XMem &samples) override;

private:
    uint32_t blocksPerPacket_;
};
