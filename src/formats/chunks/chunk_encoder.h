#pragma once

#include "engine/bases/encoder.h"
#include "formats/chunks/chunk_file.h"

// The base of the encoders that write uncompressed samples to a chunk. The headers are written before the
// audio, and again after it, when its length is known.
class clChunkEncoder : public clEncoder
{
protected:
    explicit clChunkEncoder(const ChunkLayout &layout) : layout_(layout), chunks_(layout, report_) {}

    // Writes the chunks that precede the audio, and the header of the sound chunk.
    bool BeginFile(XFile &&file);
    bool WriteAudio(const void *data, uint32_t bytes);
    bool FinishFile(std::vector<Chunk> chunksAfterAudio = {});   // always closes the file
    bool IsOpen() const { return file_.IsOpen(); }

    const ChunkLayout &layout_;
    ChunkFile chunks_;
    uint64_t audioBytes_ = 0;

private:
    XFile file_;
};
