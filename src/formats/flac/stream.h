#pragma once

#include "audio/wave_format.h"
#include "engine/bases/decoding_notices.h"
#include "formats/flac/ogg_links.h"
#include "net/media_file.h"
#include "tags/vorbis/comments.h"
#include "tags/vorbis/picture_block.h"

#include <FLAC++/decoder.h>

#include <optional>

#include <span>

// Decodes one FLAC stream, native or in an Ogg file, and reports what is wrong with it.
class FlacStream : private FLAC::Decoder::Stream
{
public:
    FlacStream(XMediaFile &input, const STNStdReport &report) : input_(input), report_(report) {}

    // Reads up to the audio. Comments and Pictures are filled on demand.
    bool Open(const OggLink &part, bool isOgg, bool withTags);
    bool DecodeFrame();
    bool Seek(uint64_t frame);
    bool IsOver() const;
    // Whether another link follows in a live Ogg stream. Open without tags goes on with it.
    bool HasNextLiveLink() { return pages_ && !input_.CanSeek() && pages_->HasNext(); }
    // False when the audio that was decoded is not what had been encoded, as far as the stream tells.
    bool Close();

    XWaveFormat Format() const;
    bool HasMD5() const;
    bool IsStartMissing() const { return isStartMissing_; }   // as far as it was decoded from the start on
    size_t PendingBytes() const { return pending_; }
    std::span<uint8_t> TakeSamples();   // good until the next call

    bool IgnoreErrors = false;   // the user wants to hear of them at the end only
    DecodingNotices Notices;
    FLAC__StreamMetadata_StreamInfo Info{};
    VorbisComments Comments;
    std::vector<PictureBlock> Pictures;

private:
    // Of a stream that is over: frames that it does not count, or another file.
    bool IsFollowedByAudio();
    bool Fail(std::wstring_view message) const;
    XStr DescribeDamage(const XStr &what) const;
    void TakeDamage(const XStr &what);
    void CheckNumber(const FLAC__FrameHeader &header);

    FLAC__StreamDecoderReadStatus read_callback(FLAC__byte *buffer, size_t *bytes) override;
    FLAC__StreamDecoderSeekStatus seek_callback(FLAC__uint64 offset) override;
    FLAC__StreamDecoderTellStatus tell_callback(FLAC__uint64 *offset) override;
    FLAC__StreamDecoderLengthStatus length_callback(FLAC__uint64 *length) override;
    bool eof_callback() override { return at_ >= part_.End; }
    FLAC__StreamDecoderWriteStatus write_callback(const FLAC__Frame *frame,
                                                  const FLAC__int32 *const *channels) override;
    void metadata_callback(const FLAC__StreamMetadata *metadata) override;
    void error_callback(FLAC__StreamDecoderErrorStatus status) override;

    XMediaFile &input_;
    const STNStdReport &report_;
    OggLink part_;
    std::optional<OggLinkReader> pages_;   // of an Ogg file
    int64_t at_ = 0;                       // in the input
    bool readFailed_ = false;
    bool damaged_ = false;
    bool isWhole_ = false;   // decoded from the start on
    uint64_t decoded_ = 0;   // frames
    // Of the library's frames, which hold many of ours.
    std::optional<uint64_t> expectedNumber_;
    bool hasWritten_ = false;   // since it was last called
    bool isStartMissing_ = false;
    XMem samples_;
    size_t pending_ = 0;
};
