#pragma once

#include "engine/bases/lossy_decoder.h"
#include "formats/ogg/input.h"
#include "formats/ogg/reader.h"
#include "tags/vorbis/comment_format.h"
#include "tags/vorbis/comments.h"

// What the decoders of Ogg Vorbis and Opus files have in common: how they read their audio, and their tags.
class clOggDecoder : public clLossyDecoder
{
public:
    bool Open(STDecoderOpenRequest &request) override;
    bool SetPosition(int64_t frame) override;

protected:
    // For what the format's library does not read. The tags are read here all the same.
    bool HandOverToFFmpeg();
    // All of the file is looked at only when it is to be decoded, and is local. A remote one would be fetched
    // twice: there, the library tells of a gap where streams meet, or ReadAudio of pages left at the end.
    OggInput MakeInput();
    // The reader stands at its start, and is read straight through: granule positions may be inexact, so
    // pieces that were found by seeking would not join.
    void BeginAudio(OggAudioReader &reader, uint32_t rate);
    // The next half second. Less only at the end, which is told.
    bool ReadAudio(std::vector<float> &samples, bool &last);
    // What the library answers when something is wrong. False when it can't go on behind that.
    virtual bool AcceptError(int64_t error) = 0;

    void FillTags(const VorbisComments &comments, const CommentFormat &format, NTag &tags, XStr &kinds);
    bool ChangeTags(const XStr &path, NTag &tags, const XStrList &removed) override;
    bool RemoveTags(const XStr &path) override;

private:
    enum class Ending { Marked, Unmarked, InsidePage };
    Ending FindEnding();
    void WatchForEnd(int64_t frames, bool last);
    NTag ReadFileTags(const XStr &path) const;

    bool isForeign_ = false;   // handed over to FFmpeg
    bool willDecode_ = false;
    bool isStartMissing_ = false;
    OggAudioReader *reader_ = nullptr;
    uint32_t audioRate_ = 0;
    int64_t framesToEnd_ = 0;   // 0: not watched for
};
