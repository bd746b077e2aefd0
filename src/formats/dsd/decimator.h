#pragma once

#include "core/memory.h"

#include <cstddef>

// Makes audio of one channel of DSD: a low-pass filter that gives one value of full scale 1 for each byte of
// eight samples, the first one in the highest bit. It looks a few bytes ahead, so the last values come only
// when it is told that nothing follows.
class DSDDecimator
{
public:
    std::vector<double> Process(const XMem &bytes, bool last);

private:
    static constexpr uint8_t Silence = 0x69;
    static constexpr size_t Reach = 12;   // bytes
    static constexpr size_t Ahead = 5;    // of them

    XMem past_ = XMem(Reach - 1 - Ahead, Silence);
};
