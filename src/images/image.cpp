/*
 * Creates and copies pictures, reads single colours, and connects XRaster with the codecs. Decode
 * chooses from a table by the given or detected format, decodes to a local picture and scales it
 * if it is still too large. Encode passes the picture on directly or, for formats without palette
 * support, as a copy with the palette removed. Both turn exceptions of the codecs into false and
 * an error text.
 */
#include "images/image.h"

#include "core/exceptions.h"
#include "images/codecs.h"
#include "images/image_info.h"

#include <algorithm>

namespace
{

using Format = XRaster::Format;

// Adapts decoders without a size limit to the signature of the table. Decode applies the limit
// afterwards.
template <auto Decode>
bool DecodeWhole(std::span<const uint8_t> file, uint32_t, XRaster &image)
{
    return Decode(file, image);
}

// Signature is compared if the format is to be detected, Type if the caller names it. A detected
// format without an entry, such as AVIF or HEIC, makes Decode return false.
constexpr struct {
    Format Type;
    XImageInfo::Format Signature;
    bool (*Decode)(std::span<const uint8_t>, uint32_t pixelLimit, XRaster &);
} Decoders[] = {
    {Format::JPEG, XImageInfo::JPEG, DecodeJPEG},
    {Format::PNG, XImageInfo::PNG, DecodePNG},
    {Format::GIF, XImageInfo::GIF, DecodeWhole<DecodeGIF>},
    {Format::BMP, XImageInfo::BMP, DecodeWhole<DecodeBMP>},
    {Format::WebP, XImageInfo::WebP, DecodeWebP},
    {Format::TIFF, XImageInfo::TIFF, DecodeWhole<DecodeTIFF>},
    {Format::ICO, XImageInfo::ICO, DecodeWhole<DecodeICO>},
    {Format::PCX, XImageInfo::PCX, DecodeWhole<DecodePCX>},
    {Format::SKA, XImageInfo::SKA, DecodeWhole<DecodeSKA>},
    {Format::TGA, XImageInfo::TGA, DecodeWhole<DecodeTGA>},
    {Format::WBMP, XImageInfo::WBMP, DecodeWhole<DecodeWBMP>},
};

XMem EncodeWithoutPalette(const XRaster &image, Format format, int quality)
{
    XMem file;
    if (format == Format::BMP)
        return EncodeBMP(image);
    if (format == Format::PCX)
        return EncodePCX(image);
    if (format == Format::WebP)
        return EncodeWebP(image, quality);
    if (format != Format::JPEG && format != Format::PNG)
        throw ImageError("Encode: Unknown format");
    // These two report failure by returning false. The exception takes it to Encode, which stores
    // the text.
    if (!(format == Format::PNG ? EncodeImageAsPng(image, file) : EncodeImageAsJpeg(image, file, quality)))
        throw ImageError("The image can't be encoded");
    return file;
}

}   // namespace

XRaster::XRaster(std::span<const uint8_t> file, uint32_t pixelLimit)
{
    // If the palette can't be removed, the picture is reset, so callers only have to check
    // IsValid.
    if (Decode(file, Format::Unknown, pixelLimit) && !RemovePalette())
        *this = XRaster();
}

XRaster XRaster::Copy() const
{
    XRaster copy;
    // Create resets all members, so the palette and the selection must be copied after it.
    if (IsValid() && copy.Create(width_, height_, channels_)) {
        std::copy_n(GetRow(0), GetRowSize() * height_, copy.GetRow(0));
        copy.Palette = Palette;
        copy.TransparentIndex = TransparentIndex;
        copy.SelectionCopyFrom(*this);
    }
    return copy;
}

bool XRaster::Decode(std::span<const uint8_t> file, Format format, uint32_t pixelLimit)
{
    const XImageInfo::Format signature = XImageInfo(file).Type;
    for (const auto &decoder : Decoders) {
        if (format == Format::Unknown ? decoder.Signature != signature : decoder.Type != format)
            continue;
        try {
            // A decoder that fails halfway leaves its remains here, not in this picture.
            XRaster image;
            const bool isDecoded = decoder.Decode(file, pixelLimit, image);
            // Decoders may ignore the limit or only come near it. Within returns the same size if
            // nothing is left to do, and the picture is moved without resampling.
            const auto [width, height] = RasterSize{image.width_, image.height_}.Within(pixelLimit);
            if (isDecoded && width == image.width_ && height == image.height_) {
                *this = std::move(image);
                return true;
            }
            if (isDecoded && image.Resample2(width, height, {.Destination = this}))
                return true;
        } catch (const KL::invalid_input &) {
            error_ = "The image file ends too early";
        } catch (const std::runtime_error &error) {   // also if a codec is missing
            error_ = error.what();
        }
    }
    // Replaces the message of a decoder that stopped because of the abort.
    if (IsCancelled())
        error_ = "Cancelled";
    return false;
}

// The file is assigned only when an encoder has returned its result, so an ImageError leaves the
// old content in place.
bool XRaster::Encode(XMem &file, Format format, int quality)
try {
    if (!IsValid())
        throw ImageError("There is no image");
    // These encoders get the palette too, so they must be chosen before it is removed.
    if (format == Format::TGA || format == Format::SKA || format == Format::WBMP)
        file = (format == Format::TGA ? EncodeTGA : format == Format::SKA ? EncodeSKA : EncodeWBMP)(*this);
    else if (Palette.empty())
        file = EncodeWithoutPalette(*this, format, quality);
    else if (XRaster plain = Copy(); plain.IsValid() && plain.RemovePalette())
        file = EncodeWithoutPalette(plain, format, quality);
    else
        throw ImageError("RASTER_MAX_MEMORY exceeded");
    return true;
} catch (const ImageError &error) {
    error_ = error.what();
    return false;
}

int XRaster::GetBitsPerPixel() const
{
    return channels_ > 1 ? 24 : Palette.size() == 2 ? 1 : Palette.size() == 16 ? 4 : 8;
}

// Entry i must be the grey level i. A palette of black and white is therefore not grey, since its
// entry 1 is 255. Without a palette, one channel is enough.
bool XRaster::IsGrayScale() const
{
    for (size_t i = 0; i < Palette.size(); ++i)
        if (std::ranges::count(Palette[i], i) != 3)
            return false;
    return channels_ == 1;
}

// The position isn't checked and must be inside the picture. Alpha is left out.
XRaster::Colour XRaster::GetPixelColor(uint32_t x, uint32_t y) const
{
    const uint8_t *const pixel = GetRow(y) + size_t{x} * static_cast<size_t>(channels_);
    return channels_ > 1 ? Colour{pixel[0], pixel[1], pixel[2]} : GetPaletteColor(*pixel);
}

XRaster::Colour XRaster::GetPaletteColor(uint8_t index) const
{
    if (Palette.empty())
        return {index, index, index};
    // An index beyond the palette gives black.
    return index < Palette.size() ? Palette[index] : Colour{};
}

bool XRaster::Create(uint32_t width, uint32_t height, int channels)
{
    *this = XRaster();
    const uint64_t count = uint64_t{width} * height;
    // Dividing the limit avoids an overflow of the product. With four channels, 8192 x 8192 pixels
    // are exactly 256 MB and still allowed.
    if (count == 0 || count > MaxBytes / static_cast<size_t>(channels)) {
        error_ = count ? "RASTER_MAX_MEMORY exceeded"
                       : "XRaster::Create : width and height must be greater than zero";
        return false;
    }
    // The system assigns cleared memory only when it is used. A small file that claims a huge size therefore
    // costs nothing.
    pixels_.reset(static_cast<uint8_t *>(std::calloc(count, static_cast<size_t>(channels))));
    if (!pixels_)
        return false;
    // The size is set only once there is memory, so a failed call leaves an invalid picture of
    // size 0.
    width_ = width;
    height_ = height;
    channels_ = channels;
    SelectionClear();
    return true;
}
