#pragma once

#include <complex>
#include <cstddef>

// The real Fourier transform of a block whose length is a power of two, in place. Forward (direction >= 0)
// turns samples x into R[k] + i I[k] = sum of x[j] e^(+2 pi i jk/n), packed as R[0], R[n/2], R[1], I[1],
// R[2], I[2] and so on. Backward takes that packing; the way there and back multiplies by n/2.
template <class Real>   // float or double
class XRealFFT
{
public:
    static void Transform(size_t n, int direction, Real *data);
};

// The transforms of interleaved channels, of any length and without scaling: frames to length / 2 + 1 bins
// for each channel, interleaved alike, and back.
void TransformToBins(const double *frames, size_t length, size_t channels, std::complex<double> *bins);
void TransformFromBins(const std::complex<double> *bins, size_t length, size_t channels, double *frames);
