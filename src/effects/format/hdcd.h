#pragma once

#include "effects/bases/file_effect.h"

// "HDCD": decodes CD audio with HDCD signalling to 24 bits; "6DBAmp" doubles its level. Other audio stays
// unchanged.
class clDSP_HDCD : public FileEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::KeepsSound || name == Property::NeedsIntegers ||
               FileEffect::Get(name, value);
    }

protected:
    bool Process(RenderedAudio &audio, const XListElementValue &options) override;
};

// Decodes a file of CD samples to one of 24-bit samples, both without headers. Returns whether the audio is
// HDCD. Throws std::runtime_error on failure, and KL::user_abort if the descriptor becomes readable.
bool DecodeHDCDFile(const XStr &inputPath, const XStr &outputPath, int quitDescriptor = -1);
