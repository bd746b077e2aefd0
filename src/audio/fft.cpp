/*
 * Adapts pocketfft to two layouts: a packed spectrum in place for a single real signal, and
 * separate complex bins for interleaved channels. The packed form needs its values reordered and
 * its imaginary parts negated around the library call, in opposite order for the two directions.
 */
#include "audio/fft.h"

#include "core/freed_memory.h"

#include <algorithm>

// The sanitizers don't support how the library allocates memory for vector instructions.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
#define POCKETFFT_NO_VECTORS
#endif
#include <gemmi/third_party/pocketfft_hdronly.h>

template <class Real>
void XRealFFT<Real>::Transform(size_t n, int direction, Real *data)
{
    // pocketfft returns the complex conjugate of this spectrum, with R[n/2] at the end.
    const auto negateImaginary = [&] {
        // Imaginary parts are at the odd indices from 3 while R[n/2] is at index 1, so this must
        // run after the forward rotation and before the backward one.
        for (size_t i = 3; i < n; i += 2)
            data[i] = -data[i];
    };
    const auto run = [&](bool forward, Real scale) {
        pocketfft::r2r_fftpack<Real>({n}, {sizeof(Real)}, {sizeof(Real)}, {0}, forward, forward, data, data,
                                     scale);
    };
    if (direction >= 0) {
        run(true, 1);
        // Moves R[n/2] from the end to index 1: for n = 8, R0 R1 I1 R2 I2 R3 I3 R4 becomes R0 R4
        // R1 I1 R2 I2 R3 I3.
        std::rotate(data + 1, data + n - 1, data + n);
        negateImaginary();
    } else {
        negateImaginary();
        std::rotate(data + 1, data + 2, data + n);
        // The unscaled inverse would multiply by n; half of that gives the promised n/2.
        run(false, Real(0.5));
    }
}

// The template is defined in this source file, so other types would fail to link.
template class XRealFFT<float>;
template class XRealFFT<double>;

void TransformToBins(const double *frames, size_t length, size_t channels, std::complex<double> *bins)
{
    KeepFreedMemory();
    const auto step = static_cast<std::ptrdiff_t>(channels);
    // Strides are in bytes, 8 for a double and 16 for a complex number. Only axis 0, the time, is
    // transformed.
    pocketfft::r2c<double>({length, channels}, {step * 8, 8}, {step * 16, 16}, 0, pocketfft::FORWARD, frames,
                           bins, 1);
}

void TransformFromBins(const std::complex<double> *bins, size_t length, size_t channels, double *frames)
{
    KeepFreedMemory();
    const auto step = static_cast<std::ptrdiff_t>(channels);
    // The shape is that of the real output, because the bins don't determine it: lengths 8 and 9
    // both have 5 bins. A round trip multiplies the samples by length.
    pocketfft::c2r<double>({length, channels}, {step * 16, 16}, {step * 8, 8}, 0, pocketfft::BACKWARD, bins,
                           frames, 1);
}
