#pragma once

#include "core/memory.h"

#include <cstddef>

// Converts one channel of DSD to samples at an eighth of its rate, with a low-pass filter. Each byte of eight
// DSD samples gives one output sample; the highest bit is the first. Full scale is 1. Since the filter needs
// a few bytes ahead, the last samples are returned only after the call with "last".
class DSDDecimator
{
public:
    std::vector<double> Process(const XMem &bytes, bool last);

private:
    static constexpr uint8_t Silence = 0x69;
    static constexpr size_t FilterBytes = 12;
    static constexpr size_t BytesAhead = 5;   // of FilterBytes

    XMem input_ = XMem(FilterBytes - 1 - BytesAhead, Silence);
};
