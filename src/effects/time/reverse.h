#pragma once

#include "effects/bases/file_effect.h"

// "Reverse": plays the audio backwards.
class clDSP_Reverse : public FileEffect
{
protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;
};
