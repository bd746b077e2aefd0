/*
 * Needs the whole rendered audio, since its last frame is output first, and reports moved audio
 * for every input.
 */
#pragma once

#include "effects/bases/file_effect.h"

// "Reverse": plays the audio backwards.
class clDSP_Reverse : public FileEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::MovesAudio || FileEffect::Get(name, value);
    }

protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;
};
