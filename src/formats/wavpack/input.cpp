/*
 * Lets the WavPack library read from an XMediaFile through callbacks, and examines files by
 * walking their block headers without a library context. A block starts with "wvpk" and a size
 * that leaves out the first 8 bytes, so the walk advances by ckSize + 8. CountFrames and
 * CheckStart both begin at the block that FindFirstBlock finds, since other data may come first.
 */
#include "formats/wavpack/input.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

static XMediaFile &File(void *id)
{
    return *static_cast<XMediaFile *>(id);
}

// Follows the convention of fseek, which the library expects: 0 for success, -1 for failure.
static int SeekRelative(void *id, int64_t delta, int mode)
{
    using enum XFile::Where;
    return File(id).Seek(delta, mode == SEEK_SET ? Start : mode == SEEK_END ? End : Current) ? 0 : -1;
}

// Files are only read here, so writing yields 0 bytes and truncating fails. Closing does nothing,
// because the caller owns the files and closes them after the context is gone.
static WavpackStreamReader64 Reader = {
    .read_bytes = [](void *id, void *data, int32_t count) -> int32_t {
        return static_cast<int32_t>(File(id).Read(data, static_cast<size_t>(count)));
    },
    .write_bytes = [](void *, void *, int32_t) -> int32_t { return 0; },
    .get_pos = [](void *id) -> int64_t { return File(id).Tell(); },
    .set_pos_abs = [](void *id, int64_t position) { return File(id).Seek(position) ? 0 : -1; },
    .set_pos_rel = SeekRelative,
    .push_back_byte = [](void *id, int byte) { return File(id).StepBack() ? byte : EOF; },
    .get_length = [](void *id) -> int64_t { return File(id).GetSize(); },
    .can_seek = [](void *id) -> int { return File(id).CanSeek(); },
    .truncate_here = [](void *) { return -1; },
    .close = [](void *) { return 0; },
};

WavPackContext OpenWavPack(XMediaFile &input, XMediaFile &correction, int flags, XStr &error)
{
    char message[80] = "";
    // The library reads the first byte and puts it back. This call lets a stream that can't seek buffer that
    // byte.
    if (char first; !input.CanSeek())
        input.ReadAt(0, &first, 1);
    if (correction.IsOpen())
        flags |= OPEN_WVC;
    WavPackContext context(WavpackOpenFileInputEx64(
        &Reader, &input, correction.IsOpen() ? &correction : nullptr, message, flags, 0));
    error = XStr::FromUTF8(message);
    return context;
}

int64_t SkipBlocksWithoutAudio(XMediaFile &input, int64_t offset)
{
    WavpackHeader header;
    // A stream that can't seek keeps its offset. A block that is only a header of 32 bytes has a
    // ckSize of 24, so the offset advances by 32.
    while (input.CanSeek() && input.ReadAt(offset, &header, sizeof header) &&
           std::memcmp(header.ckID, "wvpk", 4) == 0 && header.block_samples == 0)
        offset += int64_t{header.ckSize} + 8;
    return offset;
}

// Returns the offset of the first block, which other data may precede.
static int64_t FindFirstBlock(XMediaFile &input)
{
    constexpr int64_t maxOffset = 1 << 20;   // the library does not search further
    std::string bytes(4, 0);
    // The usual case needs just four bytes; only otherwise is up to 1 MB read and searched.
    if (input.ReadAt(0, bytes.data(), bytes.size()) && bytes == "wvpk")
        return 0;
    bytes.resize(static_cast<size_t>(std::min(input.GetSize(), maxOffset)));
    const size_t found = input.ReadAt(0, bytes.data(), bytes.size()) ? bytes.find("wvpk") : bytes.npos;
    // If nothing is found, the callers start at 0 and fail there on the missing block.
    return found == bytes.npos ? 0 : static_cast<int64_t>(found);
}

int64_t CountFrames(XMediaFile &input)
{
    // Takes the range from the first to the last frame instead of adding up blocks, since the
    // blocks of a multichannel file repeat the same frames. Blocks that start at 1000 and end at
    // 5000 give 4000 frames; without audio the result is 0.
    int64_t first = -1, end = 0;
    WavpackHeader header;
    for (int64_t offset = FindFirstBlock(input);
         input.ReadAt(offset, &header, sizeof header) && std::memcmp(header.ckID, "wvpk", 4) == 0;
         offset += int64_t{header.ckSize} + 8) {
        const int64_t start = GET_BLOCK_INDEX(header);
        if (header.block_samples == 0)
            continue;
        // A start before the end is normal for further channels of the same frames, but these
        // blocks lack INITIAL_BLOCK.
        if (start < end && (header.flags & INITIAL_BLOCK))
            break;   // another file was appended
        first = first < 0 ? start : first;
        end = start + header.block_samples;
    }
    return end - std::max<int64_t>(first, 0);
}

WavPackStart CheckStart(XMediaFile &input)
{
    constexpr uint32_t maxBlockSize = 1 << 20;
    int64_t offset = SkipBlocksWithoutAudio(input, FindFirstBlock(input));
    WavpackHeader header;
    do {   // the channels of the first samples may be in several blocks
        // The limit keeps a damaged size field from causing a huge allocation.
        if (!input.ReadAt(offset, &header, sizeof header) || header.ckSize > maxBlockSize)
            return WavPackStart::Damaged;
        XMem block(header.ckSize + 8);
        // The size must at least cover the header, which the library reads from this buffer. The
        // second argument asks it to check the checksum too.
        if (block.size() < sizeof header || !input.ReadAt(offset, block.data(), block.size()) ||
            !WavpackVerifySingleBlock(block.data(), true))
            return WavPackStart::Damaged;
        offset += std::ssize(block);
    } while (!(header.flags & FINAL_BLOCK));
    // Intact blocks that don't start at frame 0 mean that the beginning of the audio is gone.
    return GET_BLOCK_INDEX(header) == 0 ? WavPackStart::Intact : WavPackStart::Missing;
}
