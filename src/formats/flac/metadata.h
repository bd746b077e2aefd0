#pragma once

#include "tags/pending_edit.h"

// The metadata blocks of a native FLAC file, which precede its audio. Padding leaves room for later edits.
class FlacMetadata
{
public:
    enum Type : uint8_t { StreamInfo = 0, Padding = 1, SeekTable = 3, Comments = 4, Picture = 6 };
    struct Block {
        uint8_t Type;
        XMem Data;
    };

    // The constructor and Write throw a std::runtime_error with the reason.
    explicit FlacMetadata(PendingEdit &edit);
    // Keeps the size if the padding is large enough. Otherwise, the whole file will be replaced.
    void Write();

    std::vector<Block> Blocks;   // except padding

private:
    void ReadBlocks();
    int64_t SizeWithoutPadding() const;
    // Appends padding of paddingSize bytes, which includes the headers of the padding blocks. Empties the
    // other blocks meanwhile, since pictures can need much memory.
    XMem TakeBytes(int64_t paddingSize);

    PendingEdit &edit_;
    int64_t start_ = 0;        // offset of the FLAC signature; some programs write an ID3v2 tag before it
    int64_t audioStart_ = 0;   // offset
    int64_t padding_ = 0;      // bytes
};
