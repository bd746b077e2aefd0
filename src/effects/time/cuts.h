#pragma once

#include "effects/bases/block_effect.h"

// The base of the effects that keep one stretch of the stream, and end the stream with it.
class CuttingEffect : public BlockEffect
{
protected:
    static constexpr int64_t NoEnd = INT64_MAX;

    // In bytes. A length of 0 ms, which stands for one that is not known, stays that when there is no end.
    void Keep(STQxEncoderFluid &fluid, int64_t start, int64_t end);
    bool Process(STQxAudioBlock &block) override;

private:
    int64_t start_ = 0;
    int64_t end_ = NoEnd;
};

// "Trim": cuts "lengthms" off the start, or off the "end".
class clDSP_Trim : public CuttingEffect
{
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
};

// "Grabber": keeps "lengthms" from a "position", which may count back from the "end".
class clDSP_Grabber : public CuttingEffect
{
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
};

// "Maximum Length": keeps at most "lengthms", and at most "lengthpc" per cent.
class clDSP_MaximumLength : public CuttingEffect
{
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
};

// "Audio CD - Remove Gaps": cuts off the gap that ends a ripped track.
class clDSP_RemoveGaps : public CuttingEffect
{
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
};
