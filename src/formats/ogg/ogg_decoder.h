#pragma once

#include "engine/bases/lossy_decoder.h"
#include "formats/ogg/input.h"
#include "formats/ogg/reader.h"
#include "tags/vorbis/comment_format.h"
#include "tags/vorbis/comments.h"
#include "tags/vorbis/ogg_comments.h"

// The base of the decoders for Ogg Vorbis and Opus, which read audio and tags in the same way.
class clOggDecoder : public clLossyDecoder
{
public:
    bool Open(STDecoderOpenRequest &request) override;
    bool SetPosition(int64_t frame) override;

protected:
    // Files with several streams have the tags of the stream that this decoder plays.
    virtual OggCodec Codec() const = 0;
    // Lets FFmpeg decode a file that the library for this format can't read. The tags are still read here.
    bool HandOverToFFmpeg();
    // Only local files that will be decoded are examined, since that reads the whole file. In a remote file
    // with equal serial numbers, the library reports a gap between the streams, or ReadAudio warns about the
    // pages after the end.
    OggInput MakeInput();
    void FindFurtherContents(OggAudioReader &reader);   // for ListFurtherContents
    // Begins to decode at the start of the file. The decoder never seeks to continue: granule positions may
    // be inexact, so frames would be missing or repeated.
    void BeginAudio(OggAudioReader &reader, uint32_t rate);
    // Reads half a second, or less at the end of the audio, when it sets "last".
    bool ReadAudio(std::vector<float> &samples, bool &last);
    // Reports an error that the reader returned. Returns false when decoding can't continue after it.
    virtual bool AcceptError(int64_t error) = 0;

    void FillTags(const VorbisComments &comments, const CommentFormat &format, NTag &tags, XStr &kinds);
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;
    XStrList ListFurtherContents() const override;

private:
    // Whether the last page has the end-of-stream flag, lacks it, or is truncated.
    enum class Ending { Flagged, Unflagged, InsidePage };
    Ending FindEnding();
    void WarnAtStatedEnd(int64_t frames, bool last);
    NTag ReadFileTags(const XStr &path) const;

    bool isHandedOver_ = false;   // to FFmpeg
    XStrList damage_;             // found before decoding
    bool hasFurtherStreams_ = false;
    bool hasFurtherTags_ = false;
    OggAudioReader *reader_ = nullptr;
    uint32_t audioRate_ = 0;
    int64_t framesToStatedEnd_ = 0;   // 0: no warning is needed there
};
