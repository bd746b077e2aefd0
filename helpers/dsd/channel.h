#pragma once

#include "core/memory.h"
#include "interpolator.h"
#include "modulator.h"

// Converts the samples of one channel to the bytes of a DSF file.
class Channel
{
public:
    explicit Channel(int doublings) : interpolator_(doublings), samplesToDrop_(interpolator_.Delay()) {}

    // After the last audio, this many zeros at the output rate must follow, so that all of it is returned.
    size_t Delay() const { return interpolator_.Delay() + Modulator::Delay + Modulator::BlockSize; }
    XMem Encode(std::vector<float> samples);

private:
    Interpolator interpolator_;
    Modulator modulator_;
    // The delay of either stage, as far as it has not been removed from the start of its output yet.
    size_t samplesToDrop_;
    size_t bytesToDrop_ = Modulator::Delay / 8;
    std::vector<float> pending_;   // less than a block
};
