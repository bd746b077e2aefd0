#pragma once

#include "effects/bases/file_effect.h"

// "Trim Silence": removes silence from the start and the end. With "digsilence", only samples of exactly 0
// are silence.
class clDSP_TrimSilence : public FileEffect
{
protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;
};
