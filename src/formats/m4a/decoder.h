#pragma once

#include "engine/bases/decoding_notices.h"
#include "engine/bases/lossy_decoder.h"
#include "formats/m4a/packet_decoder.h"
#include "tags/mp4/media_reader.h"
#include "tags/mp4/mp4file.h"
#include "tags/mp4/structure.h"
#include "tags/mp4/tag_writer.h"

#include <optional>

// Decodes MP4 files with AAC or Apple Lossless audio, and raw AAC files. One decoder handles both, since raw
// AAC files often have the extension of MP4 files.
class clDecoder_M4A : public clLossyDecoder
{
public:
    bool Open(STDecoderOpenRequest &request) override;

protected:
    const DecoderDescription &Describe() const override;
    bool ReadHeader() override;
    void ReadTags(NTag &tags, XStr &kinds) override;
    void FillProperties(NTag &properties) override;
    XStrList ListFurtherContents() const override;
    bool Decode(STQxAudioBlock &block) override;
    bool Seek(int64_t frame) override;
    void CloseStream() override;
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;
    bool SupportsRange() const override { return false; }

private:
    uint32_t Option(const wchar_t *settingsPath) const;
    bool OpenMP4();
    void ReportFindings(const lib4pm::FileStructure &structure) const;
    bool HandOverMP4();
    bool OpenAACTrack(const lib4pm::mp4track &track);
    bool OpenLosslessTrack(const lib4pm::mp4track &track);
    uint64_t CountPackets(const lib4pm::mp4track &track);
    bool OpenRawAAC();
    bool BeginRawAAC(std::unique_ptr<PacketSource> packets, const XMem &configuration, uint64_t count);
    bool BeginPackets(std::unique_ptr<PacketSource> packets, FrameCodec codec, const XMem &configuration);
    void WarnIfPausing(const lib4pm::mp4track &track, int64_t packetFrames);
    void SetAACFormat(const wchar_t *bitsSetting);
    void SetParts(const std::vector<std::pair<uint64_t, uint64_t>> &ranges, int64_t decodedFrames);
    void MoveTo(size_t part, int64_t frame);
    void EndPart();
    bool AcceptPacketError(PacketDecoder::Result result);

    bool wantsOnlyTags_ = false;
    bool isRaw_ = false;
    bool isAACRejected_ = false;       // the decoder rejected the configuration of the AAC track
    const wchar_t *rawHeader_ = L"";   // "ADIF" or "ADTS"
    bool ignoreErrors_ = false;
    DecodingNotices notices_;

    std::optional<lib4pm::media_reader> reader_;
    lib4pm::mp4file file_;
    XStrList unknownTexts_;                     // codes of tags that have no field
    const lib4pm::mp4track *track_ = nullptr;   // the decoded one of file_
    const lib4pm::mp4track *losslessTrack_ = nullptr;
    std::optional<PacketDecoder> packets_;
    // The parts of the decoded audio that are played. The codec's delay precedes them, and the edit list may
    // have cut out what is between them.
    struct Part {
        int64_t Start = 0, Frames = 0;
    };
    std::vector<Part> parts_;
    size_t part_ = 0;          // the current one
    int64_t framesLeft_ = 0;   // of it
    XMem packet_;
    XMem samples_;
};
