#pragma once

#include "effects/bases/block_effect.h"

// "Write Silence": puts "lengthms" of silence before the audio, behind its "end", or over it at "positionms".
class clDSP_WriteSilence : public BlockEffect
{
protected:
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    enum class Place { Start, End, Inside } place_ = Place::Start;
    int64_t start_ = 0;   // bytes
    int64_t length_ = 0;
    XMem changed_;
};
