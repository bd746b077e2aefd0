/*
 * Decodes the first frame of a GIF file to a picture with a palette. DecodeGIF creates the picture
 * in the size of the file and walks over the extensions to the first frame. DecodeFrame then joins
 * the data blocks, unpacks them and copies the rows to their place. The reading functions share
 * the position at and move it past what they read, so they must be called in file order.
 */
#include "images/codecs.h"
#include "images/file_bytes.h"

#include <array>
#include <bit>

namespace
{

// The data is stored in blocks of up to 255 bytes, each after its length. An empty block marks the end.
XMem ReadBlocks(const FileBytes &file, size_t &at)
{
    XMem data;
    // Without an empty block, reading the next length throws at the end of the file, so the loop
    // ends in any case.
    while (const uint8_t size = file[at++]) {
        const FileBytes block = file.Part(at, size);
        data.insert(data.end(), block.begin(), block.end());
        at += size;
    }
    return data;
}

// Without the top flag bit, the palette stays as it is: a frame without its own colours keeps
// those of the file. The low three bits give the number of entries, so 7 means 2 << 7 = 256.
void ReadPalette(const FileBytes &file, size_t &at, uint8_t flags, std::vector<XRaster::Colour> &palette)
{
    if (!(flags & 0x80))
        return;
    palette.clear();
    for (size_t i = 0; i < size_t{2} << (flags & 7); ++i, at += 3)
        palette.push_back({file[at], file[at + 1], file[at + 2]});
}

// Decompresses LZW data. A code represents one colour, or a previous sequence: the colours of an earlier code
// and the one after them.
XMem Unpack(const FileBytes &data, int colourBits, size_t count)
{
    // A sequence is a range of the colours already written, so no entry needs its own copy.
    struct Run {
        size_t Start;
        size_t Length;
    };
    std::array<Run, 4096> runs;
    const size_t clear = size_t{1} << colourBits;
    size_t next = clear + 2;
    Run last = {};
    XMem colours;
    for (size_t bit = 0; colours.size() < count;) {
        // The code can be next itself, whose entry is added below before it is used. So next = 511
        // still takes 9 bits and 512 takes 10. A full table stays at 12.
        const size_t codeBits = std::min<size_t>(std::bit_width(next), 12);
        const size_t bytes = (bit % 8 + codeBits + 7) / 8;
        // For bit 9 and 9 code bits, this reads two bytes from offset 1, shifts by 1 and keeps 9
        // bits.
        const size_t code = data.Little(bit / 8, bytes) >> bit % 8 & ((size_t{1} << codeBits) - 1);
        bit += codeBits;
        if (code == clear) {
            next = clear + 2;
            last = {};
            continue;
        }
        // The extra colour is the first one of the current code, which is written right behind the
        // last run. With 2 colour bits, the codes 1 and 6 add run 6 as {0, 2} before its second
        // colour exists, and give 1 1 1.
        if (last.Length > 0 && next < runs.size())
            runs[next++] = {last.Start, last.Length + 1};
        if (code == clear + 1 || code >= next)
            throw KL::invalid_input();
        const Run run = code < clear ? Run{0, 1} : runs[code];
        last = {colours.size(), run.Length};
        // Copies one colour at a time, because a run can include colours that this loop has just
        // written.
        for (size_t i = 0; i < run.Length; ++i)
            colours.push_back(code < clear ? static_cast<uint8_t>(code) : colours[run.Start + i]);
    }
    return colours;
}

// For 8 rows, the interlaced passes give 0, then 4, then 2 and 6, then 1, 3, 5 and 7.
struct RowOrder {
    uint32_t First, Step;
};
constexpr RowOrder Interlaced[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}}, Plain[] = {{0, 1}};

// Makes the whole picture transparent, since a frame can be smaller. If no index is free for that, it gets
// the background colour.
void Clear(XRaster &image, uint8_t background)
{
    // The first index after the palette is free. DecodeFrame extends the palette only after this
    // call; otherwise no index would be left.
    if (image.TransparentIndex < 0 && image.Palette.size() < 256)
        image.TransparentIndex = static_cast<int>(image.Palette.size());
    const auto index = image.TransparentIndex < 0 ? background : static_cast<uint8_t>(image.TransparentIndex);
    std::fill(image.GetRow(0), image.GetRow(image.GetHeight()), index);
}

// The image has the size of the file, its palette and the transparent index.
bool DecodeFrame(const FileBytes &file, size_t at, XRaster &image)
{
    const uint32_t left = file.Little(at, 2), top = file.Little(at + 2, 2);
    const uint32_t width = file.Little(at + 4, 2), height = file.Little(at + 6, 2);
    const uint8_t flags = file[at + 8];
    at += 9;
    ReadPalette(file, at, flags, image.Palette);
    const int colourBits = file[at++];
    if (colourBits < 2 || colourBits > 8 || width == 0 || height == 0 || left + width > image.GetWidth() ||
        top + height > image.GetHeight())
        return false;
    const XMem colours = Unpack(FileBytes(ReadBlocks(file, at)), colourBits, size_t{width} * height);

    if (width < image.GetWidth() || height < image.GetHeight())
        Clear(image, file[11]);
    // Any byte is now a valid index, including the one that Clear may have added.
    image.Palette.resize(256);
    auto colour = colours.begin();
    const std::span<const RowOrder> passes = flags & 0x40 ? std::span<const RowOrder>(Interlaced) : Plain;
    for (const auto &pass : passes)
        for (uint32_t y = pass.First; y < height; y += pass.Step, colour += width)
            std::copy_n(colour, width, image.GetRow(top + y) + left);
    return true;
}

}   // namespace

bool DecodeGIF(std::span<const uint8_t> bytes, XRaster &image)
{
    const FileBytes file(bytes);
    if (!image.Create(file.Little(6, 2), file.Little(8, 2), 1))
        return false;
    size_t at = 13;
    ReadPalette(file, at, file[10], image.Palette);
    for (;;) {
        const uint8_t mark = file[at++];
        if (mark == 0x2C)
            return DecodeFrame(file, at, image);
        if (mark != 0x21)
            return false;
        const bool isGraphicControl = file[at++] == 0xF9;
        const XMem extension = ReadBlocks(file, at);
        // The lowest bit tells whether the fourth byte is a transparent index. Other extensions
        // are read only to get past them.
        if (isGraphicControl && extension.size() >= 4 && extension[0] & 1)
            image.TransparentIndex = extension[3];
    }
}
