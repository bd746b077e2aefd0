/*
 * Decodes a WavPack file in steps of 10000 frames and discards the samples, only to see whether
 * errors occur.
 */
#include "formats/wavpack/verify.h"

#include "formats/wavpack/input.h"

#include <algorithm>

bool TestWavPackFile(const XStr &path, const XStr &correctionPath)
{
    constexpr uint32_t step = 10000;
    XMediaFile input, correction;
    if (!input.Open(path) || (!correctionPath.IsEmpty() && !correction.Open(correctionPath)))
        return false;
    XStr error;
    const WavPackContext context = OpenWavPack(input, correction, OPEN_NORMALIZE | OPEN_DSD_NATIVE, error);
    if (!context)
        return false;
    std::vector<int32_t> samples(size_t{step} * WavpackGetNumChannels(context.get()));
    for (int64_t left = WavpackGetNumSamples64(context.get()); left > 0;) {
        const uint32_t count = WavpackUnpackSamples(context.get(), samples.data(), step);
        // No frames while some are still due means that the file ends early. Without this check
        // the loop would not end.
        if (count == 0 || *WavpackGetErrorMessage(context.get()))
            return false;
        left -= count;
    }
    // Damaged blocks need not stop the decoding, so the library's error count decides at the end.
    return WavpackGetNumErrors(context.get()) == 0;
}
