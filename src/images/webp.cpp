/*
 * Converts between WebP files and images with libwebp. Decoding scales the picture to the pixel
 * limit and writes straight into the memory of the image. An animation is first rebuilt as a still
 * file by FirstFrame and then decoded by a second call. Encoding likewise calls itself again for
 * images with one channel, after raising them to full colours.
 */
#include "images/codecs.h"
#include "images/file_bytes.h"

#include <webp/decode.h>
#include <webp/encode.h>

// The library decodes no animations. Returns a file that contains only the first picture.
static XMem FirstFrame(const FileBytes &file)
{
    constexpr size_t frameHeaderSize = 16;
    // The chunks start after "RIFF", the file size and "WEBP".
    size_t at = 12;
    while (!file.Has("ANMF", at)) {
        const size_t size = file.Little(at + 4, 4);
        // Chunks are padded to an even length, so one with 5 bytes of data takes 8 + 5 + 1 = 14.
        at += 8 + size + size % 2;
    }
    // A frame stores its width and height in the same six-byte form as the VP8X chunk, so they are
    // copied unchanged. The result has the size of the frame, not of the canvas.
    const FileBytes frame = file.Part(at + 8, file.Little(at + 4, 4)), size = frame.Part(6, 6);
    const FileBytes chunks = frame.From(frameHeaderSize);
    constexpr uint8_t mayHaveAlpha = 0x10;
    // The VP8X data is 10 bytes long: four here and the six of the size. The animation flag stays
    // clear, so DecodeWebP calls itself only once.
    XMem still = {'W', 'E', 'B', 'P', 'V', 'P', '8', 'X', 10, 0, 0, 0, mayHaveAlpha, 0, 0, 0};
    still.insert(still.end(), size.begin(), size.end());
    still.insert(still.end(), chunks.begin(), chunks.end());
    XMem result = {'R', 'I', 'F', 'F'};
    // The RIFF size counts only what follows it.
    AppendLittleEndian(result, still.size(), 4);
    result.insert(result.end(), still.begin(), still.end());
    return result;
}

bool DecodeWebP(std::span<const uint8_t> file, uint32_t pixelLimit, XRaster &image)
{
    WebPDecoderConfig config;
    constexpr size_t maxFileSize = 64 << 20;
    if (file.size() > maxFileSize || !WebPInitDecoderConfig(&config) ||
        WebPGetFeatures(file.data(), file.size(), &config.input) != VP8_STATUS_OK)
        return false;
    if (config.input.has_animation)
        return DecodeWebP(FirstFrame(FileBytes(file)), pixelLimit, image);
    const RasterSize whole = {static_cast<uint32_t>(config.input.width),
                              static_cast<uint32_t>(config.input.height)};
    const RasterSize size = whole.Within(pixelLimit);
    if (!image.Create(size.Width, size.Height, config.input.has_alpha ? 4 : 3))
        return false;
    config.options.use_scaling = size.Width != whole.Width || size.Height != whole.Height;
    config.options.scaled_width = static_cast<int>(size.Width);
    config.options.scaled_height = static_cast<int>(size.Height);
    config.output.colorspace = config.input.has_alpha ? MODE_RGBA : MODE_RGB;
    // The library writes into the rows of the image, so Create must come first and there is no
    // output buffer to free.
    config.output.is_external_memory = 1;
    config.output.u.RGBA = {image.GetRow(0), static_cast<int>(image.GetRowSize()),
                            image.GetRowSize() * size.Height};
    return WebPDecode(file.data(), file.size(), &config) == VP8_STATUS_OK;
}

XMem EncodeWebP(const XRaster &image, int quality)
{
    if (image.GetChannels() == 1) {
        XRaster colours;
        // The copy has three channels, or four if a colour is transparent, so the second call goes
        // on to the encoder.
        if (!image.RaiseBitDepth(24, colours))
            throw ImageError("RASTER_MAX_MEMORY exceeded");
        return EncodeWebP(colours, quality);
    }
    const bool hasAlpha = image.GetChannels() == 4;
    const auto width = static_cast<int>(image.GetWidth()), height = static_cast<int>(image.GetHeight());
    const auto stride = static_cast<int>(image.GetRowSize());
    uint8_t *bytes = nullptr;
    const size_t size =
        quality == XRaster::Lossless
            ? (hasAlpha ? WebPEncodeLosslessRGBA : WebPEncodeLosslessRGB)(image.GetRow(0), width, height,
                                                                          stride, &bytes)
            : (hasAlpha ? WebPEncodeRGBA : WebPEncodeRGB)(image.GetRow(0), width, height, stride,
                                                          static_cast<float>(quality), &bytes);
    // The library allocates the output, so WebPFree must release it, also if copying it into the
    // result throws.
    const std::unique_ptr<uint8_t, decltype(&WebPFree)> owner(bytes, WebPFree);
    // The encoders report failure by a size of zero.
    if (!size)
        throw ImageError("The image can't be encoded as WebP");
    return {bytes, bytes + size};
}
