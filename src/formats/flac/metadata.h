#pragma once

#include "core/files/file.h"

// The metadata blocks of a native FLAC file, which precede its audio. Padding leaves room for later edits.
class FlacMetadata
{
public:
    enum Type : uint8_t { StreamInfo = 0, Padding = 1, SeekTable = 3, Comments = 4, Picture = 6 };
    struct Block {
        uint8_t Type;
        XMem Data;
    };

    // The constructor and Write throw a std::runtime_error with the reason and leave the file unchanged.
    explicit FlacMetadata(XFile &file);
    // Writes in place if the padding is large enough. Otherwise it replaces the whole file.
    void Write();

    std::vector<Block> Blocks;   // except padding

private:
    void ReadBlocks();
    int64_t SizeWithoutPadding() const;
    // Appends padding of paddingSize bytes, which includes the headers of the padding blocks. Empties the
    // other blocks meanwhile, since pictures can need much memory.
    XMem TakeBytes(int64_t paddingSize);

    XFile &file_;
    int64_t start_ = 0;        // offset of the FLAC signature; some programs write an ID3v2 tag before it
    int64_t audioStart_ = 0;   // offset
    int64_t padding_ = 0;      // bytes
};
