#pragma once

#include "engine/module_lookup.h"
#include "formats/chunks/chunk_encoder.h"
#include "tags/tag.h"

// The base of the encoders for Wave and Wave64. They write uncompressed samples, with the option
// "compression=ACM" in the format record that the option "acm" holds. With "compression=WAVEMP3" they write
// MP3 audio, with the encoder's options in "wavemp3". Chunks that the decoder has passed on with the tags
// keep their positions.
class clWaveWriter : public clChunkEncoder
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    using clChunkEncoder::clChunkEncoder;

    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;
    uint16_t EncodedChannels(const XListElementValue &options, uint16_t channels) const override;
    bool NeedsHighQuality(const XListElementValue &options) const override;

    // Adds a filler to the chunks before the audio, for later edits.
    virtual void AddFiller(std::vector<Chunk> &chunks) = 0;

private:
    bool ChooseRecord(const STQxEncoderFluid &conversion);
    bool BeginMP3(const STQxEncoderFluid &conversion);
    void ArrangeChunks(const NTag &tags);

    XWaveFormat record_;   // for the format chunk
    std::vector<Chunk> chunksAfterAudio_;
    int64_t frames_ = 0;
    clQxEncoder mp3_;
    STQxEncoderFluid mp3Fluid_;
};
