#pragma once

#include "core/memory.h"
#include "formats/mp3/frame_header.h"
#include "net/media_file.h"

// Reads the MPEG audio of a media file, without the tags and other data before and after it. Buffers what it
// reads, since the decoder requests only a few bytes at a time.
class MPEGInput
{
public:
    explicit MPEGInput(XMediaFile &file) : file_(file) {}

    // Finds the first frame after any ID3v2 tags and at most 2 MiB of other data.
    bool FindAudio(MPEGFrameHeader &first);
    int64_t Begin() const { return begin_; }   // offsets in the file
    int64_t End() const { return end_; }
    int64_t Size() const { return end_ - begin_; }
    // Whether the data between the tags and the first frame take the place of audio. Requires a file that can
    // seek.
    bool LacksStart(const MPEGFrameHeader &first);
    // Whether these data seem to be an ID3v2 tag with a damaged header.
    bool HasDamagedTag();
    // Moves the end to that of the last frame, since the decoder would play noise if other data look like
    // frames. Requires a file that can seek.
    void LeaveOutEndWithoutAudio();

    // Positions count from the first frame.
    size_t Read(void *buffer, size_t count);
    bool CanSeek() const { return file_.CanSeek(); }
    void Seek(int64_t position) { position_ = begin_ + position; }
    int64_t Tell() const { return position_ - begin_; }
    // Returns the next bytes without moving the position; fewer than count only at the end.
    std::span<const uint8_t> Peek(size_t count);
    // Returns the position of the next frame that is followed by others, or -1. Requires a file that can
    // seek.
    int64_t FindMoreAudio();
    // Counts the complete frames of the whole file, including an info frame.
    struct Frames {
        int64_t Count = 0;
        bool HasGap = false;            // zeros or unknown data replace frames or a part of one
        bool HasUnknownEnd = false;     // or after the last one
        bool IsLastTruncated = false;   // the file ends inside another frame
        bool HasLostTag = false;        // a tag after the last frame can't be read
        bool ChangesFormat = false;     // the sample rate or the number of channels
        int64_t WrongCRCs = 0;
    };
    Frames CountFrames(const MPEGFrameHeader &first);
    // Whether the frames between these positions match the checksum that LAME writes into the info frame.
    // They may do so after their volume was changed back, since programs for that leave the checksum as it
    // was. Counts as matching if the file ends before.
    bool MatchesCRC(uint16_t crc, int64_t start, int64_t end);

    bool HasFailed() const { return failed_; }

private:
    std::span<const uint8_t> PeekRange(int64_t start, int64_t end);   // offsets in the file
    void SkipID3v2Tags();
    void LeaveOutChunksAfterAudio();
    bool MoveToFrame(MPEGFrameHeader &frame, int64_t maxSkipped);   // skips at most this number of bytes
    bool IsHarmlessEnd(bool isAudioMissing);
    std::vector<uint16_t> ComputeCRCs(int64_t start, int64_t end, int maxSteps);
    int64_t BufferEnd() const { return bufferStart_ + std::ssize(buffer_); }
    void MoveBuffer();
    void Fill(size_t size);

    XMediaFile &file_;
    int64_t tagsEnd_ = 0;   // of the ID3v2 tags at the start
    int64_t begin_ = 0;
    int64_t end_ = 0;
    int64_t tagsStart_ = 0;   // of the tags at the end
    int64_t position_ = 0;
    XMem buffer_;
    int64_t bufferStart_ = 0;
    bool failed_ = false;
};
