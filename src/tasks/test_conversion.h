#pragma once

#include "engine/bases/encoder.h"

#include <chrono>

// "Test Conversion": decodes a source, applies the effects and discards the audio. "speed" can limit this to
// a multiple of real time.
class clEncoder_TestConversion : public clEncoder
{
protected:
    const EncoderDescription &Describe() const override;
    bool NeedsHighQuality(const XListElementValue &options) const override
    {
        return options.Contains(L"hi_quality");
    }
    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;

private:
    XStr status_;
    int64_t bytes_ = 0;
    int speed_ = 0;
    std::chrono::steady_clock::time_point start_;
};
