/*
 * Checks the containers that carry samples: a block that owns or references memory, a buffer that
 * regroups blocks into whole frames, and a tail that keeps the newest frames. The input bytes
 * count upwards, so the expected bytes show directly which part of the input was kept.
 */
#include "audio/audio_block.h"
#include "audio/audio_rebuffer.h"
#include "audio/audio_tail.h"

#include <gtest/gtest.h>

#include <numeric>

namespace
{

XMem Counting(uint8_t from, size_t count)
{
    XMem bytes(count);
    std::iota(bytes.begin(), bytes.end(), from);
    return bytes;
}

XMem BytesOf(const XAudioBlock &block)
{
    return XMem(block.Data(), block.Data() + block.Used);
}

}   // namespace

TEST(AudioBlock, OwnsOrReferencesSamples)
{
    XMem bytes = Counting(0, 8);
    const XWaveFormat format(2, 44100, 16);
    XAudioBlock block(bytes.data(), 8, format, true);
    EXPECT_EQ(block.Data(), bytes.data());
    EXPECT_EQ(block.Frames(), 2u);

    // The block must not write to memory that it only references.
    const XMem more = Counting(100, 8);
    // The arguments after the data are the number of frames, the first source frame and the target
    // frame. Target 3 would leave a gap after the two existing frames, while target 2 below
    // appends. The first successful write gives the block its own copy.
    EXPECT_FALSE(block.WriteFrames(more.data(), 1, 0, 3));
    ASSERT_TRUE(block.WriteFrames(more.data(), 1, 1, 1));
    EXPECT_EQ(bytes, Counting(0, 8));
    EXPECT_EQ(BytesOf(block), XMem({0, 1, 2, 3, 104, 105, 106, 107}));
    ASSERT_TRUE(block.WriteFrames(more.data(), 1, 0, 2));
    EXPECT_EQ(BytesOf(block), XMem({0, 1, 2, 3, 104, 105, 106, 107, 100, 101, 102, 103}));

    // 2^30 frames of 4 bytes need 2^32 bytes, one more than a 32-bit size can express. The failed
    // call must keep the old content. Below, passing true keeps what fits, and leaving it out
    // empties the block.
    EXPECT_FALSE(block.AllocateFrames(1 << 30));
    EXPECT_EQ(block.Frames(), 3u);
    ASSERT_TRUE(block.AllocateFrames(2, true));
    EXPECT_EQ(BytesOf(block), XMem({0, 1, 2, 3, 104, 105, 106, 107}));
    ASSERT_TRUE(block.AllocateFrames(5));
    EXPECT_EQ(block.Used, 0u);
    EXPECT_EQ(block.Capacity(), 20u);
}

TEST(AudioBlock, FillsEightBitSilenceWith128)
{
    for (const auto &[bits, silence] : {std::pair<uint16_t, uint8_t>(8, 0x80), {16, 0}}) {
        XAudioBlock block;
        ASSERT_TRUE(block.SetFormatAndAllocateFrames(3, XWaveFormat(1, 44100, bits)));
        block.FillSilence();
        EXPECT_EQ(XMem(block.Data(), block.Data() + block.Capacity()), XMem(3 * bits / 8, silence));
    }
}

TEST(AudioRebuffer, ChangesTheBlockSize)
{
    const XWaveFormat format(2, 44100, 16);
    const XMem bytes = Counting(0, 20);
    XAudioRebuffer buffer;
    // 11 bytes are two frames and 3 bytes. After one frame is taken, 7 bytes remain, and 8 more
    // make 15: three whole frames and 3 bytes, which only Take returns. The frame from byte 8 to
    // 11 spans both appended blocks.
    buffer.Append(XAudioBlock(bytes.data(), 11, format, true));
    EXPECT_EQ(BytesOf(buffer.TakeFrames(1)), Counting(0, 4));
    buffer.Append(XAudioBlock(bytes.data() + 11, 8, format, true));
    EXPECT_EQ(BytesOf(buffer.TakeFrames()), Counting(4, 12));
    EXPECT_EQ(buffer.Pending(), 3u);
    EXPECT_EQ(buffer.TakeFrames().Used, 0u);
    EXPECT_EQ(BytesOf(buffer.Take()), Counting(16, 3));
    EXPECT_TRUE(SameWaveFormat(buffer.Take().Format, format));
}

TEST(AudioTail, KeepsTheLastFrames)
{
    const XMem bytes = Counting(0, 30);
    XAudioTail tail;
    // One millisecond at 8000 Hz with one byte per frame is 8 bytes. After ten bytes the tail
    // starts at 2, and a push of 20, larger than the tail itself, leaves just its last 8.
    tail.Init(1, XWaveFormat(1, 8000, 8));
    tail.Push(bytes.data(), 5);
    EXPECT_EQ(BytesOf(tail.AsBlock()), Counting(0, 5));
    tail.Push(bytes.data() + 5, 5);
    EXPECT_EQ(BytesOf(tail.AsBlock()), Counting(2, 8));
    tail.Push(bytes.data() + 10, 20);
    EXPECT_EQ(BytesOf(tail.AsBlock()), Counting(22, 8));
}
