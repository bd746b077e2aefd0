// Truevision TGA 2.0. Colours are stored as BGR, and rows from bottom to top unless the descriptor says
// otherwise.

#include "images/codecs.h"
#include "images/file_bytes.h"

namespace
{

constexpr size_t HeaderSize = 18;
enum ImageType : uint8_t { Mapped = 1, TrueColour = 2, Grey = 3, RunLengthEncoded = 8 };
enum Descriptor { RightToLeft = 0x10, TopFirst = 0x20 };

// Converts a pixel or a palette entry to the channels of the image.
void ReadPixel(const FileBytes &stored, uint8_t *pixel, int channels)
{
    // Two bytes hold five bits for each colour, with red in bits 10 to 14. The shift by 3 scales
    // them to a byte and the cast drops the higher colours: 0x7C00 gives 248, 0, 0. Bit 15 is
    // ignored, and three channels are written whatever the argument says.
    if (stored.Size() == 2) {
        for (int i = 0; i < 3; ++i)
            pixel[i] = static_cast<uint8_t>(stored.Little(0, 2) >> (10 - 5 * i) << 3);
        return;
    }
    // Copying only the wanted channels drops the fourth byte of a 32-bit palette entry.
    std::copy_n(stored.begin(), channels, pixel);
    if (channels > 1)
        std::swap(pixel[0], pixel[2]);
}

// Packets may continue in the next row. Returns false if the work was cancelled.
bool ReadPixels(const FileBytes &data, size_t pixelSize, bool isPacked, XRaster &image)
{
    const int channels = image.GetChannels();
    uint8_t *pixel = image.GetRow(0);
    const size_t width = image.GetWidth();
    size_t at = 0, rowsLeft = 0;
    for (size_t left = width * image.GetHeight(); left > 0;) {
        // Cancellation is polled only when the number of whole rows left has changed, not for each
        // packet.
        if (rowsLeft != left / width && IsCancelled())
            return false;
        rowsLeft = left / width;
        const uint8_t packet = isPacked ? data[at++] : 0;
        const bool isRun = packet & 0x80;
        // A packet holds one pixel more than its low seven bits say, so 0x82 is a run of 3. The
        // limit to the pixels left keeps the last packet from writing past the image. Unpacked
        // data is treated as one packet for each row.
        const size_t count = std::min<size_t>(isPacked ? (packet & 0x7F) + 1 : width, left);
        // A run reads the same stored pixel each time, while other packets move on by pixelSize.
        for (size_t i = 0; i < count; ++i, pixel += channels)
            ReadPixel(data.Part(at + (isRun ? 0 : i * pixelSize), pixelSize), pixel, channels);
        at += (isRun ? 1 : count) * pixelSize;
        left -= count;
    }
    return true;
}

bool IsColourDepth(uint32_t bits)
{
    return bits == 15 || bits == 16 || bits == 24 || bits == 32;
}

}   // namespace

RasterSize MeasureTGA(const FileBytes &file)
{
    if (file.Size() < HeaderSize)
        throw ImageError("Not a TGA");
    // Clearing the bit for run-length encoding maps types 9 to 11 to 1 to 3, so both kinds share
    // the checks below.
    const int type = file[2] & ~RunLengthEncoded;
    if (type < Mapped || type > Grey || file[1] > 1 || (type == Mapped && file[1] == 0))
        throw ImageError("Unknown TGA image type");
    const uint32_t firstEntry = file.Little(3, 2), entries = file[1] ? file.Little(5, 2) : 0;
    const RasterSize size = {file.Little(12, 2), file.Little(14, 2)};
    const uint32_t depth = file[16];
    // The limit of 256 lets DecodeTGA write each entry into its palette of 256 colours. Rejecting
    // a width of zero also matters to ReadPixels, which divides by it.
    if (!size.Width || !size.Height || (entries && (firstEntry + entries > 256 || !IsColourDepth(file[7]))) ||
        (depth != 8 && !IsColourDepth(depth)))
        throw ImageError("bad TGA header");
    return size;
}

bool DecodeTGA(std::span<const uint8_t> bytes, XRaster &image)
try {
    const FileBytes file(bytes);
    const auto [width, height] = MeasureTGA(file);
    const int type = file[2] & ~RunLengthEncoded;
    const uint32_t firstEntry = file.Little(3, 2), entries = file[1] ? file.Little(5, 2) : 0,
                   depth = file[16];

    // Rounding up gives 15-bit pixels two bytes.
    const size_t entrySize = (file[7] + 7u) / 8, pixelSize = (depth + 7) / 8;
    // The map follows the header and a field of file[0] bytes, and the pixels follow the map.
    const FileBytes map = file.From(HeaderSize + file[0]), data = map.From(entries * entrySize);
    const bool isPacked = file[2] & RunLengthEncoded;
    // This is an upper bound, checked before Create reserves memory: a packet yields at most 128
    // pixels from one stored pixel. With 1000 bytes of 3-byte pixels, up to 333 pixels pass
    // unpacked and 42624 packed.
    if (uint64_t{width} * height > data.Size() / pixelSize * (isPacked ? 128 : 1))
        throw ImageError("corrupted TGA");
    if (!image.Create(width, height, depth == 8 ? 1 : depth == 32 ? 4 : 3))
        throw ImageError("TGA Create failed");
    if (depth == 8 && type != Grey) {
        image.Palette.resize(256);
        // Stored entries start at colour firstEntry, not at 0.
        for (size_t i = 0; i < entries; ++i)
            ReadPixel(map.Part(i * entrySize, entrySize), image.Palette[firstEntry + i].data(), 3);
    }
    // A cancelled read ends the chain before the image is turned. Without TopFirst the first
    // stored row is the lowest, so the image is flipped.
    return ReadPixels(data, pixelSize, isPacked, image) && (file[17] & TopFirst || image.FlipVertical()) &&
           (!(file[17] & RightToLeft) || image.MirrorHorizontal());
} catch (const KL::invalid_input &) {
    // The try block spans the whole function, so invalid_input from any step reaches the caller as
    // ImageError.
    throw ImageError("corrupted TGA");
}

XMem EncodeTGA(const XRaster &image)
{
    if (image.GetBitsPerPixel() < 8)
        throw ImageError("Bit depth must be 8 or 24");
    if (std::max(image.GetWidth(), image.GetHeight()) > 0xFFFF)
        throw ImageError("The image is too large for TGA");
    const auto channels = static_cast<uint8_t>(image.GetChannels());
    const bool isMapped = channels == 1;
    XMem file = {0, isMapped, isMapped ? Mapped : TrueColour, 0, 0};
    AppendLittleEndian(file, isMapped ? 256 : 0, 2);
    file.insert(file.end(), {static_cast<uint8_t>(isMapped ? 24 : 0), 0, 0, 0, 0});
    AppendLittleEndian(file, image.GetWidth(), 2);
    AppendLittleEndian(file, image.GetHeight(), 2);
    // The zero descriptor announces rows from bottom to top, which is why the loop below starts
    // with the last row.
    file.insert(file.end(), {static_cast<uint8_t>(8 * channels), 0});
    for (size_t i = 0; isMapped && i < 256; ++i) {
        const XRaster::Colour entry = image.GetPaletteColor(static_cast<uint8_t>(i));
        // Reading the colour backwards turns RGB into BGR.
        file.insert(file.end(), entry.rbegin(), entry.rend());
    }
    for (uint32_t y = image.GetHeight(); y-- > 0;) {
        // The insertion may move the buffer, so the iterator it returns is used to find the new
        // row. Swapping there leaves the image itself unchanged.
        const auto row = file.insert(file.end(), image.GetRow(y), image.GetRow(y) + image.GetRowSize());
        for (auto pixel = row; !isMapped && pixel != file.end(); pixel += channels)
            std::swap(pixel[0], pixel[2]);
    }
    return file;
}
