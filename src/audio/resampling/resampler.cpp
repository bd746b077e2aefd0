/*
 * Builds a chain of one or two engines for a pair of rates and passes the blocks through it. If
 * there is a second engine, it gets the output of the first one together with the flag for the
 * last block, so both flush their delayed frames in the same call. Begin must succeed before
 * Process is used.
 */
#include "audio/resampling/resampler.h"

#include "audio/resampling/resampler_dft.h"
#include "audio/resampling/resampler_kaiser.h"
#include "core/text/options.h"

#include <algorithm>
#include <utility>

XAudioFreqConv::XAudioFreqConv() = default;
XAudioFreqConv::~XAudioFreqConv() = default;

bool XAudioFreqConv::Begin(const XWaveFormat &input, uint32_t outputRate, std::wstring_view options)
{
    constexpr uint32_t farApart = 4;
    // Removes the second engine of an earlier stream, which Process would otherwise still use.
    End();
    XWaveFormat output = input;
    output.SetSamplesPerSec(outputRate);
    const auto [lower, higher] = std::minmax(input->nSamplesPerSec, outputRate);
    auto &[first, second] = engines_;
    if (XListElementValue(options).Value(L"srcmethod") == L"kaiser") {
        first = std::make_unique<XSRC_Kaiser>();
        return first->Begin(input, output, options);
    }
    first = std::make_unique<XSRC_DFT>();
    // The integer division makes 44100 to 192000 Hz far apart (4), but not 48000 to 176400 Hz (3).
    // A rate of 0 must not reach it.
    if (lower == 0 || higher / lower < farApart)
        return first->Begin(input, output, options);

    second = std::make_unique<XSRC_HalfBand>();
    // The steep engine belongs at the side of the lower rate. From 192000 to 44100 Hz, the
    // half-band engine first goes to 88200 Hz; in the other direction it comes second.
    if (lower == outputRate)
        std::swap(first, second);
    XWaveFormat between = input;
    // 64-bit float between the engines avoids rounding the samples twice.
    between.SetFormatTag(FormatTag::Float);
    between.SetBitsPerSample(64);
    between.SetSamplesPerSec(2 * lower);
    return first->Begin(input, between, options) && second->Begin(between, output, options);
}

bool XAudioFreqConv::Process(const XAudioBlock &block, bool last)
{
    return engines_[0]->Process(block, last) &&
           (!engines_[1] || engines_[1]->Process(engines_[0]->OutputBlock(), last));
}

XAudioBlock &XAudioFreqConv::OutputBlock()
{
    return engines_[engines_[1] ? 1 : 0]->OutputBlock();
}

void XAudioFreqConv::End()
{
    for (auto &engine : engines_)
        engine.reset();
}
