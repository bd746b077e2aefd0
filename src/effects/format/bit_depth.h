#pragma once

#include "effects/bases/block_effect.h"

// "Bit Depth": converts the samples to a bit depth within a range ("depth", or "mindepth" to "maxdepth"),
// optionally with dither if bits are lost. The worker also adds it with the options "keeppeaks", which
// changes integers to floating point, and "restore", which changes them back.
class clDSP_BitDepth : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::KeepsSound || BlockEffect::Get(name, value);
    }

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    void Restore(STQxEncoderFluid &conversion);
    double NextNoise();   // in quantization steps

    enum class Dither { None, Triangular, Rectangular } dither_ = Dither::None;
    double step_ = 0;   // of the quantization
    double previousRandom_ = 0;
    bool rounds_ = false;   // without dither, the low bits are dropped otherwise
    XAudioBlock converted_;
};
