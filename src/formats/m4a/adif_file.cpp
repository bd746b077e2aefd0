/*
 * Finds the audio of an ADIF file and builds the configuration its decoder needs. ReadHeader skips
 * a leading ID3v2 tag, walks the header bits and lets ReadProgram copy the channel description. It
 * must succeed before Next, which uses the offset it leaves and returns everything from there to
 * the end as one packet.
 */
#include "formats/m4a/adif_file.h"

#include "tags/id3/id3v2.h"

#include <algorithm>
#include <cstring>

namespace
{

class BitWriter
{
public:
    void Put(uint32_t value, size_t bits)
    {
        for (; bits > 0; --bits, ++count_) {
            if (count_ % 8 == 0)
                Bytes.push_back(0);
            Bytes.back() |= (value >> (bits - 1) & 1) << (7 - count_ % 8);
        }
    }
    XMem Bytes;

private:
    size_t count_ = 0;
};

}   // namespace

// Throws when the header is truncated.
bool ADIFFile::ReadHeader()
{
    constexpr size_t maxHeaderSize = 4096;
    const int64_t start = TagID3v2(input_).GetTagSize();
    XMem head(static_cast<size_t>(std::clamp<int64_t>(end_ - start, 0, maxHeaderSize)));
    if (head.size() < 4 || !input_.ReadAt(start, head.data(), head.size()) ||
        std::memcmp(head.data(), "ADIF", 4) != 0)
        return false;

    lib4pm::BitReader bits(head);
    bits.Read(32);
    for (int bytes = bits.Read(1) ? 9 : 0; bytes > 0; --bytes)
        bits.Read(8);   // copyright identification
    bits.Read(2);
    const bool isConstantRate = bits.Read(1) == 0;
    bits.Read(23);
    bits.Read(4);   // number of further programs, which are not supported; files have none in practice
    if (isConstantRate)
        bits.Read(20);
    ReadProgram(bits);
    const size_t comment = bits.BytesUsed();
    // The comment's length byte follows the last used byte. With 30 bytes used and a length of 5,
    // the audio starts 36 bytes after the tag.
    audioStart_ = start + static_cast<int64_t>(comment + 1 + (comment < head.size() ? head[comment] : 0));
    return true;
}

// Copies the program config element, which lists the channels, to an AudioSpecificConfig for the decoder.
void ADIFFile::ReadProgram(lib4pm::BitReader &bits)
{
    BitWriter configuration;
    const auto copy = [&](size_t count) {
        const uint32_t value = bits.Read(count);
        configuration.Put(value, count);
        return value;
    };
    const uint32_t tag = bits.Read(4), profile = bits.Read(2), rate = bits.Read(4);
    // The object type is one above the profile, so profile 1 becomes type 2.
    configuration.Put(profile + 1, 5);
    configuration.Put(rate, 4);
    configuration.Put(0, 4 + 3);   // channel configuration 0: a program config element follows
    configuration.Put(tag, 4);
    configuration.Put(profile, 2);
    configuration.Put(rate, 4);
    size_t bitsOfElements = 0;
    // Each pair holds the width of a count and the bits per counted element. Counts of 2, 0, 1 and
    // 1, then zeros, give 10 + 0 + 5 + 4 = 19 bits.
    for (const auto &[countBits, elementBits] : {std::pair{4, 5}, {4, 5}, {4, 5}, {2, 4}, {3, 4}, {4, 5}})
        bitsOfElements += copy(countBits) * elementBits;
    for (const size_t mixdown : {4, 4, 3})
        if (copy(1))
            copy(mixdown);
    for (; bitsOfElements > 0; --bitsOfElements)
        copy(1);
    // A whole byte is appended, so the unused bits of the last one stay zero as padding.
    configuration.Bytes.push_back(0);   // no comment
    configuration_ = std::move(configuration.Bytes);
}

bool ADIFFile::Next(XMem &packet)
{
    // A second call returns false until MoveTo(0) clears isRead_.
    if (isRead_ || audioStart_ >= end_)
        return false;
    isRead_ = true;
    packet.resize(static_cast<size_t>(end_ - audioStart_));
    if (!input_.ReadAt(audioStart_, packet.data(), packet.size()))
        throw lib4pm::exception("I/O error");
    return true;
}
