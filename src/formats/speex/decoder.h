#pragma once

#include "engine/bases/decoder.h"
#include "formats/speex/frame_decoder.h"
#include "formats/speex/packets.h"
#include "tags/vorbis/comments.h"

#include <optional>

// Decodes Ogg Speex files.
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
    XStrList ListFurtherContents() const override;

private:
    void Rewind();   // to the first audio packet
    void FindLengthAndDelay();

    OggInput ogg_;
    std::optional<SpeexPackets> packets_;
    std::optional<SpeexFrameDecoder> decoder_;
    VorbisComments comments_;
    bool hasComments_ = false;   // the comments are intact
    int64_t delay_ = 0;          // decoded frames before the start of the audio
    int64_t skip_ = 0;           // frames that Decode still has to discard
    bool damageReported_ = false;
    bool hasFurtherStreams_ = false;
    std::vector<int16_t> samples_;
};
