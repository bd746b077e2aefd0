#pragma once

#include "core/memory.h"
#include "interpolator.h"
#include "modulator.h"

// Takes one channel from samples to the bytes of a DSF file.
class Channel
{
public:
    explicit Channel(int doublings) : interpolator_(doublings), samplesToDrop_(interpolator_.Delay()) {}

    // The samples that are missing at the end: so many zeros bring out the last audio.
    size_t Delay() const { return interpolator_.Delay() + Modulator::Delay + Modulator::Block; }
    XMem Encode(std::vector<float> samples);

private:
    Interpolator interpolator_;
    Modulator modulator_;
    size_t samplesToDrop_;
    size_t bytesToDrop_ = Modulator::Delay / 8;
    std::vector<float> rest_;   // less than a block
};
