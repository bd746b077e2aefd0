#pragma once

#include "effects/bases/block_effect.h"

// The base class of effects that keep one section of the stream and discard the rest.
class CuttingEffect : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    static constexpr int64_t NoEnd = INT64_MAX;

    // The positions are in bytes. An unknown length (0 ms) stays unknown if there is no end.
    void KeepSection(STQxEncoderFluid &conversion, int64_t start, int64_t end);
    bool Process(STQxAudioBlock &block) override;

private:
    int64_t start_ = 0;
    int64_t end_ = NoEnd;
    bool hasCut_ = false;
};

// "Trim": cuts "lengthms" off the start, or off the "end".
class clDSP_Trim : public CuttingEffect
{
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
};

// "Grabber": keeps "lengthms" from a "position", which may count back from the "end".
class clDSP_Grabber : public CuttingEffect
{
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
};

// "Maximum Length": keeps at most "lengthms", and at most "lengthpc" per cent.
class clDSP_MaximumLength : public CuttingEffect
{
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
};

// "Audio CD - Remove Gaps": removes the gap at the end of a ripped track.
class clDSP_RemoveGaps : public CuttingEffect
{
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::RunsFirst || CuttingEffect::Get(name, value);
    }
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
};
