#pragma once

#include "formats/wave/writer.h"

// Writes Wave64 files, with a filler for the tags if the settings place them before the audio.
class clEncoder_Wave64 : public clWaveWriter
{
public:
    clEncoder_Wave64();

protected:
    const EncoderDescription &Describe() const override;
    void AddFiller(std::vector<Chunk> &chunks) override;
};
