#include "formats/external/frame_check.h"

#include "core/byte_order.h"
#include "core/text/text_tools.h"
#include "formats/external/buffered_file.h"
#include "tags/id3/frames.h"

#include <array>

namespace
{

using Bytes = std::span<const uint8_t>;

constexpr size_t HeaderSize = 16;

// These functions return the size of the frame that begins with the given bytes, or 0 if they are no header.

// ETSI TS 102 366, 4.4.1 and E.2.3.1.
size_t SizeOfAC3(Bytes bytes)
{
    if (bytes[0] != 0x0B || bytes[1] != 0x77)
        return 0;
    constexpr uint8_t maxIdOfAC3 = 10;
    if (bytes[5] >> 3 > maxIdOfAC3)
        return (size_t{ReadBigEndian(&bytes[2], 2)} % 2048 + 1) * 2;
    const size_t rate = bytes[4] >> 6, code = bytes[4] & 0x3F;
    if (rate == 3 || code / 2 >= std::size(AC3BitRates))
        return 0;
    const auto kbit = static_cast<size_t>(AC3BitRates[code / 2]);
    return 2 * (rate == 0 ? kbit * 2 : rate == 2 ? kbit * 3 : kbit * 320 / 147 + code % 2);
}

uint64_t Bits(Bytes bytes, size_t offset, size_t count)
{
    return ReadBigEndian<uint64_t>(&bytes[offset / 8]) << offset % 8 >> (64 - count);
}

// ETSI TS 102 114, 5.3.1 and 7.4.1. Some files have the bytes of each word exchanged, or only 14 bits in it.
size_t SizeOfDTS(Bytes bytes)
{
    constexpr uint64_t core = 0x7FFE8001, extension = 0x64582025, packedCore = 0x1FFFE800;
    std::array<uint8_t, HeaderSize> words;
    std::ranges::copy(bytes.first(HeaderSize), words.begin());
    if (words[0] == 0xFE || words[0] == 0xFF || words[0] == 0x58)
        for (size_t i = 0; i < HeaderSize; i += 2)
            std::swap(words[i], words[i + 1]);
    const uint64_t sync = Bits(words, 0, 32);
    if (sync == core)
        return Bits(words, 46, 14) + 1;
    if (sync == packedCore)   // the size crosses a word
        return ((Bits(words, 54, 10) << 4 | Bits(words, 66, 4)) + 1) * 8 / 7;
    if (sync != extension)
        return 0;
    const bool isLong = Bits(words, 42, 1);
    return (isLong ? Bits(words, 55, 20) : Bits(words, 51, 16)) + 1;
}

// RFC 4867, 5.3. The bit 0x04 is 0 in frames that a recorder has marked as damaged.
size_t SizeOfAMR(Bytes bytes, std::span<const uint8_t, 16> sizes)
{
    constexpr uint8_t constantBits = 0x87, isIntact = 0x04;
    return (bytes[0] & constantBits) == isIntact ? sizes[bytes[0] >> 3 & 15] : 0;
}

size_t SizeOfNarrowAMR(Bytes bytes)
{
    constexpr uint8_t sizes[16] = {13, 14, 16, 18, 20, 21, 27, 32, 6, 0, 0, 0, 0, 0, 0, 1};
    return SizeOfAMR(bytes, sizes);
}

size_t SizeOfWideAMR(Bytes bytes)
{
    constexpr uint8_t sizes[16] = {18, 24, 33, 37, 41, 47, 51, 59, 61, 6, 0, 0, 0, 0, 1, 1};
    return SizeOfAMR(bytes, sizes);
}

struct Format {
    size_t (*SizeOf)(Bytes frame) = nullptr;
    int64_t Start = 0;        // of the first frame
    int FirstPauseType = 0;   // of AMR: frames of this type and of higher ones have no speech
};

Format IdentifyFormat(Bytes start)
{
    constexpr std::string_view narrow = "#!AMR\n", wide = "#!AMR-WB\n";
    if (AsText(start).starts_with(wide))
        return {SizeOfWideAMR, std::ssize(wide), 9};
    if (AsText(start).starts_with(narrow))
        return {SizeOfNarrowAMR, std::ssize(narrow), 8};
    for (const auto sizeOf : {SizeOfAC3, SizeOfDTS})
        if (sizeOf(start) > 0)
            return {sizeOf};
    return {};
}

// Passes the frames to a function until it returns false. Returns false if there is anything else before the
// end.
template <class Function>
bool VisitFrames(XMediaFile &file, int64_t end, const Function &visit)
{
    BufferedFile input(file);
    std::array<uint8_t, HeaderSize> header = {};
    const auto read = [&](int64_t offset) {
        header = {};   // the last frame may be shorter than the header
        std::ranges::copy(input.At(offset, HeaderSize), header.begin());
        return Bytes(header);
    };
    const auto start = static_cast<int64_t>(id3parser::tagSize(read(0)));
    const Format format = IdentifyFormat(read(start));
    if (!format.SizeOf)
        return true;
    int64_t position = start + format.Start;
    while (position < end) {
        const Bytes frame = read(position);
        const size_t size = format.SizeOf(frame);
        if (size == 0)
            return false;
        if (!visit(format, frame))
            return true;
        position += static_cast<int64_t>(size);
    }
    return position <= end;
}

}   // namespace

bool HasDamagedFrames(XMediaFile &file, int64_t end)
{
    return !VisitFrames(file, end, [](const Format &, Bytes) { return true; });
}

int64_t LengthWithPauses(XMediaFile &file, int64_t end)
{
    constexpr int64_t frameMs = 20;
    int64_t length = 0;
    bool hasPauses = false;
    // Damage is reported by the function above.
    (void)VisitFrames(file, end, [&](const Format &format, Bytes frame) {
        const bool isAMR = format.FirstPauseType > 0;
        length += frameMs;
        hasPauses = hasPauses || (isAMR && (frame[0] >> 3 & 15) >= format.FirstPauseType);
        return isAMR;
    });
    return hasPauses ? length : 0;
}
