/*
 * Keeps the libvorbis analysis state, the Ogg stream state and the output file of one conversion
 * together as members, where the separate Begin, Encode and End calls can share them. The base
 * encoder reaches them through the protected overrides.
 */
#pragma once

#include "core/files/file.h"
#include "engine/bases/encoder.h"

#include <vorbis/codec.h>

// Writes Ogg Vorbis files, with padding for the tags that the worker adds afterwards.
class clEncoder_Vorbis : public clEncoder
{
public:
    ~clEncoder_Vorbis() override { Clear(); }

protected:
    const EncoderDescription &Describe() const override;
    bool Begin(STQxEncoderFluid &conversion) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &conversion) override;
    int64_t EstimateFileSize(const XListElementValue &options, const STQxAudioInfo &info,
                             int64_t milliseconds) override;
    XStr ComponentVersion() const override;
    uint16_t EncodedChannels(const XListElementValue &options, uint16_t channels) const override;
    bool NeedsHighQuality(const XListElementValue &) const override { return true; }

private:
    bool SetQuality();
    bool SetBitRate(int kilobits);
    bool WriteHeaders(const XMem &tagData);
    bool EncodeBuffered(uint32_t frames);
    // The parameter's signature fits both ogg_stream_pageout, which gives out a page once enough
    // data has gathered, and ogg_stream_flush, which forces out what remains.
    bool WritePages(int (*takePage)(ogg_stream_state *, ogg_page *));
    void Clear();

    XFile file_;
    vorbis_info info_ = {};
    vorbis_dsp_state analysis_ = {};
    vorbis_block block_ = {};
    ogg_stream_state stream_ = {};
    bool hasAudio_ = false;
};
