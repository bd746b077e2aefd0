/*
 * Detects the format and size of a picture from its header, without decoding pixels. The
 * constructor tries the measuring functions in the order of a table, and the first that returns a
 * size without a zero wins. A function rejects a file by returning 0 x 0 or by reading past its
 * end, which MeasureOrNothing treats alike.
 */
#include "images/image_info.h"

#include "images/codecs.h"
#include "images/file_bytes.h"

namespace
{

using namespace std::string_view_literals;

RasterSize MeasureJPEG(const FileBytes &file)
{
    if (!file.Has("\xFF\xD8\xFF"))
        return {};
    // Walks from segment to segment after the two-byte start mark. The position grows in each
    // round, so a file without a frame header ends in a return or an exception.
    for (size_t at = 2;;) {
        const uint8_t marker = file[at + 1];
        if (file[at] != 0xFF || marker == 0xFF || marker == 0) {   // fill bytes between segments
            ++at;
            continue;
        }
        // These three lie in the range of the frame headers but don't contain a size.
        const bool isTable = marker == 0xC4 || marker == 0xC8 || marker == 0xCC;
        // The marker, the segment length and one byte of precision come first, then the height
        // before the width.
        if (marker >= 0xC0 && marker <= 0xCF && !isTable)
            return {file.Big(at + 7, 2), file.Big(at + 5, 2)};
        // The end of the picture or the start of its data: no frame header came before it.
        if (marker == 0xD9 || marker == 0xDA)
            return {};
        const bool standsAlone = marker == 0x01 || (marker >= 0xD0 && marker <= 0xD8);
        // The length counts its own two bytes but not the marker, so a length of 16 moves on by
        // 18.
        at += 2 + (standsAlone ? 0 : file.Big(at + 2, 2));
    }
}

RasterSize MeasurePNG(const FileBytes &file)
{
    if (!file.Has("\x89PNG\r\n\x1A\n") || !file.Has("IHDR", 12))
        return {};
    return {file.Big(16, 4), file.Big(20, 4)};
}

RasterSize MeasureGIF(const FileBytes &file)
{
    if (!file.Has("GIF87a") && !file.Has("GIF89a"))
        return {};
    return {file.Little(6, 2), file.Little(8, 2)};
}

RasterSize MeasureBMP(const FileBytes &file)
{
    if (!file.Has("BM"))
        return {};
    const uint32_t headerSize = file.Little(14, 4);
    // The oldest header has sizes of 16 bits, the later ones 32.
    if (headerSize == 12)
        return {file.Little(18, 2), file.Little(20, 2)};
    if (headerSize < 16 || headerSize > 124)
        return {};
    const uint32_t height = file.Little(22, 4);
    const bool isTopFirst = height >> 31;   // a negative height
    // Negating the unsigned value gives the absolute height: 0xFFFFFFF6 becomes 10.
    return {file.Little(18, 4), isTopFirst ? -height : height};
}

RasterSize MeasureWebP(const FileBytes &file)
{
    if (!file.Has("RIFF") || !file.Has("WEBP", 8))
        return {};
    // Sizes are stored less one in three bytes: 1F 03 00 is 799 and means 800.
    if (file.Has("VP8X", 12))
        return {file.Little(24, 3) + 1, file.Little(27, 3) + 1};
    if (file.Has("VP8L", 12) && file[20] == 0x2F) {
        // Two sizes of 14 bits, each less one, share these four bytes, with the width in the
        // lowest bits.
        const uint32_t sizes = file.Little(21, 4);
        return {(sizes & 0x3FFF) + 1, (sizes >> 14 & 0x3FFF) + 1};
    }
    // The top two bits of each field are a scaling hint and not part of the size.
    if (file.Has("VP8 ", 12) && file.Has("\x9D\x01\x2A", 23))
        return {file.Little(26, 2) & 0x3FFF, file.Little(28, 2) & 0x3FFF};
    return {};
}

RasterSize MeasureICO(const FileBytes &file)
{
    // The suffix sv keeps the zero bytes; a plain literal would end at the first one.
    if (!file.Has("\0\0\1\0"sv) || file.Little(4, 2) == 0)
        return {};
    // The four-byte signature is not reliable. The first picture must also be inside the file.
    file.Part(file.Little(18, 4), file.Little(14, 4));
    // A side has only one byte, in which 0 stands for 256.
    const auto side = [&](size_t at) { return file[at] == 0 ? 256u : file[at]; };
    return {side(6), side(7)};
}

// Removes the first box from the data and returns it, with the type at offset 4 and the content at offset 8.
FileBytes TakeBox(FileBytes &boxes)
{
    // Taking at least the 8 bytes of the header guarantees progress, even if the stored size is 0,
    // and lets callers skip the header.
    const FileBytes box = boxes.Part(0, std::max(8u, boxes.Big(0, 4)));
    boxes = boxes.From(box.Size());
    return box;
}

// Works on its own copy of the view, so the caller's position doesn't move. If the type is
// missing, TakeBox finally throws on the empty rest.
FileBytes ContentOfBox(FileBytes boxes, std::string_view type)
{
    for (;;) {
        if (const FileBytes box = TakeBox(boxes); box.Has(type, 4))
            return box.From(8);
    }
}

// The file contains the sizes of the picture, its tiles and its thumbnails. The largest is that of the
// picture.
RasterSize MeasureHEIF(const FileBytes &file)
{
    // Four bytes of version and flags precede the boxes inside this one.
    const FileBytes meta = ContentOfBox(file, "meta").From(4);
    FileBytes properties = ContentOfBox(ContentOfBox(meta, "iprp"), "ipco");
    RasterSize largest;
    while (properties.Size() > 0) {
        const FileBytes box = TakeBox(properties);
        // The width follows the box header and four bytes of version and flags. Only widths are
        // compared, so a tile of 512 doesn't replace a picture of 4032.
        if (box.Has("ispe", 4) && box.Big(12, 4) > largest.Width)
            largest = {box.Big(12, 4), box.Big(16, 4)};
    }
    return largest;
}

RasterSize MeasureAVIF(const FileBytes &file)
{
    return file.Has("ftypavif", 4) || file.Has("ftypavis", 4) ? MeasureHEIF(file) : RasterSize();
}

RasterSize MeasureHEIC(const FileBytes &file)
{
    // The shorter text matches several brands that start with these letters, such as heic and
    // heix.
    return file.Has("ftyphei", 4) || file.Has("ftypmif1", 4) ? MeasureHEIF(file) : RasterSize();
}

// The last formats have no signature, so their headers are checked more strictly.
constexpr struct {
    XImageInfo::Format Type;
    const char *Name;
    const char *MimeType;
    const char *Extension;
    RasterSize (*Measure)(const FileBytes &file);
} Formats[] = {
    {XImageInfo::JPEG, "JPEG", "image/jpeg", "jpg", MeasureJPEG},
    {XImageInfo::PNG, "PNG", "image/png", "png", MeasurePNG},
    {XImageInfo::GIF, "GIF", "image/gif", "gif", MeasureGIF},
    {XImageInfo::BMP, "BMP", "image/bmp", "bmp", MeasureBMP},
    {XImageInfo::WebP, "WebP", "image/webp", "webp", MeasureWebP},
    {XImageInfo::TIFF, "TIFF", "image/tiff", "tif", MeasureTIFF},
    {XImageInfo::ICO, "ICO", "image/x-icon", "ico", MeasureICO},
    {XImageInfo::AVIF, "AVIF", "image/avif", "avif", MeasureAVIF},
    {XImageInfo::HEIC, "HEIC", "image/heic", "heic", MeasureHEIC},
    {XImageInfo::PCX, "PCX", "image/x-pcx", "pcx", MeasurePCX},
    {XImageInfo::SKA, "SKA", "image/x-ska", "ska", MeasureSKA},
    {XImageInfo::TGA, "TGA", "image/x-tga", "tga", MeasureTGA},
    {XImageInfo::WBMP, "WBMP", "image/vnd.wap.wbmp", "wbmp", MeasureWBMP},
};

RasterSize MeasureOrNothing(RasterSize (*measure)(const FileBytes &), const FileBytes &file)
{
    try {
        return measure(file);
    } catch (const KL::invalid_input &) {
        // A short file may still match a later format, so this must not end the search.
        return {};   // truncated
    } catch (const ImageError &) {
        return {};
    }
}

}   // namespace

XImageInfo::XImageInfo(std::span<const uint8_t> bytes)
{
    for (const auto &format : Formats) {
        const RasterSize size = MeasureOrNothing(format.Measure, FileBytes(bytes));
        if (size.Width == 0 || size.Height == 0)
            continue;
        Type = format.Type;
        Name = format.Name;
        MimeType = format.MimeType;
        Extension = format.Extension;
        Width = size.Width;
        Height = size.Height;
        return;
    }
}
