#pragma once

#include "audio/resampling/resampler.h"
#include "formats/ogg/ogg_decoder.h"
#include "formats/opus/reader.h"

// Decodes Ogg Opus files. The codec always works at 48 kHz. The decoder resamples the audio to the sample
// rate of the original, which the header states, unless that can't hold the whole band of the audio.
class clDecoder_Opus : public clOggDecoder
{
protected:
    OggCodec Codec() const override { return OggCodec::Opus; }
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    void FillAudioInfo(STQxAudioInfo &info) override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool AcceptError(int64_t error) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override;
    bool SupportsRange() const override { return false; }

private:
    SampleType ChooseSampleType() const;
    uint32_t ChooseRate();
    bool BeginResampling();

    OpusReader opus_;
    XWaveFormat audioFormat_;   // before resampling
    XAudioFreqConv resampler_;
    std::vector<float> samples_;
    int64_t skip_ = 0;                       // frames to discard after a seek
    int64_t framesIn_ = 0, framesOut_ = 0;   // of the resampler, to trim its output to the exact length
};
