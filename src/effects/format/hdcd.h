#pragma once

#include "effects/bases/file_effect.h"

// "HDCD": decodes CD audio that carries HDCD signalling to 24 bits, with "6DBAmp" twice as loud. Other audio
// stays as it is.
class clDSP_HDCD : public FileEffect
{
protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;
};

// From bare samples of a CD to bare samples of 24 bits. True when the audio is HDCD. Throws
// std::runtime_error, and KL::user_abort once the descriptor is readable.
bool DecodeHDCDFile(const XStr &inputPath, const XStr &outputPath, int quitDescriptor = -1);
