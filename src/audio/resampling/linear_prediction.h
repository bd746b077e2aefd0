#pragma once

#include <cstddef>
#include <vector>

// Continue a signal beyond its ends as linear prediction of order 32 expects it: count frames that follow the
// given ones, or that precede them, interleaved alike. Fewer than 65 frames are continued with silence.
std::vector<double> LPCExtrapolateForward(const double *frames, size_t length, size_t channels, size_t count);
std::vector<double> LPCExtrapolateBackward(const double *frames, size_t length, size_t channels,
                                           size_t count);
