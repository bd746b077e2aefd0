/*
 * Makes pictures with ImageMagick's convert, passes their bytes to ShrinkImageBytes and
 * ConvertImageBytes, and checks the outcome by type, size and pixel difference. Both functions
 * change the buffer they get in place, so the tests keep a copy of the input or read it again to
 * compare. A ScratchFolder per test holds the files, which commands and reads name by the same
 * short names. Exact expectations come first, and the last test only asks that random damage is
 * survived.
 */
#include "images/image_bytes.h"

#include "support/damage.h"
#include "witness.h"

TEST(ShrinkImageBytes, KeepsTheLimits)
{
    // A limit of 0 means no limit. The pixel limit is for the longer side, and the other follows:
    // 400 x 1000 with a limit of 333 gives 400 * 333 / 1000 = 133. A side must not shrink to 0, as
    // 3000 x 1 shows. JPEG and PNG within the limits stay as they are, while a GIF becomes a JPEG
    // even then. AVIF and unreadable files are left alone whatever the limits say.
    constexpr struct {
        const char *Command;
        uint32_t PixelLimit, KilobyteLimit;
        bool Changes;
        XImageInfo::Format Type;
        uint32_t Width, Height;
    } cases[] = {
        {"convert rose: -resize '1000x400!' jpg:picture", 0, 0, false, XImageInfo::JPEG, 1000, 400},
        {"convert rose: -resize '1000x400!' jpg:picture", 500, 0, true, XImageInfo::JPEG, 500, 200},
        {"convert rose: -resize '400x1000!' png:picture", 333, 0, true, XImageInfo::JPEG, 133, 333},
        {"convert rose: -resize '3000x1!' png:picture", 1000, 0, true, XImageInfo::JPEG, 1000, 1},
        {"convert rose: -resize '300x300!' jpg:picture", 300, 1000, false, XImageInfo::JPEG, 300, 300},
        {"convert rose: -resize '300x300!' png:picture", 300, 1000, false, XImageInfo::PNG, 300, 300},
        {"convert rose: -resize '300x300!' png:picture", 0, 20, true, XImageInfo::JPEG, 300, 300},
        {"convert rose: -resize '300x300!' gif:picture", 300, 1000, true, XImageInfo::JPEG, 300, 300},
        {"convert rose: -resize '300x300!' tiff:picture", 100, 10, true, XImageInfo::JPEG, 100, 100},
        {"convert rose: -resize '300x300!' tga:picture", 100, 10, true, XImageInfo::JPEG, 100, 100},
        {"convert rose: -resize '300x300!' -monochrome wbmp:picture", 0, 10, true, XImageInfo::JPEG, 300,
         300},
        {"convert rose: -resize '300x300!' avif:picture", 100, 10, false, XImageInfo::AVIF, 300, 300},
        {"printf 'no picture' > picture", 100, 10, false, XImageInfo::Unknown, 0, 0},
    };
    const ScratchFolder folder;
    for (const auto &expected : cases) {
        folder.Run(expected.Command);
        const XMem before = folder.Read("picture");
        XMem file = before;
        EXPECT_EQ(ShrinkImageBytes(file, expected.PixelLimit, expected.KilobyteLimit), expected.Changes)
            << expected.Command;
        // The bytes are compared as well, so that a result of false also promises an untouched
        // buffer.
        EXPECT_EQ(file != before, expected.Changes) << expected.Command;
        const XImageInfo info(file);
        EXPECT_EQ(info.Type, expected.Type) << expected.Command;
        EXPECT_EQ(info.Width, expected.Width) << expected.Command;
        EXPECT_EQ(info.Height, expected.Height) << expected.Command;
        // An unchanged file need not meet the limits: the AVIF row keeps 300 pixels despite a
        // limit of 100.
        if (expected.Changes && expected.KilobyteLimit > 0) {
            EXPECT_LE(file.size(), expected.KilobyteLimit * 1024) << expected.Command;
        }
    }
}

TEST(ShrinkImageBytes, UsesTheBestQualityThatFits)
{
    const ScratchFolder folder;
    folder.Run("convert -seed 1 -size 600x600 plasma:tan-blue png:picture");
    const XRaster image(folder.Read("picture"));
    for (const uint32_t kilobytes : {10u, 30u, 60u, 100u}) {
        XMem best;
        // Searches downwards through the even qualities from 98 to 6 and stops at the first result
        // that fits, for example into 10 * 1024 = 10240 bytes. The check for an empty buffer lets
        // the first pass run. The exact comparison below thus ties ShrinkImageBytes to these steps
        // and to this encoder.
        for (int quality = 98; quality >= 6 && (best.empty() || best.size() > kilobytes * 1024); quality -= 2)
            ASSERT_TRUE(EncodeImageAsJpeg(image, best, quality));
        XMem file = folder.Read("picture");
        EXPECT_TRUE(ShrinkImageBytes(file, 0, kilobytes));
        EXPECT_EQ(file, best) << kilobytes << " KB";
    }
}

TEST(ShrinkImageBytes, AddsNoBytesToAJPEG)
{
    const ScratchFolder folder;
    folder.Run("convert -seed 1 -size 400x400 plasma:tan-blue -quality 50 jpg:picture");
    const XMem before = folder.Read("picture");
    // Neither value restricts the file: 0 stands for no limit, and 10,000,000 KB are more bytes
    // than 32 bits can count.
    for (const uint32_t kilobytes : {0u, 10'000'000u}) {
        XMem file = before;
        EXPECT_TRUE(ShrinkImageBytes(file, 380, kilobytes));
        EXPECT_EQ(XImageInfo(file).Width, 380u);
        // 380 x 380 are about 90% of the original pixels. The best quality would make the file
        // grow, and a needlessly poor one would more than halve it, so both bounds are needed.
        EXPECT_LE(file.size(), before.size()) << kilobytes;
        EXPECT_GT(file.size(), before.size() / 2) << kilobytes;
    }
}

TEST(ConvertImageBytes, ConvertsBetweenFormats)
{
    const ScratchFolder folder;
    folder.Run("convert rose: rose.png");
    XMem file = folder.Read("rose.png");
    // Each round converts the result of the one before, so the final PNG has been a JPEG in
    // between and is still compared with the original.
    for (const XImageInfo::Format format : {XImageInfo::JPEG, XImageInfo::PNG}) {
        ASSERT_TRUE(ConvertImageBytes(file, format));
        EXPECT_EQ(XImageInfo(file).Type, format);
        folder.Write("ours", file);
        EXPECT_LT(Difference(folder, "rose.png", "ours"), 0.01);
    }
    // The file is a PNG again here. 100 bytes keep its header but not its whole contents, so the
    // failure comes after the type was recognized.
    file.resize(100);
    const XMem damaged = file;
    EXPECT_FALSE(ConvertImageBytes(file, XImageInfo::JPEG));
    EXPECT_EQ(file, damaged);
}

// The test fails if a sanitizer reports an error. --gtest_shuffle and --gtest_repeat create different damage.
TEST(ShrinkImageBytes, SurvivesDamagedFiles)
{
    const ScratchFolder folder;
    std::mt19937 random(static_cast<unsigned>(testing::UnitTest::GetInstance()->random_seed()));
    for (const std::string options :
         {"jpg:", "-interlace plane jpg:", "-colorspace cmyk jpg:", "png:", "-colors 9 -interlace line png:",
          "gif:", "-interlace line gif:", "bmp:", "-colors 9 -compress none bmp3:", "webp:", "tiff:", "ico:",
          "avif:"}) {
        folder.Run("convert rose: -strip " + options + "picture");
        const XMem whole = folder.Read("picture");
        for (int i = 0; i < 100; ++i) {
            XMem file = Damaged(whole, random);
            // The rose has 70 x 46 pixels, so a limit of 20 makes the function decode and scale
            // what it can read. Both results are allowed for damaged input, but success must leave
            // a JPEG.
            if (ShrinkImageBytes(file, 20, 1)) {
                EXPECT_EQ(XImageInfo(file).Type, XImageInfo::JPEG);
            }
        }
    }
}
