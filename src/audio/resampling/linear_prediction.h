#pragma once

#include <cstddef>
#include <vector>

// Extrapolate a signal by linear prediction of order 32: they return the interleaved frames after or before
// the given ones. Fewer than 65 frames are continued with silence.
std::vector<double> LPCExtrapolateForward(const double *frames, size_t length, size_t channels, size_t count);
std::vector<double> LPCExtrapolateBackward(const double *frames, size_t length, size_t channels,
                                           size_t count);
