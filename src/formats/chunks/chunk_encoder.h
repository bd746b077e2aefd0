#pragma once

#include "engine/bases/encoder.h"
#include "formats/chunks/chunk_file.h"

// The base of the encoders that write samples into a chunk as they are. What stands before the audio is
// written first and, when its length is known, once more.
class clChunkEncoder : public clEncoder
{
protected:
    explicit clChunkEncoder(const ChunkLayout &layout) : layout_(layout), chunks_(layout, report_) {}

    // Writes the chunks in front of the audio, which is added behind them.
    bool BeginFile(XFile &&file);
    bool WriteAudio(const void *data, uint32_t bytes);
    bool FinishFile(std::vector<Chunk> behindAudio = {});   // closes it in any case
    bool IsOpen() const { return file_.IsOpen(); }

    const ChunkLayout &layout_;
    ChunkFile chunks_;
    uint64_t audioBytes_ = 0;

private:
    XFile file_;
};
