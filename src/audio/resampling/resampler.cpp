#include "audio/resampling/resampler.h"

#include "audio/resampling/resampler_dft.h"
#include "audio/resampling/resampler_kaiser.h"
#include "core/text/options.h"

XAudioFreqConv::XAudioFreqConv() = default;
XAudioFreqConv::~XAudioFreqConv() = default;

bool XAudioFreqConv::Begin(const XWaveFormat &input, uint32_t outputRate, std::wstring_view options)
{
    if (XListElementValue(options).Value(L"srcmethod") == L"kaiser")
        engine_ = std::make_unique<XSRC_Kaiser>();
    else
        engine_ = std::make_unique<XSRC_DFT>();
    return engine_->Begin(input, outputRate, options);
}

bool XAudioFreqConv::Process(const XAudioBlock &block, bool last)
{
    return engine_->Process(block, last);
}

XAudioBlock &XAudioFreqConv::OutputBlock()
{
    return engine_->OutputBlock();
}

void XAudioFreqConv::End()
{
    engine_.reset();
}
