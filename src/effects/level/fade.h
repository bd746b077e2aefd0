#pragma once

#include "effects/bases/block_effect.h"

// "Fade": a linear ramp from silence at the start, and to silence at the end where that is known.
class clDSP_Fade : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::CountsFromEnd ? !XListElementValue(value.Text1).Contains(L"nofadeout")
                                               : BlockEffect::Get(name, value);
    }

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    // In samples of all channels.
    double fadeIn_ = 0;
    double fadeOut_ = 0;
    double fadeOutStart_ = 0;
};
