#pragma once

#include "engine/module_lookup.h"
#include "formats/chunks/chunk_encoder.h"
#include "tags/tag.h"

// What the encoders of Wave and Wave64 files have in common. Option "compression": samples, unless it is
// "ACM" (samples in the format record of the option "acm") or "WAVEMP3" (the MP3 encoder's output, its
// options in "wavemp3"). Chunks that came with the tags of a file of this family go where they were.
class clWaveWriter : public clChunkEncoder
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    using clChunkEncoder::clChunkEncoder;

    bool Begin(STQxEncoderFluid &fluid) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &fluid) override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;
    bool NeedsHighQuality(const XListElementValue &options) const override;

    // Puts room for later into the chunks in front of the audio.
    virtual void AddFiller(std::vector<Chunk> &chunks) = 0;

private:
    bool ChooseRecord(const STQxEncoderFluid &fluid);
    bool BeginMP3(const STQxEncoderFluid &fluid);
    void ArrangeChunks(const NTag &tags);

    XWaveFormat record_;   // what the format chunk says
    std::vector<Chunk> behindAudio_;
    int64_t frames_ = 0;
    clQxEncoder mp3_;
    STQxEncoderFluid mp3Fluid_;
};
