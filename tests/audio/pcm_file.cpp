/*
 * Checks that samples are written as the highest whole bytes of 32-bit values, little-endian, and
 * read back into the same position with zeros below.
 */
#include "audio/pcm_file.h"
#include "core/files/paths.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

#include <array>

TEST(PcmFile, StoresTheHighestBitsInWholeBytes)
{
    // 20 bits need three bytes, and these hold 24 bits of the sample: 0x12345678 is read back as
    // 0x12345600.
    const struct {
        uint32_t Bits;
        XMem Bytes;
        int32_t Kept;
    } cases[] = {{8, {0x92, 0}, 0x12000000},
                 {16, {0x34, 0x12, 0, 0x80}, 0x12340000},
                 {20, {0x56, 0x34, 0x12, 0, 0, 0x80}, 0x12345600}};
    const ScratchFolder folder;
    const XStr path = PathFromOS(folder / "samples");
    for (const auto &[bits, bytes, kept] : cases) {
        PcmFile output = PcmFile::OpenWrite(path, bits).value();
        ASSERT_TRUE(output.Write(std::array{0x12345678, INT32_MIN}) && output.Close());
        EXPECT_EQ(folder.Read("samples"), bytes);

        // At 8 bits one more byte would be a complete sample, so nothing is appended then.
        folder.Run(bits > 8 ? "printf x >> samples" : "true");   // an incomplete sample
        PcmFile input = PcmFile::OpenRead(path, bits).value();
        // One more than the file holds; the third element must stay 0.
        std::array<int32_t, 3> samples = {};
        EXPECT_EQ(input.Read(samples), 2);
        EXPECT_EQ(samples, (std::array{kept, INT32_MIN, 0}));
        EXPECT_EQ(input.Read(samples), 0);
    }
    EXPECT_FALSE(PcmFile::OpenRead(path, 0));
}
