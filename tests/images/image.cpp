/*
 * Checks that XRaster decodes, writes and scales common picture formats as ImageMagick does. In
 * most tests, ImageMagick converts a photo to a file, XRaster decodes its bytes, and the result is
 * saved as ours.png and compared with ImageMagick's own reading of the same file. CMYK photos of a
 * kind that ImageMagick can't write are made with libjpeg, and orientations are inserted by hand.
 * The last tests cover cut files and the limit for the size of a picture.
 */
#include "images/image.h"

#include "witness.h"

#include <cstdio>

#include <jpeglib.h>

// A photo with 150 x 101 pixels, which is no multiple of the block sizes of any format.
static const std::string Photo = "convert rose: -resize '150x101!' ";

TEST(XRaster, DecodesFilesByOtherPrograms)
{
    // The channels are those of the decoded image, not of the file: CMYK becomes three, grey stays
    // one for JPEG and PNG, a black and white BMP has three, and TIFF has four even without
    // transparency.
    constexpr struct {
        const char *Options;
        int Channels;
    } cases[] = {
        {"jpg:picture", 3},
        {"-interlace plane jpg:picture", 3},
        {"-colorspace gray jpg:picture", 1},
        {"-colorspace cmyk jpg:picture", 3},
        {"png24:picture", 3},
        {"png48:picture", 3},
        {"png8:picture", 3},
        {"-interlace line png24:picture", 3},
        {"-colorspace gray png:picture", 1},
        {"-monochrome png:picture", 1},
        {"-transparent white png32:picture", 4},
        {"gif:picture", 3},
        {"-interlace line gif:picture", 3},
        {"-colors 3 gif:picture", 3},
        {"-fuzz 30% -transparent red gif:picture", 4},
        {"bmp:picture", 3},
        {"bmp2:picture", 3},
        {"-colors 200 -compress none bmp3:picture", 3},
        {"-colors 9 -compress none bmp3:picture", 3},
        {"-monochrome bmp3:picture", 3},
        {"-colors 200 -type Palette -compress RLE bmp3:picture", 3},
        {"-define bmp:subtype=RGB565 bmp:picture", 3},
        {"-define bmp:subtype=RGB555 bmp:picture", 3},
        {"-compress none tiff:picture", 4},
        {"-compress LZW -endian MSB tiff:picture", 4},
        {"-compress JPEG -quality 95 tiff:picture", 4},
        {"-compress Zip -depth 16 tiff:picture", 4},
        {"-define tiff:tile-geometry=64x64 tiff:picture", 4},
        {"-colors 9 -type Palette tiff:picture", 4},
        {"-monochrome -compress Group4 tiff:picture", 4},
        {"-fuzz 30% -transparent red tiff:picture", 4},
        {"webp:picture", 3},
        {"-define webp:lossless=true webp:picture", 3},
        {"-fuzz 30% -transparent red webp:picture", 4},
    };
    const ScratchFolder folder;
    for (const auto &expected : cases) {
        folder.Run(Photo + expected.Options);
        // The file has no extension, as the prefix in the options chose its format, and the
        // decoder sees its bytes alone.
        const XRaster image(folder.Read("picture"));
        ASSERT_TRUE(image.IsValid()) << expected.Options;
        EXPECT_EQ(image.GetWidth(), 150u) << expected.Options;
        EXPECT_EQ(image.GetHeight(), 101u) << expected.Options;
        EXPECT_EQ(image.GetChannels(), expected.Channels) << expected.Options;

        XMem png;
        ASSERT_TRUE(EncodeImageAsPng(image, png));
        folder.Write("ours.png", png);
        // Brings CMYK and grey files to the colour space of the other picture before they are
        // compared.
        folder.Run("convert picture -colorspace sRGB theirs.png");
        EXPECT_LT(Difference(folder, "theirs.png", "ours.png"), 0.004) << expected.Options;
    }
}

TEST(XRaster, DecodesFramesAndRotatedTIFF)
{
    const ScratchFolder folder;
    // The GIF's frame of 150 x 101 lies at 4, 5 on a canvas of 160 x 110, and the area around it
    // has to be part of the result. The TIFF is stored turned. The WebP has a second, negated
    // frame, which must be ignored.
    for (const std::string options :
         {"-colors 9 -repage 160x110+4+5 gif:picture", "-orient RightTop tiff:picture",
          "-quality 100 '(' +clone -negate ')' webp:picture"}) {
        folder.Run(Photo + options +
                   "; convert 'picture[0]' -background none -flatten -auto-orient "
                   "theirs.png");
        XMem png;
        ASSERT_TRUE(EncodeImageAsPng(XRaster(folder.Read("picture")), png)) << options;
        folder.Write("ours.png", png);
        EXPECT_LT(Difference(folder, "theirs.png", "ours.png"), 0.004) << options;
    }
}

// Image editors usually store CMYK pictures in this form. ImageMagick can read it, but not write it.
static void WriteYCCK(const XRaster &image, const std::string &path)
{
    jpeg_error_mgr errors;
    jpeg_compress_struct jpeg;
    // The error handler must be set before jpeg_create_compress, which may already report errors
    // through it.
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    FILE *const file = std::fopen(path.c_str(), "wb");
    jpeg_stdio_dest(&jpeg, file);
    jpeg.image_width = image.GetWidth();
    jpeg.image_height = image.GetHeight();
    jpeg.input_components = 4;
    jpeg.in_color_space = JCS_CMYK;
    // The defaults depend on the input's colour space, so that is set before. They also choose the
    // colour space of the file, so YCCK has to be set afterwards, or it would be replaced.
    jpeg_set_defaults(&jpeg);
    jpeg_set_colorspace(&jpeg, JCS_YCCK);
    jpeg_set_quality(&jpeg, 98, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    for (uint32_t y = 0; y < image.GetHeight(); ++y) {
        XMem inks;
        for (uint32_t x = 0; x < image.GetWidth(); ++x) {
            // Expects an image with three bytes per pixel.
            const uint8_t *pixel = image.GetRow(y) + 3 * x;
            // The inks are stored inverted, with 255 for no ink. Red, green and blue can thus
            // serve as cyan, magenta and yellow unchanged, and the black of 255 adds nothing.
            inks.insert(inks.end(), {pixel[0], pixel[1], pixel[2], 255});
        }
        JSAMPROW row = inks.data();
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    // Writes the remaining data and the end marker, so the file must still be open.
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    std::fclose(file);
}

TEST(XRaster, DecodesYCCK)
{
    const ScratchFolder folder;
    folder.Run(Photo + "photo.png");
    WriteYCCK(XRaster(folder.Read("photo.png")), folder / "picture.jpg");
    XMem png;
    ASSERT_TRUE(EncodeImageAsPng(XRaster(folder.Read("picture.jpg")), png));
    folder.Write("ours.png", png);
    folder.Run("convert picture.jpg -colorspace sRGB theirs.png");
    EXPECT_LT(Difference(folder, "theirs.png", "ours.png"), 0.004);
    // The comparison with ImageMagick is strict. This one with the original allows for the loss of
    // JPEG, but would reveal colours that both programs read wrongly, such as inverted ones.
    EXPECT_LT(Difference(folder, "photo.png", "ours.png"), 0.02);
}

// Inserts the camera's orientation after the first two bytes of the file.
static XMem WithOrientation(XMem jpeg, uint8_t orientation, bool isLittle)
{
    using namespace std::string_literals;
    // The length 0x22 is 34: 2 bytes for itself, 6 for the name, 8 for the TIFF header, 2 for the
    // number of entries, 12 for the one entry and 4 for the end of the list. The suffix s is
    // needed because of the zeros inside, where a plain literal would end.
    std::string exif = isLittle ? "\xFF\xE1\0\x22"
                                  "Exif\0\0II*\0\x8\0\0\0\1\0\x12\1\3\0\1\0\0\0"s
                                : "\xFF\xE1\0\x22"
                                  "Exif\0\0MM\0*\0\0\0\x8\0\1\1\x12\0\3\0\0\0\1"s;
    // Adds the four bytes of the entry's value and the four zeros that say no further list
    // follows.
    exif.resize(exif.size() + 8);
    // The value has 16 bits at the start of its four bytes. Its low byte is the first one in
    // little-endian order, 8 from the end, and the second one in big-endian order, 7 from the end.
    exif[exif.size() - (isLittle ? 8 : 7)] = char(orientation);
    jpeg.insert(jpeg.begin() + 2, exif.begin(), exif.end());
    return jpeg;
}

TEST(XRaster, AppliesTheOrientationOfPhotos)
{
    const ScratchFolder folder;
    folder.Run(Photo + "jpg:picture");
    const XMem photo = folder.Read("picture");
    // The valid values are 1 to 8; with 0 and 9 the picture must stay as it is. Odd values are
    // written in little-endian order and even ones in big-endian order.
    for (uint8_t orientation = 0; orientation < 10; ++orientation) {
        folder.Write("turned.jpg", WithOrientation(photo, orientation, orientation % 2));
        const XRaster image(folder.Read("turned.jpg"));
        // Orientations 5 to 8 swap the sides, so with 6 the picture of 150 x 101 becomes 101 wide.
        const bool isTransposed = orientation >= 5 && orientation <= 8;
        EXPECT_EQ(image.GetWidth(), isTransposed ? 101u : 150u) << int(orientation);
        XMem png;
        ASSERT_TRUE(EncodeImageAsPng(image, png));
        folder.Write("ours.png", png);
        folder.Run("convert turned.jpg -auto-orient theirs.png");
        EXPECT_LT(Difference(folder, "theirs.png", "ours.png"), 0.004) << int(orientation);
    }
}

TEST(XRaster, WritesFilesThatOtherProgramsRead)
{
    const ScratchFolder folder;
    for (const std::string options : {"", "-colorspace gray ", "-fuzz 30% -transparent red "}) {
        // JPEG has no transparency, so flat.png shows the photo on white, as the encoder is
        // expected to write it. For PNG the original itself is the measure, and the difference
        // must be exactly 0.
        folder.Run(Photo + options + "photo.png; convert photo.png -background white -flatten flat.png");
        const XRaster image(folder.Read("photo.png"));
        XMem file;
        ASSERT_TRUE(EncodeImageAsPng(image, file));
        folder.Write("ours.png", file);
        EXPECT_EQ(Difference(folder, "photo.png", "ours.png"), 0) << options;
        ASSERT_TRUE(EncodeImageAsJpeg(image, file, 99));
        folder.Write("ours.jpg", file);
        EXPECT_LT(Difference(folder, "flat.png", "ours.jpg"), 0.01) << options;
    }
}

TEST(XRaster, ResamplesToTheMeanOfTheArea)
{
    const ScratchFolder folder;
    for (const std::string options : {"", "-colorspace gray ", "-fuzz 30% -transparent red "}) {
        folder.Run(Photo + options + "photo.png");
        // Covers both sides halved, strong shrinking of one side, a width just one pixel smaller,
        // the mean of the whole picture in one pixel, and the unchanged size.
        for (const std::string size : {"75x50", "40x99", "149x7", "1x1", "150x101"}) {
            // Decoded anew for each size, because Resample2 replaces the pixels of the image.
            XRaster image(folder.Read("photo.png"));
            const size_t cross = size.find('x');
            // stoul stops at the x, so "75x50" gives 75 here, and the rest after the x gives 50.
            ASSERT_TRUE(image.Resample2(std::stoul(size), std::stoul(size.substr(cross + 1))));
            XMem png;
            ASSERT_TRUE(EncodeImageAsPng(image, png));
            folder.Write("ours.png", png);
            folder.Run("convert photo.png -scale '" + size + "!' theirs.png");
            EXPECT_LT(Difference(folder, "theirs.png", "ours.png"), 0.004) << options << size;
        }
    }
}

TEST(XRaster, ScalesLargePicturesWhileDecoding)
{
    const ScratchFolder folder;
    for (const std::string options :
         {"jpg:", "-interlace plane jpg:", "-colorspace gray jpg:", "png24:", "png48:", "png8:",
          "-interlace line png24:", "-colorspace gray png:", "-transparent white png32:", "gif:", "webp:"}) {
        // The picture has 600 x 404 pixels. Limited to 60, its height becomes 404 / 10 = 40.4,
        // rounded to 40.
        folder.Run(Photo + "-resize 400% " + options + "picture");
        const XRaster image(folder.Read("picture"), 60);
        EXPECT_EQ(image.GetWidth(), 60u) << options;
        EXPECT_EQ(image.GetHeight(), 40u) << options;
        XMem png;
        ASSERT_TRUE(EncodeImageAsPng(image, png)) << options;
        folder.Write("ours.png", png);
        folder.Run("convert picture -colorspace sRGB -scale '60x40!' theirs.png");
        // The limit is wider than for unscaled pictures, as a decoder may shrink in its own steps
        // before the final size.
        EXPECT_LT(Difference(folder, "theirs.png", "ours.png"), 0.01) << options;
    }
}

TEST(XRaster, RejectsTruncatedFiles)
{
    const ScratchFolder folder;
    for (const std::string options : {"jpg:picture", "-interlace plane jpg:picture", "png:picture",
                                      "gif:picture", "bmp:picture", "webp:picture"}) {
        folder.Run(Photo + options);
        const XMem whole = folder.Read("picture");
        ASSERT_TRUE(XRaster(whole).IsValid());
        // Starts with an empty file and goes up to one that lacks its last eighth.
        for (size_t eighths = 0; eighths < 8; ++eighths) {
            const XMem cut(whole.begin(), whole.begin() + static_cast<ptrdiff_t>(whole.size() * eighths / 8));
            EXPECT_FALSE(XRaster(cut).IsValid()) << options << " " << eighths << "/8";
            // Scaling while decoding must not turn a cut file into a valid smaller picture.
            EXPECT_FALSE(XRaster(cut, 20).IsValid()) << options << " " << eighths << "/8, scaled";
        }
    }
}

TEST(XRaster, AcceptsJPEGWithoutAnEndMarker)
{
    const ScratchFolder folder;
    for (const std::string options : {"jpg:picture", "-interlace plane jpg:picture"}) {
        folder.Run(Photo + options);
        XMem file = folder.Read("picture");
        // Removes the two bytes of the end marker; the picture's data is still complete.
        file.resize(file.size() - 2);
        EXPECT_TRUE(XRaster(file).IsValid()) << options;
    }
}

// All decoders allocate their memory with this function, using the size in the file.
TEST(XRaster, LimitsTheSize)
{
    XRaster image;
    // One channel needs 256 million bytes, which is accepted; three need 768 million, which is
    // not.
    EXPECT_TRUE(image.Create(16000, 16000, 1));
    EXPECT_FALSE(image.Create(16000, 16000, 3));
    // In 32-bit arithmetic this product would wrap around to 4 bytes and look harmless, so the
    // size must be checked without overflow.
    EXPECT_FALSE(image.Create(0xFFFFFFFF, 0xFFFFFFFF, 4));
    EXPECT_FALSE(image.Create(0, 10, 3));
    // The first call succeeded, so a failed one must leave the image invalid and not with its
    // earlier pixels.
    EXPECT_FALSE(image.IsValid());
}
