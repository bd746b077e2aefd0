#pragma once

#include "audio/resampling/resampler.h"
#include "engine/bases/effect.h"

// "Resample": converts the audio to a fixed sample rate ("frequency"), or to one within a range ("fmin" to
// "fmax").
class clDSP_Resample : public clDSP
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::KeepsSound || clDSP::Get(name, value);
    }
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &options) override;
    bool PassAudioBlock(STQxAudioBlock &block) override;

private:
    void ReportUnsupported(const XWaveFormat &input, const XWaveFormat &output) const;

    XWaveFormat input_;
    XWaveFormat output_;
    XAudioFreqConv resampler_;
    bool active_ = false;
};
