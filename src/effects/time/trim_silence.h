#pragma once

#include "effects/bases/file_effect.h"

// "Trim Silence": removes what is quiet, or with "digsilence" exactly 0, from the start and the end.
class clDSP_TrimSilence : public FileEffect
{
protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;
};
