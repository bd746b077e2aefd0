#pragma once

#include "formats/wave/writer.h"

// Writes Wave files. Files of more than 4 GiB become RF64 if the user allows that.
class clEncoder_Wave : public clWaveWriter
{
public:
    clEncoder_Wave();

protected:
    const EncoderDescription &Describe() const override;
    void AddFiller(std::vector<Chunk> &chunks) override;
};
