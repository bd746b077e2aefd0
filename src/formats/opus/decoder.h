#pragma once

#include "audio/resampling/resampler.h"
#include "formats/ogg/ogg_decoder.h"
#include "formats/opus/reader.h"

// Ogg Opus files. The codec works at 48 kHz; the file tells the sample rate that its source had, to which the
// audio is brought back.
class clDecoder_Opus : public clOggDecoder
{
protected:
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
    bool TakesRange() const override { return false; }

private:
    SampleType ChooseSampleType() const;
    uint32_t ChooseRate() const;
    bool BeginResampling();

    OpusReader opus_;
    XWaveFormat audioFormat_;   // before it is resampled
    XAudioFreqConv resampler_;
    std::vector<float> samples_;
    int64_t skip_ = 0;                       // frames before the place sought
    int64_t framesIn_ = 0, framesOut_ = 0;   // of the resampler, whose length is rounded down
};
