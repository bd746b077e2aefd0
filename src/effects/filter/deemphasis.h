#pragma once

#include "effects/bases/file_effect.h"

// "Audio CD - De-emphasis": undoes the treble boost that some CDs were mastered with (IEC 60908, 50/15 µs).
class clDSP_Deemphasis : public FileEffect
{
protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;
};
