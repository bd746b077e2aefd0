/*
 * Chooses one of two resampling engines from the options and passes the calls on to it. Begin
 * creates the engine, so it must come before Process and OutputBlock, which use the pointer
 * unchecked. After End, a new Begin is needed.
 */
#include "audio/resampler.h"

#include "audio/resampler_ardft.h"
#include "audio/resampler_ssrc.h"
#include "core/options.h"

XAudioFreqConv::XAudioFreqConv() = default;
XAudioFreqConv::~XAudioFreqConv() = default;

bool XAudioFreqConv::Begin(const XWaveFormat &input, uint32_t outputRate, std::wstring_view options)
{
    if (XListElementValue(options).Value(L"srcmethod") == L"ssrc")
        engine_ = std::make_unique<XSRC_SSRC>();
    else
        engine_ = std::make_unique<XSRC_ARDFTSRC>();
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
