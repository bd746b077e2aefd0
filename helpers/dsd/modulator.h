#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Makes one bit of each sample of a channel, so that the sum of the bits follows the sound up to 20 kHz: the
// error of every bit goes through a filter, whose output decides the bits that follow.
class Modulator
{
public:
    // Eight samples of full scale 1 for each byte. The first one becomes the lowest bit.
    void Modulate(const float *samples, uint8_t *bytes, size_t count);

private:
    std::array<double, 6> states_ = {};
    double forecast_ = 0;   // what the filter will say, but for the effect of the last bit
    double last_ = 0;
};
