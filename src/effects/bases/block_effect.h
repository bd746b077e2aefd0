#pragma once

#include "audio/audio_block.h"
#include "engine/bases/effect.h"

#include <span>

// The base class of effects that process the audio block by block.
class BlockEffect : public clDSP
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::HasClipped ? hasClipped_ : clDSP::Get(name, value);
    }
    bool BeginConversion(STQxEncoderFluid &conversion, const XStr &options) final;
    bool PassAudioBlock(STQxAudioBlock &block) final;

protected:
    // input_ and output_ contain the format of the incoming audio. ChangeFormat changes output_.
    virtual bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) = 0;
    // Only the last block can be empty.
    virtual bool Process(STQxAudioBlock &block) = 0;

    // Report a new format or length to the modules that follow.
    void ChangeFormat(STQxEncoderFluid &conversion, const XWaveFormat &format);
    // While the worker has the audio in floating point, the type is only noted for later.
    void ChangeSampleType(STQxEncoderFluid &conversion, uint16_t formatTag, uint16_t bits);
    void ChangeLength(STQxEncoderFluid &conversion, int64_t milliseconds);
    void LogFormats(std::wstring_view heading) const;

    XAudioBlock AudioOf(const STQxAudioBlock &block) const
    {
        return {block.Data, block.Length, input_, true};
    }
    // Returns the samples of the block in the range from -1 to 1. They are valid until the next call.
    std::vector<double> &ReadSamples(const STQxAudioBlock &block);
    // Replace the audio of the block, in the output format.
    void WriteSamples(STQxAudioBlock &block, std::span<const double> samples);
    void ReplaceAudio(STQxAudioBlock &block, XAudioBlock &audio);

    XStr optionText_;   // for plug-ins, whose options have their own format
    XWaveFormat input_;
    XWaveFormat output_;
    int64_t position_ = 0;      // in bytes, at the start of the current block
    bool bypass_ = false;       // set by Begin if all blocks stay unchanged
    bool hasClipped_ = false;   // as Property::HasClipped; WriteSamples and ReplaceAudio set it

private:
    std::vector<double> samples_;
    XMem outputBytes_;
};

// The value of each byte in silent audio.
inline uint8_t SilenceByte(const XWaveFormat &format)
{
    return format->wBitsPerSample == 8 ? 128 : 0;
}
