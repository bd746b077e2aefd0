#pragma once

#include "effects/bases/file_effect.h"

// "Minimum Length": adds silence to audio that is shorter than "lengthms".
class clDSP_MinimumLength : public FileEffect
{
protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;
};
