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

// Decodes one FLAC stream, native or in an Ogg file, and reports damage. A "frame" is one sample of each
// channel, as everywhere in engine/; only the types of the FLAC library call a whole block of them a frame.
class FlacStream : private FLAC::Decoder::Stream
{
public:
    FlacStream(XMediaFile &input, const STNStdReport &report) : input_(input), report_(report) {}

    // Reads the metadata. The members from Comments to OriginalContents are set only with withTags.
    bool Open(const OggLink &link, bool isOgg, bool withTags);
    // For an Ogg stream that can't seek, such as internet radio: skips the rest of the current link. Returns
    // whether another one follows, which OpenNextLink then opens.
    bool SkipToNextLink() { return pages_ && !input_.CanSeek() && pages_->SkipToNext(); }
    bool OpenNextLink();
    bool DecodeBlock();
    bool Seek(uint64_t frame);
    bool IsAtEnd() const;
    // Returns false when the MD5 sum, the number of samples or a lost page at the end shows that the decoded
    // audio is damaged.
    bool Close();

    XWaveFormat Format() const;
    bool HasMD5() const;
    bool IsStartMissing() const { return isStartMissing_; }   // known only when decoded from the start
    size_t PendingBytes() const { return pending_; }
    std::span<uint8_t> TakeSamples();   // valid until the next call

    bool IgnoreErrors = false;   // decode on after errors, and report them as notices
    DecodingNotices Notices;
    FLAC__StreamMetadata_StreamInfo Info{};
    VorbisComments Comments;
    bool AreCommentsDamaged = false;   // Comments lacks some of them
    std::vector<PictureBlock> Pictures;
    bool HasCueSheet = false;   // of several tracks
    bool HasLinkedPicture = false;
    XStrList OriginalContents;   // of the Wave or AIFF file that was encoded, such as "markers"

private:
    bool ReadMetadata();
    std::string PeekAfterBlock();   // the bytes after the last decoded block of a native file
    bool IsFollowedByBlock();
    bool IsFollowedByFile();
    bool Fail(std::wstring_view message) const;
    XStr DescribeDamage(const XStr &what) const;
    void ReportDamage(const XStr &what);
    void CheckForMissingFrames(const FLAC__FrameHeader &header);
    void AddOriginalContents(const FLAC__StreamMetadata_Application &block, size_t length);

    FLAC__StreamDecoderReadStatus read_callback(FLAC__byte *buffer, size_t *bytes) override;
    FLAC__StreamDecoderSeekStatus seek_callback(FLAC__uint64 offset) override;
    FLAC__StreamDecoderTellStatus tell_callback(FLAC__uint64 *offset) override;
    FLAC__StreamDecoderLengthStatus length_callback(FLAC__uint64 *length) override;
    bool eof_callback() override { return offset_ >= link_.End; }
    FLAC__StreamDecoderWriteStatus write_callback(const FLAC__Frame *frame,
                                                  const FLAC__int32 *const *channels) override;
    void metadata_callback(const FLAC__StreamMetadata *metadata) override;
    void error_callback(FLAC__StreamDecoderErrorStatus status) override;

    XMediaFile &input_;
    const STNStdReport &report_;
    OggLink link_;                         // a native file is treated as a single link
    std::optional<OggLinkReader> pages_;   // for Ogg files
    int64_t offset_ = 0;                   // in the input
    bool readFailed_ = false;
    bool damaged_ = false;
    bool isLengthWrong_ = false;              // there is more audio than the header states
    bool decodesFromStart_ = false;           // no seek since Open
    uint64_t decoded_ = 0;                    // frames
    std::optional<uint64_t> expectedFrame_;   // with which the next block should begin
    bool hasWrittenBlock_ = false;            // since the library was last called
    bool isStartMissing_ = false;
    XMem samples_;
    size_t pending_ = 0;
};
