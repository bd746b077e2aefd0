/*
 * Declares the chunk encoder for AIFF, which overrides the Begin, Encode and End steps of its base
 * class as well as the size estimate and channel count, and keeps one buffer between calls.
 */
#pragma once

#include "formats/chunks/chunk_encoder.h"

// Writes AIFF files, or AIFC files for floating-point samples.
class clEncoder_AIFF : public clChunkEncoder
{
public:
    clEncoder_AIFF();

protected:
    const EncoderDescription &Describe() const override;
    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;
    uint16_t EncodedChannels(const XListElementValue &options, uint16_t channels) const override;

private:
    XMem swapped_;
};
