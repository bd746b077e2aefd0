#pragma once

#include "engine/bases/decoder.h"
#include "formats/speex/frame_decoder.h"
#include "formats/speex/packets.h"
#include "tags/vorbis/comments.h"

#include <optional>

// Speex in Ogg files.
class clDecoder_Speex : public clDecoder
{
protected:
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override { packets_.reset(); }
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;

private:
    void Rewind();   // to the first packet of audio
    void ScanGranules();

    std::optional<SpeexPackets> packets_;
    std::optional<SpeexFrameDecoder> decoder_;
    VorbisComments comments_;
    bool hasComments_ = false;   // that could be read
    int64_t delay_ = 0;          // decoded frames in front of the first that counts
    int64_t skip_ = 0;           // frames still to be dropped
    bool damageReported_ = false;
    std::vector<int16_t> samples_;
};
