#pragma once

#include "engine/bases/encoder.h"
#include "formats/ape/writer.h"

#include <optional>

// Writes Monkey's Audio files: mono and stereo, of 8, 16 and 24 bits.
class clEncoder_APE : public clEncoder
{
protected:
    const EncoderDescription &Describe() const override;
    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;

private:
    bool CanWrite(const XWaveFormat &audio) const;
    bool Verify();

    XFile file_;
    std::optional<ApeWriter> writer_;
    std::optional<MD5Context> sourceDigest_;   // set if the file will be verified
};
