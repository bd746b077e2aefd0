#pragma once

#include "effects/bases/block_effect.h"

namespace soundtouch
{
class SoundTouch;
}

// "Speed": changes the tempo by "ratio" and keeps the pitch. The output has 16 bits.
class clDSP_Speed : public BlockEffect
{
public:
    clDSP_Speed();
    ~clDSP_Speed() override;

    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::HasRounded   ? hasRounded_
               : name == Property::MovesAudio ? stretcher_ != nullptr
                                              : BlockEffect::Get(name, value);
    }

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    std::unique_ptr<soundtouch::SoundTouch> stretcher_;   // null for the ratio 1
    bool hasRounded_ = false;
    XAudioBlock converted_;
    std::vector<float> samples_;
};
