#include "formats/flac/metadata.h"

#include "core/files/files.h"
#include "tags/id3/frames.h"
#include "tags/replace_bytes.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace
{

constexpr char Signature[] = {'f', 'L', 'a', 'C'};
constexpr int64_t HeaderSize = 4;   // of a block
constexpr int64_t LargestBlock = 0xFFFFFF;
constexpr uint8_t LastBlock = 0x80;

[[noreturn]] void Fail(const char *reason)
{
    throw std::runtime_error(reason);
}

}   // namespace

FlacMetadata::FlacMetadata(XFile &file) : file_(file)
{
    uint8_t header[10];
    while (file.ReadAt(start_, header, sizeof header) && id3parser::tagSize(header) > 0)
        start_ += static_cast<int64_t>(id3parser::tagSize(header));
    char signature[sizeof Signature];
    if (!file.ReadAt(start_, signature, sizeof signature) ||
        std::memcmp(signature, Signature, sizeof signature) != 0)
        Fail("This is not a FLAC file.");
    audio_ = start_ + std::ssize(Signature);
    ReadBlocks();
    // A block whose size is wrong leads into the audio, which an edit would then destroy.
    uint8_t frame[2];
    if (audio_ != file.GetSize() &&
        (!file.ReadAt(audio_, frame, sizeof frame) || frame[0] != 0xFF || (frame[1] & 0xFC) != 0xF8))
        Fail("The metadata of the FLAC file are damaged.");
}

void FlacMetadata::ReadBlocks()
{
    const int64_t end = file_.GetSize();
    for (bool last = false; !last;) {
        uint8_t header[HeaderSize];
        if (!file_.ReadAt(audio_, header, sizeof header))
            Fail("The metadata of the FLAC file are cut off.");
        const int64_t size = header[1] << 16 | header[2] << 8 | header[3];
        last = header[0] & LastBlock;
        Block block{static_cast<uint8_t>(header[0] & ~LastBlock), {}};
        audio_ += HeaderSize + size;
        if (audio_ > end || (Blocks.empty() && block.Type != StreamInfo))
            Fail("The metadata of the FLAC file are damaged.");
        if (block.Type == Padding) {
            padding_ += size;
            continue;
        }
        block.Data.resize(size);
        if (!file_.ReadAt(audio_ - size, block.Data.data(), size))
            Fail("The metadata of the FLAC file can't be read.");
        Blocks.push_back(std::move(block));
    }
}

// With so much padding, its headers included, behind the blocks.
XMem FlacMetadata::ToBytes(int64_t room) const
{
    XMem bytes(std::begin(Signature), std::end(Signature));
    size_t last = 0;
    const auto appendHeader = [&](uint8_t type, int64_t size) {
        last = bytes.size();
        bytes.insert(bytes.end(), {type, static_cast<uint8_t>(size >> 16), static_cast<uint8_t>(size >> 8),
                                   static_cast<uint8_t>(size)});
    };
    for (const Block &block : Blocks) {
        if (std::ssize(block.Data) > LargestBlock)
            Fail(block.Type == Picture ? "FLAC files can't hold pictures of 16 MB and more."
                                       : "FLAC files can't hold texts of 16 MB and more.");
        appendHeader(block.Type, std::ssize(block.Data));
        bytes.insert(bytes.end(), block.Data.begin(), block.Data.end());
    }
    while (room > 0) {
        int64_t size = room - HeaderSize;
        if (size > LargestBlock)
            size = LargestBlock - HeaderSize;   // leaves enough for another header
        appendHeader(Padding, size);
        bytes.resize(bytes.size() + size);
        room -= HeaderSize + size;
    }
    bytes[last] |= LastBlock;
    return bytes;
}

void FlacMetadata::Write()
{
    constexpr int64_t newPadding = 32768;
    const auto failToWrite = [] {
        throw std::runtime_error("The metadata of the FLAC file can't be written. " +
                                 GetLastErrorText().ToUTF8());
    };
    const int64_t space = audio_ - start_;
    const int64_t room = space - std::ssize(ToBytes(0));
    if (padding_ > 0 && (room == 0 || room >= HeaderSize)) {
        if (!ReplaceBytes(file_, start_, space, ToBytes(room)))
            failToWrite();
        return;
    }
    const XMem bytes = ToBytes(HeaderSize + (padding_ ? padding_ : newPadding));
    XMem before(start_);
    const bool replaced = ReplaceFile(file_, [&](XFile &output) {
        return file_.ReadAt(0, before.data(), before.size()) && file_.Seek(audio_) &&
               output.Write(before.data(), before.size()) && output.Write(bytes.data(), bytes.size()) &&
               CopyBytes(file_, output);
    });
    if (!replaced)
        failToWrite();
}
