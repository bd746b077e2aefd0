#pragma once

#include <complex>
#include <cstddef>

// The Fourier transform of real samples, in place. The length n must be a power of two. Forward (direction >=
// 0), the samples x become R[k] + i I[k] = sum of x[j] e^(+2 pi i jk/n), stored as R[0], R[n/2], R[1], I[1],
// R[2], I[2] and so on. Backward, this format is converted to samples again. Both transforms together
// multiply the samples by n/2.
template <class Real>   // float or double
class XRealFFT
{
public:
    static void Transform(size_t n, int direction, Real *data);
};

// Transforms interleaved channels of any length, without scaling. The length frames become length / 2 + 1
// bins for each channel, also interleaved, and back.
void TransformToBins(const double *frames, size_t length, size_t channels, std::complex<double> *bins);
void TransformFromBins(const std::complex<double> *bins, size_t length, size_t channels, double *frames);
