#pragma once

#include "core/memory.h"
#include "formats/mp3/frame_header.h"
#include "net/media_file.h"

// The MPEG audio of a media file, without what stands before and behind it. Reads ahead: the decoder asks for
// a few bytes at a time.
class MPEGInput
{
public:
    explicit MPEGInput(XMediaFile &file) : file_(file) {}

    // Looks for the first frame behind ID3v2 tags and up to 2 MiB of anything else.
    bool FindAudio(MPEGFrameHeader &first);
    int64_t Begin() const { return begin_; }   // in the file
    int64_t End() const { return end_; }
    int64_t Size() const { return end_ - begin_; }

    // These count from the first frame.
    size_t Read(void *buffer, size_t count);
    bool CanSeek() const { return file_.CanSeek(); }
    void Seek(int64_t position) { position_ = begin_ + position; }
    int64_t Tell() const { return position_ - begin_; }
    // The next bytes, which stay to be read. Fewer only at the end.
    std::span<const uint8_t> Peek(size_t count);
    // Where the next frame begins that others follow; -1: nowhere. Only for what can seek, as the next one.
    int64_t FindMoreAudio();
    // The bytes behind the last whole frame, as far as they are looked for.
    static constexpr int64_t MostRest = 1 << 16;
    int64_t RestBehindAudio();

    bool HasFailed() const { return failed_; }

private:
    void SkipID3v2Tags();
    bool MoveToFrame(MPEGFrameHeader &frame, int64_t most);   // over so many other bytes
    int64_t BufferEnd() const { return bufferStart_ + std::ssize(buffer_); }
    void MoveBuffer();
    void Fill(size_t size);

    XMediaFile &file_;
    int64_t begin_ = 0;
    int64_t end_ = 0;
    int64_t position_ = 0;
    XMem buffer_;
    int64_t bufferStart_ = 0;
    bool failed_ = false;
};
