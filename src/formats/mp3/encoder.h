#pragma once

#include "engine/bases/program_encoder.h"

// Writes MP3 files with the program LAME.
class clEncoder_LAME : public clProgramEncoder
{
protected:
    const EncoderDescription &Describe() const override;
    bool Begin(STQxEncoderFluid &conversion) override;
    bool IsComplete(const XStr &path) const override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;
    XStr ComponentVersion() const override;
    uint16_t EncodedChannels(const XListElementValue &options, uint16_t channels) const override;
    bool NeedsHighQuality(const XListElementValue &) const override { return true; }

private:
    STQxAudioInfo encoded_;   // the format of the output, for callers that encode to memory
};
