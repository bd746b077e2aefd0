/*
 * Declares a decoder that gets its audio in one of two ways: Decode reads files and streams
 * through audio_, while DecodePacket takes data from the caller. Both use mpeg_ and samples_.
 */
#pragma once

#include "engine/bases/lossy_decoder.h"
#include "formats/mp3/mpeg_decoder.h"
#include "formats/mp3/stream_info.h"

// Decodes MPEG audio of all three layers, from files or from packets.
class clDecoder_MP3 : public clLossyDecoder
{
public:
    bool Open(STDecoderOpenRequest &request) override;

protected:
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    void FillAudioInfo(STQxAudioInfo &info) override;
    bool PrepareToDecode() override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override;

    bool DecodesPackets() const override { return true; }
    bool DecodePacket(STQxAudioBlock &block) override;

    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;

private:
    bool HandOverStream();
    void ReadStreamTag();
    void AddTagsOfWaveFile(NTag &tags);
    // Returns whether a gain was added, which tells Open to rebuild the raw tags.
    bool AddLameGains();
    bool AcceptAudio(bool isDamaged);
    void TakeFormat();
    bool AcceptEnd();
    bool LacksFrames(int64_t count) const;
    bool HasIntactFrames();

    XMem streamTag_;   // the ID3v2 tag at the start of a live stream
    // mpeg_ works with a pointer to this object. Being declared earlier, it is destroyed after
    // mpeg_.
    std::optional<MPEGInput> audio_;
    MPEGStreamInfo info_;
    MPEGDecoder mpeg_;
    // Kept between blocks, so that its memory is reused.
    std::vector<float> samples_;
};
