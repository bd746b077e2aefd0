#pragma once

#include "formats/wave/writer.h"

// Writes Wave files; past 4 GiB, where the user allows it, as RF64.
class clEncoder_Wave : public clWaveWriter
{
public:
    clEncoder_Wave();

protected:
    const EncoderDescription &Describe() const override;
    void AddFiller(std::vector<Chunk> &chunks) override;
};
