/*
 * Checks the type, MIME type, extension and size that XImageInfo finds in the bytes of a picture.
 * The pictures come from ImageMagick with a size fixed by the command, so no encoder of the
 * program itself is involved. Each test writes one file, reads it back and constructs an
 * XImageInfo from the bytes. Input that it can't tell must give Unknown, a size of 0 x 0 and an
 * empty MIME type.
 */
#include "images/image_info.h"

#include "support/scratch_folder.h"

TEST(XImageInfo, ReadsTypeAndSizeOfFilesByOtherPrograms)
{
    // 300 doesn't fit into one byte and differs from 7, so a lost high byte (300 would become 44)
    // or swapped sides are noticed. Formats appear more than once where the header differs: TIFF
    // stores 300 as 2C 01 or 01 2C depending on the byte order, and lossy, lossless and
    // transparent WebP files keep the size in different chunks.
    constexpr struct {
        const char *Command;   // creates a picture with 300 x 7 pixels
        XImageInfo::Format Type;
        const char *MimeType;
        const char *Extension;
    } cases[] = {
        {"convert rose: -resize 300x7! jpg:picture", XImageInfo::JPEG, "image/jpeg", "jpg"},
        {"convert rose: -resize 300x7! -interlace plane jpg:picture", XImageInfo::JPEG, "image/jpeg", "jpg"},
        {"convert rose: -resize 300x7! png:picture", XImageInfo::PNG, "image/png", "png"},
        {"convert rose: -resize 300x7! gif:picture", XImageInfo::GIF, "image/gif", "gif"},
        {"convert rose: -resize 300x7! bmp:picture", XImageInfo::BMP, "image/bmp", "bmp"},
        {"convert rose: -resize 300x7! bmp2:picture", XImageInfo::BMP, "image/bmp", "bmp"},
        {"convert rose: -resize 300x7! webp:picture", XImageInfo::WebP, "image/webp", "webp"},
        {"convert rose: -resize 300x7! -define webp:lossless=true webp:picture", XImageInfo::WebP,
         "image/webp", "webp"},
        {"convert rose: -resize 300x7! -alpha set -channel A -evaluate set 50% webp:picture",
         XImageInfo::WebP, "image/webp", "webp"},
        {"convert rose: -resize 300x7! -endian LSB tiff:picture", XImageInfo::TIFF, "image/tiff", "tif"},
        {"convert rose: -resize 300x7! -endian MSB tiff:picture", XImageInfo::TIFF, "image/tiff", "tif"},
        {"convert rose: -resize 300x7! avif:picture", XImageInfo::AVIF, "image/avif", "avif"},
        {"convert rose: -resize 300x7! pcx:picture", XImageInfo::PCX, "image/x-pcx", "pcx"},
        {"convert rose: -resize 300x7! -compress RLE tga:picture", XImageInfo::TGA, "image/x-tga", "tga"},
        {"convert rose: -resize 300x7! -monochrome wbmp:picture", XImageInfo::WBMP, "image/vnd.wap.wbmp",
         "wbmp"},
    };
    const ScratchFolder folder;
    for (const auto &expected : cases) {
        folder.Run(expected.Command);
        const XImageInfo info(folder.Read("picture"));
        EXPECT_EQ(info.Type, expected.Type) << expected.Command;
        // These are C strings, so EXPECT_EQ would compare their addresses instead of the
        // characters.
        EXPECT_STREQ(info.MimeType, expected.MimeType) << expected.Command;
        EXPECT_STREQ(info.Extension, expected.Extension) << expected.Command;
        EXPECT_EQ(info.Width, 300u) << expected.Command;
        EXPECT_EQ(info.Height, 7u) << expected.Command;
    }
}

// Icons have at most 256 pixels, and HEIC pictures consist of blocks.
TEST(XImageInfo, ReadsIconsAndHEIC)
{
    const ScratchFolder folder;
    // The size fields of an icon have one byte, in which 0 stands for 256, so the width checks
    // that this value is translated. Both sides are multiples of 64 and need no padding to whole
    // HEIC blocks.
    for (const XImageInfo::Format type : {XImageInfo::ICO, XImageInfo::HEIC}) {
        folder.Run(type == XImageInfo::ICO ? "convert rose: -resize 256x64! ico:picture"
                                           : "convert rose: -resize 256x64! heic:picture");
        const XImageInfo info(folder.Read("picture"));
        EXPECT_EQ(info.Type, type);
        EXPECT_EQ(info.Width, 256u);
        EXPECT_EQ(info.Height, 64u);
    }
}

TEST(XImageInfo, ReturnsNothingForATruncatedHeader)
{
    const ScratchFolder folder;
    for (const std::string type : {"jpg", "png", "gif", "bmp", "webp", "tiff", "ico", "avif"}) {
        folder.Run("convert rose: " + type + ":picture");
        const XMem whole = folder.Read("picture");
        const XImageInfo expected(whole);
        // Goes through every length from an empty file to one that lacks only its last byte.
        for (size_t size = 0; size < whole.size(); ++size) {
            const XMem cut(whole.begin(), whole.begin() + static_cast<ptrdiff_t>(size));
            const XImageInfo info(cut);
            // A header may be cut in the middle of the size. Then the type must be Unknown, too,
            // because callers may rely on the size once a type is given.
            if (info.Type == XImageInfo::Unknown) {
                EXPECT_EQ(info.Width + info.Height, 0u);
                EXPECT_STREQ(info.MimeType, "");
            } else {
                EXPECT_EQ(info.Type, expected.Type) << type << " cut to " << size;
                EXPECT_EQ(info.Width, expected.Width) << type << " cut to " << size;
                EXPECT_EQ(info.Height, expected.Height) << type << " cut to " << size;
            }
        }
    }
}
