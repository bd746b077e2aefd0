#pragma once

#include "engine/bases/program_encoder.h"

// MP3 files, written by the program LAME.
class clEncoder_LAME : public clProgramEncoder
{
protected:
    const EncoderDescription &Describe() const override;
    bool Begin(STQxEncoderFluid &fluid) override;
    bool IsWhole(const XStr &path) const override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;
    XStr ComponentVersion() const override;
    bool NeedsHighQuality(const XListElementValue &) const override { return true; }

private:
    STQxAudioInfo encoded_;   // what whoever takes the encoded bytes learns of them
};
