/*
 * Encodes fixed samples and compares the files with stored results, so any change in the encoder's
 * output shows, even one that still decodes. Very short inputs are compared byte by byte as hex
 * text; long generated signals are compared by size and MD5 digest. Each file is also decoded
 * again and must return its samples. The stored values hold only while TestSignal produces exactly
 * the same bytes.
 */
#include "ape_files.h"

#include "support/print_text.h"

#include <cmath>

// Compares the checksums of encoded files with those of known correct files.

namespace
{

XMem Samples16(const std::vector<int16_t> &values)
{
    // Copies the values as they lie in memory, which gives little-endian samples on a
    // little-endian machine.
    auto *bytes = reinterpret_cast<const uint8_t *>(values.data());
    return XMem(bytes, bytes + 2 * values.size());
}

// Makes silence, equal channels, clicks of full scale, and two triangle waves with a little noise.
XMem TestSignal(int bits, int channels)
{
    // Falls from period to zero (or one, if the period is odd) and rises again: for period 400, t
    // = 0 gives 400, t = 200 gives 0 and t = 300 gives 200.
    const auto triangle = [](int t, int period) { return std::abs(2 * (t % period) - period); };
    XMem samples;
    uint32_t random = 1;
    for (int t = 0; t < 300001; ++t) {
        // The unsigned product wraps at 32 bits, so the sequence is the same on every run and
        // platform. The top byte gives noise from -128 to 127.
        random = random * 1664525 + 1013904223;
        const int noise = static_cast<int>(random >> 24) - 128;
        // Without the noise this stays between -9750 and 9850, so only the clicks below reach full
        // scale.
        int left = 40 * triangle(t, 400) + 100 * triangle(t, 37) - 9850 + noise;
        int right = 30 * triangle(t, 301) - 4500 - noise;
        int low = random >> 8 & 255;
        if (t % 5000 == 4999) {
            left = 32767;
            right = -32768;
        }
        // The order of these steps matters. A click at t = 149999 first sets the channels to
        // opposite extremes, then this makes both 32767. Clicks in the silent range are erased.
        // With frames of 73728 blocks, silence fills the second frame and equal channels the
        // third.
        if (t >= 147456 && t < 221184)
            right = left;
        if (t >= 73728 && t < 147456)
            left = right = low = 0;
        for (const int value : {left, right}) {
            // Eight-bit samples are unsigned with silence at 128: 32767 becomes 255 and -32768
            // becomes 0.
            if (bits == 8)
                samples.push_back(static_cast<uint8_t>((value >> 8) + 128));
            // The extra low byte goes first, which makes a little-endian 24-bit sample with the
            // value in its upper 16 bits.
            if (bits == 24)
                samples.push_back(static_cast<uint8_t>(low));
            if (bits > 8) {
                samples.push_back(static_cast<uint8_t>(value));
                samples.push_back(static_cast<uint8_t>(value >> 8));
            }
            if (channels == 1)
                break;
        }
    }
    return samples;
}

}   // namespace

TEST(ApeCheckValues, MatchForSmallFiles)
{
    const struct {
        ApeFormat Format;
        std::vector<int16_t> Samples;
        const wchar_t *File;
    } cases[] = {
        {{.Level = 1000, .Channels = 1},
         {0, 5, -3, 1000, -1000, 32767, -32768, 7},
         L"4d414320960f0000340000001800000004000000000000002400000000000000"
         L"00000000b354e5ebc27eafdf954bf0605a58e659e80320000020010008000000"
         L"010000001000010044ac000050000000c78105443500000039692522c2c24aab"
         L"15a00000fe6bbf8388bb3d00007295b600000000"},
        {{.Level = 2000},
         {1, -1, 100, -100, 3000, 2999, -32768, 32767},
         L"4d414320960f0000340000001800000004000000000000002000000000000000"
         L"000000009a591c5b52d059f9708f2839b24e19ced00720000020010004000000"
         L"010000001000020044ac00005000000001c64c1ef59800006b5d2a59fc4f0ca0"
         L"3100243517f304b80000002300000000"},
        {{.Level = 1000},
         {0, 0},
         L"4d414320960f0000340000001800000004000000000000001000000000000000"
         L"00000000bb576143bc6491eab61cd6ca0b7d6231e80320000020010001000000"
         L"010000001000020044ac0000500000008e6fa290070000000000010000000000"},
    };
    const ScratchFolder folder;
    for (const auto &test : cases) {
        WriteApe(folder / "small.ape", test.Format, Samples16(test.Samples));
        const XMem file = folder.Read("small.ape");
        // The whole file is compared as text, so a failure shows which bytes differ.
        EXPECT_EQ(XStr::FromBytesHex(file.data(), file.size()).Lower(), test.File);
        EXPECT_EQ(ReadApe(file), Samples16(test.Samples));
    }
}

TEST(ApeCheckValues, MatchForAllFormats)
{
    const struct {
        int Bits, Channels, Level;
        size_t Size;
        const wchar_t *Digest;
    } cases[] = {
        {8, 1, 2000, 62208, L"418f2aa05df33215ed892b39dbdd0fdd"},
        {8, 2, 4000, 153408, L"22fb4d5cae6589b335ca087fe97ed2a9"},
        {16, 1, 1000, 268868, L"6dbad49c9c6963eab3774b7c8509f2c9"},
        {16, 2, 1000, 419820, L"d6233a13996e52ad1003c9acbca9867e"},
        {16, 2, 2000, 410460, L"249475687ae866c804ae7d81373eaf72"},
        {16, 2, 3000, 418380, L"042ee7227700d31eabb481005f6565eb"},
        {16, 2, 4000, 470548, L"7189e7ee666468668fcc55d1bdba8165"},
        {16, 2, 5000, 465708, L"1af060ae5c964e8b1ab4e512b87860ad"},
        {24, 1, 3000, 484808, L"f1a15081fd407f881e81109a43b915e0"},
        {24, 2, 1000, 801584, L"ef572401d49ea17b87e91a5e7b44eab8"},
        {24, 2, 4000, 876388, L"2e5cf61a1812b2bd53abc91127a3ee0e"},
    };
    const ScratchFolder folder;
    for (const auto &test : cases) {
        SCOPED_TRACE(testing::Message()
                     << test.Bits << " bits, " << test.Channels << " channels, " << test.Level);
        const XMem samples = TestSignal(test.Bits, test.Channels);
        // ApeFormat takes level, channels and bits, the reverse of the order in the table above.
        WriteApe(folder / "signal.ape", {test.Level, test.Channels, test.Bits, 44100}, samples);
        const XMem file = folder.Read("signal.ape");
        // The size is checked apart from the digest, because it tells whether the compression
        // itself changed or only the contents.
        EXPECT_EQ(file.size(), test.Size);
        EXPECT_EQ(DigestOf(file), test.Digest);
        EXPECT_EQ(ReadApe(file), samples);
    }
}
