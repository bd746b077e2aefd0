#pragma once

#include "effects/bases/file_effect.h"

// "Loop": repeats or cuts the audio to "lengthms", or to a "fixed" multiple of its length.
class clDSP_Loop : public FileEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::HasCutAudio ? hasCut_ : FileEffect::Get(name, value);
    }

protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;

private:
    bool hasCut_ = false;
};
