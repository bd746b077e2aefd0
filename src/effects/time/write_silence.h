#pragma once

#include "effects/bases/block_effect.h"

// "Write Silence": inserts "lengthms" of silence before the audio or at its "end", or overwrites the audio at
// "positionms" with it.
class clDSP_WriteSilence : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return (name == Property::MovesAudio && place_ == Place::Start && length_ > 0) ||
               BlockEffect::Get(name, value);
    }

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    enum class Place { Start, End, Inside } place_ = Place::Start;
    int64_t start_ = 0;   // bytes
    int64_t length_ = 0;
    XMem changed_;
};
