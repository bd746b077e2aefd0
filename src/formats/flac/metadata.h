#pragma once

#include "core/files/file.h"

// What stands before the audio of a native FLAC file: blocks, and padding in which later edits find room.
class FlacMetadata
{
public:
    enum Type : uint8_t { StreamInfo = 0, Padding = 1, SeekTable = 3, Comments = 4, Picture = 6 };
    struct Block {
        uint8_t Type;
        XMem Data;
    };

    // Both throw a std::runtime_error that says what is wrong; the file is then as it was.
    explicit FlacMetadata(XFile &file);
    // In place where there is room enough; else the file is replaced as a whole.
    void Write();

    std::vector<Block> Blocks;   // without the padding

private:
    void ReadBlocks();
    XMem ToBytes(int64_t room) const;

    XFile &file_;
    int64_t start_ = 0;   // of the FLAC signature: other programs put an ID3v2 tag in front
    int64_t audio_ = 0;
    int64_t padding_ = 0;
};
