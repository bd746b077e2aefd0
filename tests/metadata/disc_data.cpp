/*
 * Checks the ids computed from a table of contents against libdiscid, and the parser of CD-Text
 * against packs made by MakeCDText. The first test collects a Python script and its own results in
 * the same loop and compares the two texts at the end. MakeCDText is shared with the lookup tests.
 */
#include "metadata/cd_text.h"
#include "metadata/disc_ids.h"
#include "metadata/fixture.h"

#include <random>

using namespace std::literals;

// Each pack has 18 bytes: 4 of header, 12 of text and 2 for the CRC. Texts are filled up with
// zeros to whole packs, so 13 characters take (13 + 11) / 12 * 12 = 24 bytes, or two packs.
XMem MakeCDText(const std::vector<std::pair<uint8_t, std::string>> &texts)
{
    XMem response(4);
    for (auto [type, text] : texts) {
        text.resize((text.size() + 11) / 12 * 12);
        for (size_t at = 0; at < text.size(); at += 12) {
            response.insert(response.end(), {type, 0, 0, 0});
            response.insert(response.end(), &text[at], &text[at] + 12);
            // The parser has to accept a CRC of zero as not given, since the texts built here are
            // expected to be read.
            response.insert(response.end(), {0, 0});
        }
    }
    return response;
}

TEST(DiscIds, AreTheSameAsInLibdiscid)
{
    std::mt19937 random(7);
    std::string script = "import libdiscid\n", ours;
    for (const int count : {1, 2, 13, 99, 8, 21}) {
        std::vector<uint32_t> addresses{static_cast<uint32_t>(random() % 3000)};
        for (int i = 0; i < count; ++i)
            addresses.push_back(addresses.back() + 300 + static_cast<uint32_t>(random() % 4000));
        // libdiscid counts from 150 sectors before address 0, hence the additions.
        const auto put = [&](int last, uint32_t leadOut) {
            std::string call =
                "libdiscid.put(1," + std::to_string(last) + "," + std::to_string(leadOut + 150) + ",[";
            for (int i = 0; i < last; ++i)
                call += std::to_string(addresses[i] + 150) + ",";
            return call + "])";
        };
        const uint32_t audioEnd = addresses.back();
        const bool isEnhanced = count == 8 || count == 21;
        // Puts a data track 11400 sectors after the end of the audio and moves the end of the disc
        // behind it.
        if (isEnhanced)
            addresses.insert(addresses.end() - 1, audioEnd + 11400), addresses.back() = audioEnd + 30000;
        const DiscRecord disc = MakeDisc(addresses, {count + 1});
        // The MusicBrainz id covers only the audio tracks and their end, but the CDDB id covers
        // the data track, too.
        script += "print(" + put(count, audioEnd) + ".id," + put(count + isEnhanced, addresses.back()) +
                  ".freedb_id)\n";
        ours += XStr::Printf(L"%s %08x\n", ComputeMusicBrainzDiscId(disc.TOCs),
                             ComputeCDDBDiscId(disc.TOCs.CDTocRawLBA))
                    .ToUTF8();
    }
    EXPECT_EQ(ours, ScratchFolder().Run("/usr/bin/python3 -c '" + script + "'"));
}

TEST(CDText, SupportsEmptyAndRepeatedTexts)
{
    // Index 0 is the disc. A tab repeats the text before it, so "Singer" reaches track 3 through
    // two of them.
    auto text = ParseCDText(
        MakeCDText({{0x80, "\0A title over two packs\0\0Caf\xE9\0"s}, {0x81, "Band\0Singer\0\t\0\t\0"s}}));
    EXPECT_EQ(text[0].Title, L"");
    EXPECT_EQ(text[1].Title, L"A title over two packs");
    EXPECT_EQ(text[2].Title, L"");
    EXPECT_EQ(text[3].Title, L"Café");
    EXPECT_EQ(text[0].Artist, L"Band");
    EXPECT_EQ(text[3].Artist, L"Singer");
}

TEST(CDText, ReadsShiftJIS)
{
    // The pack of type 0x8F selects the character set with its first byte, 0x80. In two-byte text,
    // the end mark and the repeating tab are doubled as well.
    auto text = ParseCDText(
        MakeCDText({{0x80, "\x93\xFA\x96\x7B\0\0\x89\xCC\0\0\t\t\0\0"s}, {0x8F, "\x80\x01\x02"s}}));
    EXPECT_EQ(text[0].Title, L"日本");
    EXPECT_EQ(text[2].Title, L"歌");
}

TEST(CDText, SkipsOnlyTextTypesWithAWrongCRC)
{
    XMem response = MakeCDText({{0x80, "Album\0One\0"s}, {0x81, "Band\0"s}});
    // This is the last byte of the first pack, after the 4 bytes before the packs. Its CRC is now
    // neither zero nor right, so the titles are dropped but the artist stays.
    response[4 + 17] = 1;
    auto text = ParseCDText(response);
    EXPECT_EQ(text[0].Title, L"");
    EXPECT_EQ(text[0].Artist, L"Band");
}
