#pragma once

#include "audio/audio_block.h"
#include "engine/bases/effect.h"

#include <span>

// The base of the effects that work on the audio block by block.
class BlockEffect : public clDSP
{
public:
    bool BeginConversion(STQxEncoderFluid &fluid, const XStr &options) final;
    bool PassAudioBlock(STQxAudioBlock &block) final;

protected:
    // input_ is set, and output_ is the same until ChangeFormat.
    virtual bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) = 0;
    // Only the last block can be empty.
    virtual bool Process(STQxAudioBlock &block) = 0;

    // Tell the modules that follow.
    void ChangeFormat(STQxEncoderFluid &fluid, const XWaveFormat &format);
    void ChangeLength(STQxEncoderFluid &fluid, int64_t milliseconds);
    void LogFormats(std::wstring_view heading) const;

    XAudioBlock AudioOf(const STQxAudioBlock &block) const
    {
        return {block.Data, block.Length, input_, true};
    }
    // The block's samples at full scale 1, good until the next call.
    std::vector<double> &ReadSamples(const STQxAudioBlock &block);
    // Give the block other audio, in the output format.
    void WriteSamples(STQxAudioBlock &block, std::span<const double> samples);
    static void Deliver(STQxAudioBlock &block, XAudioBlock &audio);

    XStr optionText_;   // for plug-ins, whose options are no list of elements
    XWaveFormat input_;
    XWaveFormat output_;
    int64_t position_ = 0;   // bytes that came before the block
    bool bypass_ = false;    // set by Begin: blocks pass as they are

private:
    std::vector<double> samples_;
    XMem written_;
};

// The value of every byte of silence.
inline uint8_t SilenceByte(const XWaveFormat &format)
{
    return format->wBitsPerSample == 8 ? 128 : 0;
}
