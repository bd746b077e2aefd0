#pragma once

#include "effects/bases/file_effect.h"

// "Trim Silence": removes silence from the start and the end. With "digsilence", only samples of exactly 0
// are silence.
class clDSP_TrimSilence : public FileEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::MovesAudio           ? movesAudio_
               : name == Property::MovesAudioSlightly ? movesSlightly_
               : name == Property::HasCutAudio        ? hasCut_
                                                      : FileEffect::Get(name, value);
    }

protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;

private:
    bool movesAudio_ = false;
    bool movesSlightly_ = false;
    bool hasCut_ = false;   // more than inaudible samples
};
