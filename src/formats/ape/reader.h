#pragma once

#include "formats/ape/file_layout.h"
#include "formats/framecodec/frame_codec.h"

#include <array>

// Reads a Monkey's Audio file of version 3.80 or later. Failures throw a std::runtime_error.
class ApeReader
{
public:
    ApeReader(ApeReadAt readAt, int64_t fileSize);

    int Version() const { return layout_.Version; }   // 3990 for 3.99
    const ApeFormat &Format() const { return layout_.Format; }
    int64_t TotalBlocks() const { return layout_.TotalBlocks(); }

    // Returns what the source file had before and after its audio.
    std::array<XMem, 2> ReadPartsOfSource() const
    {
        return {ReadBytes(layout_.SourceHeaderStart, layout_.SourceHeaderBytes),
                ReadBytes(layout_.FrameStarts.back(), layout_.SourceTailBytes)};
    }

    int64_t LastFrameStart() const { return layout_.FrameStarts[layout_.Frames() - 1]; }

    // Reads samples in the layout of a WAVE file. Returns the number of blocks, 0 only at the end. Throws
    // when a frame is damaged; the next call then continues with the frame after it.
    size_t Read(void *samples, size_t blocks);
    void Seek(int64_t block);
    int64_t Position() const { return position_; }

private:
    void LoadFrame();
    XMem DecodeFrame(size_t index) const;
    XMem DecodeOldFrame(size_t index);
    XMem ReadBytes(int64_t start, int64_t size) const;

    ApeReadAt readAt_;
    int64_t fileSize_;
    ApeFileLayout layout_;
    int64_t position_ = 0;
    XMem frame_;   // the samples of one frame
    int64_t frameStart_ = 0;
    std::unique_ptr<FrameDecoder> oldDecoder_;   // for versions before 3.99
};
