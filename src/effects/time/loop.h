#pragma once

#include "effects/bases/file_effect.h"

// "Loop": repeats or cuts the audio to "lengthms", or to a "fixed" multiple of its length.
class clDSP_Loop : public FileEffect
{
protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;
};
