/*
 * Checks how a wave format keeps its fields consistent while it is read from raw bytes, changed,
 * written and described. Derived fields are recomputed for uncompressed audio, and the size of the
 * extra data is limited to the bytes that exist. The format can switch between the plain and the
 * extensible form, where the sample type moves into a sub-format and further extra bytes follow
 * the extension.
 */
#include "audio/wave_format.h"
#include "support/print_text.h"

#include <gtest/gtest.h>

TEST(WaveFormat, CorrectsDerivedFields)
{
    WAVEFORMATEXTENSIBLE record = {};
    record.wFormatTag = FormatTag::PCM;
    record.nChannels = 2;
    record.nSamplesPerSec = 44100;
    record.nAvgBytesPerSec = 7;
    record.nBlockAlign = 99;
    record.wBitsPerSample = 24;
    XWaveFormat format(record);
    // 2 channels of 3 bytes make 6, and 44100 * 6 = 264600; the given 99 and 7 are discarded.
    EXPECT_EQ(format->nBlockAlign, 6);
    EXPECT_EQ(format->nAvgBytesPerSec, 264600u);

    record.wFormatTag = FormatTag::ADPCM;
    record.nAvgBytesPerSec = 0;
    format.Set(record);
    // For a compressed format the block size can't be derived, so 99 stays. A byte rate of 0 is
    // raised to 1.
    EXPECT_EQ(format->nBlockAlign, 99);
    EXPECT_EQ(format->nAvgBytesPerSec, 1u);
}

TEST(WaveFormat, ReadsStructuresOfEveryLength)
{
    const XWaveFormat source(2, 48000, 16);
    XMem bytes = source.ToBytes();
    ASSERT_EQ(bytes.size(), 18u);

    // 14 bytes end before the bit depth, which then follows from the block size: 4 bytes / 2
    // channels = 16 bits.
    for (size_t size : {14, 16, 18}) {
        XWaveFormat format;
        format.SetSized(bytes.data(), size);
        EXPECT_TRUE(SameWaveFormat(format, source)) << size;
    }
    XWaveFormat format;
    // One byte less than the smallest structure leaves the format empty.
    format.SetSized(bytes.data(), 13);
    EXPECT_EQ(format->nChannels, 0);

    bytes[16] = 10;   // more extra bytes than the data contains
    bytes.insert(bytes.end(), {1, 2});
    format.SetSized(bytes.data(), bytes.size());
    // The claimed 10 is cut to the 2 bytes present.
    EXPECT_EQ(format->cbSize, 2);
    bytes[16] = 2;
    EXPECT_EQ(format.ToBytes(), bytes);

    // The bit depth can't be derived by dividing by zero channels, so 16 is assumed.
    bytes[2] = 0;   // no channels
    format.SetSized(bytes.data(), 14);
    EXPECT_EQ(format->wBitsPerSample, 16);
}

TEST(WaveFormat, BecomesExtensibleAndPlainAgain)
{
    XWaveFormat format(6, 96000, 24);
    format.SetFormatTag(FormatTag::Float);
    format.SetBitsPerSample(32);
    const XWaveFormat plain = format;
    ASSERT_TRUE(format.MakeExtensible());
    EXPECT_EQ(format->wFormatTag, FormatTag::Extensible);
    EXPECT_EQ(format->wValidBitsPerSample, 32);
    EXPECT_TRUE(format.IsFloat());
    EXPECT_TRUE(SameWaveFormat(format, plain));
    EXPECT_FALSE(SameWaveFormat(format, XWaveFormat(6, 96000, 32)));

    format.SetFormatTag(FormatTag::MPEG);   // has no sub-format
    EXPECT_TRUE(format.IsFloat());

    XMem bytes = format.ToBytes();
    ASSERT_EQ(bytes.size(), 40u);
    // The 22 bytes of the extension and the 3 that follow it. MakePlain drops the 22 and keeps the
    // 3.
    bytes[16] = 25;
    bytes.insert(bytes.end(), {7, 8, 9});
    format.SetSized(bytes.data(), bytes.size());
    EXPECT_EQ(format.ToBytes(), bytes);
    ASSERT_TRUE(format.MakePlain());
    EXPECT_EQ(format->wFormatTag, FormatTag::Float);
    EXPECT_EQ(format->cbSize, 3);
    EXPECT_EQ(format.ToBytes().back(), 9);

    // The sub-format starts at byte 24, after 18 bytes of the base structure, 2 of valid bits and
    // 4 of the speaker mask.
    bytes[24] = 0x55;   // unknown sub-format
    format.SetSized(bytes.data(), bytes.size());
    EXPECT_EQ(format.GetFormatTag(), FormatTag::Extensible);
    EXPECT_FALSE(format.MakePlain());
}

TEST(WaveFormat, ConvertsTimesToWholeFrames)
{
    const XWaveFormat cd(2, 44100, 16);
    EXPECT_EQ(cd.MSToBytes(1000), 176400);
    // 1 ms is 44.1 frames; the 44 whole ones take 176 bytes.
    EXPECT_EQ(cd.MSToBytes(1), 176);
    // A day of audio has 15240960000 bytes, more than 32 bits hold.
    EXPECT_EQ(cd.BytesToMS(176400LL * 3600 * 24), 3600LL * 24 * 1000);
    EXPECT_EQ(XWaveFormat().MSToBytes(1000), 0);
}

TEST(WaveFormat, DescribesTheQuality)
{
    struct Case {
        uint16_t Tag, Channels, Bits;
        uint32_t Rate, BytesPerSecond;
        const wchar_t *Name;
    };
    for (const Case &expected : {
             Case{FormatTag::PCM, 2, 16, 44100, 0, L"CD (Lossless)"},
             Case{FormatTag::PCM, 2, 16, 48000, 0, L"DAT (Lossless)"},
             Case{FormatTag::PCM, 2, 24, 96000, 0, L"DVD (Lossless)"},
             Case{FormatTag::PCM, 2, 16, 22050, 0, L"Perfect (Lossless)"},
             Case{FormatTag::MP3, 2, 0, 44100, 320000 / 8, L"High (Lossy)"},
             Case{FormatTag::MP3, 2, 0, 44100, 128000 / 8, L"Medium (Lossy)"},
             Case{FormatTag::MPEG, 2, 0, 44100, 128000 / 8, L"Low (Lossy)"},
             Case{FormatTag::ADPCM, 1, 4, 44100, 320000 / 8, L"Medium (Lossy)"},
         }) {
        XWaveFormat format(expected.Channels, expected.Rate, expected.Bits);
        format.SetFormatTag(expected.Tag);
        // With 0, the byte rate computed from the other fields stays.
        if (expected.BytesPerSecond)
            format.SetAvgBytesPerSec(expected.BytesPerSecond);
        EXPECT_STREQ(format.GetAudioQualityName(), expected.Name);
    }
}

TEST(WaveFormat, IsDescribedInOneLine)
{
    XWaveFormat format(2, 44100, 16);
    EXPECT_EQ(format.ToText(), L"Format Tag: 1  Channels: 2  Bits per Sample: 16  Samples Per Second: 44100"
                               L"  Bytes Per Second: 176400  Block Align: 4  CB Size: 0");
    format.MakeExtensible();
    EXPECT_TRUE(format.ToText().EndsWith(L"CB Size: 22  Extensible Sub-Format: 1"));
}

TEST(WaveFormat, KeepsBitDepthsThatAreNotWholeBytes)
{
    XWaveFormat format(2, 48000, 0);
    // 20 bits are stored in 3 bytes, so a stereo frame has 6.
    format.SetValidBits(20);
    EXPECT_EQ(format->nBlockAlign, 6);
    EXPECT_EQ(format->wValidBitsPerSample, 20);
    EXPECT_EQ(format.ToBytes()[20], 0);   // no speaker positions: files store this as a mask of 0
    EXPECT_EQ(format.ToBytes()[23], 0);
    format.SetValidBits(16);
    EXPECT_EQ(format->nBlockAlign, 4);
    EXPECT_EQ(format->wValidBitsPerSample, 16);
}
