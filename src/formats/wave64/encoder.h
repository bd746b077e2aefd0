#pragma once

#include "formats/wave/writer.h"

// Writes Wave64 files, with room for the tags where the user wants them in front of the audio.
class clEncoder_Wave64 : public clWaveWriter
{
public:
    clEncoder_Wave64();

protected:
    const EncoderDescription &Describe() const override;
    void AddFiller(std::vector<Chunk> &chunks) override;
};
