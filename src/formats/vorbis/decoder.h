#pragma once

#include "formats/ogg/ogg_decoder.h"
#include "formats/vorbis/reader.h"

// Decodes Ogg Vorbis. Ogg files with other codecs are passed on to the decoders for those.
class clDecoder_Vorbis : public clOggDecoder
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    OggCodec Codec() const override { return OggCodec::Vorbis; }
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override;
    bool AcceptError(int64_t error) override;

private:
    VorbisReader vorbis_;
    std::vector<float> samples_;
    bool hasOutput_ = false;
};
