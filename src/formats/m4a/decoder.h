#pragma once

#include "engine/bases/decoding_notices.h"
#include "engine/bases/lossy_decoder.h"
#include "formats/m4a/packet_player.h"
#include "tags/mp4/media_reader.h"
#include "tags/mp4/mp4file.h"
#include "tags/mp4/tag_writer.h"

#include <optional>

// MP4 files with AAC or Apple Lossless audio, and raw AAC files, which many a program names like the others.
class clDecoder_M4A : public clLossyDecoder
{
public:
    bool Open(STDecoderOpenRequest &request) override;

protected:
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override;
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;
    bool TakesRange() const override { return false; }

private:
    uint32_t Option(const wchar_t *settingsPath) const;
    bool OpenMP4();
    bool HandOverMP4();
    bool OpenAACTrack(const lib4pm::mp4track &track);
    bool OpenLosslessTrack(const lib4pm::mp4track &track);
    bool OpenRawAAC();
    bool PlayRawAAC(std::unique_ptr<PacketSource> packets, const XMem &configuration, uint64_t count);
    bool Play(std::unique_ptr<PacketSource> packets, FrameCodec codec, const XMem &configuration);
    void SetAACFormat(const wchar_t *widthSetting);
    bool TakeDamage(PacketPlayer::Result result);

    bool wantsAudio_ = false;
    bool wantsOnlyTags_ = false;
    bool isRaw_ = false;
    bool isAACRefused_ = false;        // its configuration, by our decoder
    const wchar_t *rawHeader_ = L"";   // what kind of raw file it is
    bool ignoreErrors_ = false;
    DecodingNotices notices_;

    std::optional<lib4pm::media_reader> reader_;
    lib4pm::mp4file file_;
    const lib4pm::mp4track *losslessTrack_ = nullptr;   // of file_
    std::optional<PacketPlayer> player_;
    int64_t start_ = 0;   // of the music, in what the codec delivers
    XMem packet_;
    XMem samples_;
};
