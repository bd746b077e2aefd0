/*
 * Reads the metadata blocks in front of the audio of a native FLAC file and writes them back after
 * a change. The constructor finds the signature, loads the blocks, and checks that audio follows;
 * callers then change Blocks and call Write. Write adjusts the padding so that the audio stays in
 * place if possible, and otherwise replaces the region by one of another size. Problems are thrown
 * as exceptions.
 */
#include "formats/flac/metadata.h"

#include "tags/id3/frames.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace
{

constexpr char Signature[] = {'f', 'L', 'a', 'C'};
constexpr int64_t HeaderSize = 4;   // of a block
constexpr int64_t MaxBlockSize = 0xFFFFFF;
constexpr uint8_t LastBlockFlag = 0x80;

[[noreturn]] void Fail(const char *reason)
{
    throw std::runtime_error(reason);
}

}   // namespace

FlacMetadata::FlacMetadata(PendingEdit &edit) : edit_(edit)
{
    uint8_t header[10];
    // Skips any number of consecutive ID3v2 tags. A size of 0 means that no further tag begins
    // here.
    while (edit.ReadAt(start_, header, sizeof header) && id3parser::tagSize(header) > 0)
        start_ += static_cast<int64_t>(id3parser::tagSize(header));
    char signature[sizeof Signature];
    if (!edit.ReadAt(start_, signature, sizeof signature) ||
        std::memcmp(signature, Signature, sizeof signature) != 0)
        Fail("This is not a FLAC file.");
    audioStart_ = start_ + std::ssize(Signature);
    ReadBlocks();
    // If the size of a block is wrong, the supposed start of the audio is not a FLAC frame. An edit would
    // then overwrite audio.
    uint8_t frame[2];
    // A file that ends after its metadata is accepted. Otherwise, the 14 bits of a frame's sync
    // code must follow: FF, then F8 to FB.
    if (audioStart_ != edit.GetSize() &&
        (!edit.ReadAt(audioStart_, frame, sizeof frame) || frame[0] != 0xFF || (frame[1] & 0xFC) != 0xF8))
        Fail("The metadata of the FLAC file are damaged.");
}

void FlacMetadata::ReadBlocks()
{
    const int64_t end = edit_.GetSize();
    for (bool last = false; !last;) {
        uint8_t header[HeaderSize];
        if (!edit_.ReadAt(audioStart_, header, sizeof header))
            Fail("The metadata of the FLAC file are cut off.");
        // 24 bits, big-endian, without the header: 00 10 00 is 4096.
        const int64_t size = header[1] << 16 | header[2] << 8 | header[3];
        last = header[0] & LastBlockFlag;
        Block block{static_cast<uint8_t>(header[0] & ~LastBlockFlag), {}};
        // Moves past the whole block first, so the data lie at audioStart_ - size. After the last
        // block, this is the start of the audio.
        audioStart_ += HeaderSize + size;
        // The check of the end precedes the allocation, so a wrong size can't demand more memory
        // than the file has bytes.
        if (audioStart_ > end || (Blocks.empty() && block.Type != StreamInfo))
            Fail("The metadata of the FLAC file are damaged.");
        if (block.Type == Padding) {
            // Counts the content only, without headers. Write uses it as the amount to restore.
            padding_ += size;
            continue;
        }
        block.Data.resize(size);
        if (!edit_.ReadAt(audioStart_ - size, block.Data.data(), size))
            Fail("The metadata of the FLAC file can't be read.");
        Blocks.push_back(std::move(block));
    }
}

int64_t FlacMetadata::SizeWithoutPadding() const
{
    int64_t size = std::ssize(Signature);
    for (const Block &block : Blocks)
        size += HeaderSize + std::ssize(block.Data);
    return size;
}

XMem FlacMetadata::TakeBytes(int64_t paddingSize)
{
    XMem bytes;
    bytes.reserve(SizeWithoutPadding() + paddingSize);
    bytes.assign(std::begin(Signature), std::end(Signature));
    // Remembers the header that was written last, since it is known only at the end which block
    // needs the flag.
    size_t lastHeader = 0;
    const auto appendHeader = [&](uint8_t type, int64_t size) {
        lastHeader = bytes.size();
        bytes.insert(bytes.end(), {type, static_cast<uint8_t>(size >> 16), static_cast<uint8_t>(size >> 8),
                                   static_cast<uint8_t>(size)});
    };
    for (Block &block : Blocks) {
        if (std::ssize(block.Data) > MaxBlockSize)
            Fail(block.Type == Picture ? "FLAC files can't hold pictures of 16 MB and more."
                                       : "FLAC files can't hold texts of 16 MB and more.");
        appendHeader(block.Type, std::ssize(block.Data));
        bytes.insert(bytes.end(), block.Data.begin(), block.Data.end());
        block.Data = XMem();
    }
    // paddingSize must be 0 or at least a header's size. 20,000,000 bytes become a block with
    // 16,777,211 bytes of content and one with 3,222,781, each plus 4 for the header.
    while (paddingSize > 0) {
        int64_t size = paddingSize - HeaderSize;
        if (size > MaxBlockSize)
            size = MaxBlockSize - HeaderSize;   // so that at least a header's size remains for the next block
        appendHeader(Padding, size);
        bytes.resize(bytes.size() + size);
        paddingSize -= HeaderSize + size;
    }
    bytes[lastHeader] |= LastBlockFlag;
    return bytes;
}

// Can be called only once for an object, since TakeBytes empties the blocks.
void FlacMetadata::Write()
{
    constexpr int64_t defaultPadding = 32768;
    const int64_t oldSize = audioStart_ - start_;
    // Negative if the blocks have outgrown the old region.
    const int64_t newPaddingSize = oldSize - SizeWithoutPadding();
    // A file without padding is rewritten once, so that later edits find some.
    const bool fits = padding_ > 0 && (newPaddingSize == 0 || newPaddingSize >= HeaderSize);
    const int64_t paddingSize = fits ? newPaddingSize : HeaderSize + (padding_ ? padding_ : defaultPadding);
    if (!edit_.Replace(start_, oldSize, TakeBytes(paddingSize)))
        Fail("The metadata of the FLAC file can't be read.");
}
