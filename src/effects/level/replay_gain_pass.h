#pragma once

#include "engine/bases/encoder.h"

// "[ReplayGain]": writes no file, but runs the effect "ReplayGain", which measures and tags the sources. A
// batch uses it for its lossy outputs.
class clEncoder_ReplayGainBatch : public clEncoder
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    const EncoderDescription &Describe() const override;
    bool NeedsHighQuality(const XListElementValue &) const override { return true; }
    bool Begin(STQxEncoderFluid &) override;
    bool Encode(XAudioBlock &, STQxAudioBlock &) override { return true; }
    bool End(STQxEncoderFluid &) override { return true; }
};
