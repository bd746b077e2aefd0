/*
 * Declares an encoder that leaves the compression to a separate program: the base class handles
 * the process, while this class supplies the arguments, the input format, the size estimate and
 * the version text.
 */
#pragma once

#include "engine/bases/program_encoder.h"

// Writes Ogg Opus files with the program opusenc.
class clEncoder_Opus : public clProgramEncoder
{
public:
    clEncoder_Opus() : clProgramEncoder(L"Could not write to the encoder process") {}

protected:
    const EncoderDescription &Describe() const override;
    bool NeedsHighQuality(const XListElementValue &) const override { return true; }
    bool Begin(STQxEncoderFluid &conversion) override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;
    XStr ComponentVersion() const override;
};
