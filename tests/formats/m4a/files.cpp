// Properties and tags of M4A files, and damaged files.

#include "support/damage.h"
#include "support/lossy_audio.h"

#include <span>

#include <gmock/gmock.h>

// Limits the memory of this test program to 256 MB, so that damaged files can't cause large allocations
// unnoticed.
extern "C" const char *__asan_default_options()
{
    // AddressSanitizer calls this function at its start. Freed memory in its quarantine counts
    // towards the resident memory, so the quarantine is kept small to leave room below the limit.
    return "hard_rss_limit_mb=256:max_allocation_size_mb=256:quarantine_size_mb=16";
}

TEST(M4AFiles, HaveProperties)
{
    // The sample count is that of the source, 1 second at 44100 Hz, so the padding of the encoder
    // must not be counted.
    const struct {
        const char *Arguments;
        std::vector<std::pair<const wchar_t *, const wchar_t *>> Properties;
    } cases[] = {
        {"-c:a aac -b:a 128k",
         {{L"Audio Quality", L"Medium  (Lossy)"},
          {L"Encoder", L"AAC (LC)"},
          {L"Sample Count", L"44,100"},
          {L"Gapless", L"Yes"},
          {L"ID Tag", L"Apple iTunes"},
          {L"Contains", L"ID Tag [Apple iTunes]"}}},
        {"-c:a alac", {{L"Audio Quality", L"Perfect (Lossless)"}, {L"Encoder", L"Apple Lossless (ALAC)"}}},
    };
    ModuleFolder folder;
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise");
    for (const auto &[arguments, expected] : cases) {
        folder.Run("ffmpeg -v error -y -i in.wav -metadata title=x " + std::string(arguments) + " out.m4a");
        NTag properties;
        EXPECT_EQ(folder.ReadTags("out.m4a", &properties).GetValue(L"Title"), L"x");
        for (const auto &[name, value] : expected)
            EXPECT_EQ(properties.GetValue(name), value) << arguments;
        // Atoms at the top level have single quotes, and those inside "moov" have double quotes.
        // Only sizes that don't depend on the audio or the tags are written out, the others are
        // left open.
        EXPECT_THAT(properties.GetValue(L"Atoms").ToUTF8(),
                    testing::ContainsRegex("^'ftyp' 28 bytes,  'free' 8 bytes,  'mdat' [0-9]+ KB,  'moov' .* "
                                           "\\[\"mvhd\" 108 bytes, \"trak\" .*, \"udta\" .*\\]$"));
    }
}

// Texts that have no field are not written to the output, so the source must not be deleted.
TEST(M4AFiles, NameTheTextsThatAreLeftOut)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=0.1 in.m4a; /usr/bin/python3 -c 'import mutagen\n"
               "file = mutagen.File(\"in.m4a\")\n"
               "for code in [\"cpy\", \"aut\", \"isr\", \"lab\", \"url\", \"xyz\", \"phg\"]:"
               " file[\"\\xa9\" + code] = code\n"
               "file[\"ownr\"] = \"Nobody\"; file[\"cprt\"] = \"cpy\"; file.save()'");
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    ASSERT_TRUE(folder.Open(decoder, "in.m4a", request));
    NTag tags;
    tags.FromRaw(request.TagData);
    for (const auto &[field, value] : {std::pair(L"Copyright", L"cpy"),
                                       {L"Author", L"aut"},
                                       {L"ISRC", L"isr"},
                                       {L"Label", L"lab"},
                                       {L"Website", L"url"}})
        EXPECT_EQ(tags.GetValue(field), value);
    // What has no field is listed with separators of "\r". Sorting makes the comparison
    // independent of the order in the file.
    XStrList contents(decoder.GetText(Property::FurtherContents), L"\r");
    contents.Sort();
    EXPECT_EQ(contents, XStrList({L"tag 'ownr'", L"tag '©phg'", L"tag '©xyz'"}));
}

// A wrong bit in a type or a size hides tags.
TEST(M4AFiles, TellThatTagsAreMissing)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=0.1 -metadata title=Song -metadata artist=Them in.m4a");
    const XMem whole = folder.Read("in.m4a");
    const std::string text(whole.begin(), whole.end());
    // Damage counts as noticed if the file can't be opened, if there is a message, or if unknown
    // contents are listed. The lambda leaves the file behind as bit.m4a, which the loop below
    // reads again.
    const auto isNoticed = [&](const XMem &file) {
        folder.Write("bit.m4a", file);
        clQxDecoder decoder;
        STDecoderOpenRequest request;
        return !folder.Open(decoder, "bit.m4a", request) || !folder.TakeInformation().empty() ||
               !decoder.GetText(Property::FurtherContents).IsEmpty();
    };
    const NTag tags = folder.ReadTags("in.m4a");
    // Without this check, a decoder that complains about each file would pass.
    EXPECT_FALSE(isNoticed(whole));
    // The last type is split into two literals because the "A" after "\xA9" would otherwise be
    // read as another hexadecimal digit.
    for (const std::string type : {"udta", "meta", "hdlr", "ilst", "\xA9nam", "data",
                                   "\xA9"
                                   "ART"})
        for (const int offset : {-1, 1, 2}) {   // the size, and the type
            XMem damaged = whole;
            // The search begins at "udta" because types such as "hdlr" also occur earlier, in the
            // description of the track. Offset -1 is the lowest byte of the size, which changes by
            // 4. Offset 1 turns "udta" into "u`ta", as 0x64 ^ 4 is 0x60.
            damaged[text.find(type, text.find("udta")) + static_cast<size_t>(offset)] ^= 4;
            // Damage may go unnoticed if the tags are still read completely. isNoticed must come
            // first, since it writes the file that ReadTags opens.
            EXPECT_TRUE(isNoticed(damaged) || folder.ReadTags("bit.m4a").Tags == tags.Tags) << type << offset;
        }
}

TEST(M4AFiles, KeepTheirAudioWhenTagged)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=1 in.m4a");
    const XMem samples = folder.Decode("in.m4a");
    NTag tags;
    // "\r" separates two values of one field. They must arrive in the file as two entries, which
    // another program confirms, and not as one text with a line break.
    tags.Add(L"Artist", L"One\rTwo");
    EXPECT_TRUE(folder.WriteTags("in.m4a", tags)) << folder.TakeErrors();
    EXPECT_EQ(
        folder.Run("/usr/bin/python3 -c 'import mutagen; print(mutagen.File(\"in.m4a\")[\"\\xa9ART\"])'"),
        "['One', 'Two']\n");
    EXPECT_EQ(folder.ReadTags("in.m4a").GetValue(L"Artist"), L"One\rTwo");
    EXPECT_TRUE(folder.DeleteTags("in.m4a", {L"Artist"}));
    EXPECT_FALSE(folder.ReadTags("in.m4a").Contains(L"Artist"));
    // Writing and deleting tags can move the audio within the file, so the samples are compared
    // after both.
    EXPECT_EQ(folder.Decode("in.m4a"), samples);

    // A file without its end can't be rewritten properly, so this must be reported as a failure.
    folder.Run("head -c 5000 in.m4a >cut.m4a");
    EXPECT_FALSE(folder.DeleteTags("cut.m4a"));
    EXPECT_THAT(folder.TakeErrors(), testing::HasSubstr("Tag write failure: "));
}

TEST(M4AFiles, MayBeQuickTimeFiles)
{
    ModuleFolder folder;
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise");
    for (const std::string codec : {"alac", "aac"}) {
        // The format is QuickTime despite the extension. The second command copies the same
        // packets into an MP4 file, so both must decode to identical samples.
        folder.Run("ffmpeg -v error -y -i in.wav -c:a " + codec +
                   " -f mov mov.m4a; "
                   "ffmpeg -v error -y -i mov.m4a -c copy mp4.m4a");
        NTag properties, expected;
        folder.ReadTags("mov.m4a", &properties);
        folder.ReadTags("mp4.m4a", &expected);
        EXPECT_EQ(properties.GetValue(L"Encoder"), expected.GetValue(L"Encoder"));
        EXPECT_EQ(folder.Decode("mov.m4a"), folder.Decode("mp4.m4a"));
    }
}

// What the user has cut out is still in the file, but players skip it.
TEST(M4AFiles, StayCut)
{
    constexpr uint32_t normalSpeed = 0x10000, length1 = 30000, start2 = 60000, length2 = 40000;
    // Each edit is a length, a start and a speed, where 0x10000 means 1.0 as a fixed-point number.
    // The first list keeps the frames 0 to 30000 and 60000 to 100000, together 70000.
    constexpr uint32_t twoParts[] = {length1, 0, normalSpeed, length2, start2, normalSpeed};
    constexpr uint32_t repeats[] = {100000, 0, normalSpeed, 100000, 0, normalSpeed};   // may never end
    ModuleFolder folder;
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 in.wav synth 3 sine 300:3000");
    for (const std::string codec : {"alac", "aac"}) {
        SCOPED_TRACE(codec);
        // The offset needs two edits. Without "-aac_pns 0", parts of the AAC audio would decode to random
        // noise.
        folder.Run("ffmpeg -v error -y -i in.wav -aac_pns 0 -c:a " + codec +
                   " -movie_timescale 44100 -output_ts_offset 1 whole.m4a");
        // Replaces both edits in place. The 12 bytes skipped are the type, the version and the
        // number of edits. The fields are written highest byte first: 30000 becomes 0, 0, 0x75,
        // 0x30.
        const auto decodeWith = [&](std::span<const uint32_t> edits) {
            XMem file = folder.Read("whole.m4a");
            constexpr std::string_view type = "elst";
            constexpr size_t headerBytes = 12;
            auto at = std::search(file.begin(), file.end(), type.begin(), type.end()) + headerBytes;
            for (const uint32_t field : edits)
                for (int shift = 24; shift >= 0; shift -= 8)
                    *at++ = static_cast<uint8_t>(field >> shift);
            folder.Write("cut.m4a", file);
            return folder.Decode("cut.m4a");
        };
        const XMem whole = folder.Decode("whole.m4a");
        constexpr size_t frameBytes = 4;
        XMem expected(whole.begin(), whole.begin() + length1 * frameBytes);
        expected.insert(expected.end(), whole.begin() + start2 * frameBytes,
                        whole.begin() + (start2 + length2) * frameBytes);
        // Two runs of 100000 frames from the start would be longer than the 132300 frames of the
        // source. Playing audio again is not what a cut does, so the result may exceed the whole
        // by two AAC packets at most.
        EXPECT_LE(decodeWith(repeats).size(), whole.size() + 2048 * frameBytes);
        // This must be the last call of decodeWith, because the seeking test uses the cut.m4a that
        // it leaves behind.
        ExpectSameAudio(decodeWith(twoParts), expected);
        ExpectExactSeeking(folder, "cut.m4a", frameBytes);
    }
}

TEST(M4AFiles, ReportWhatIsWrongWithTheirStructure)
{
    ModuleFolder folder;
    // "TAG" and 125 more bytes have the size of an ID3v1 tag, 128 bytes.
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=1 whole.m4a; "
               "{ cat whole.m4a; printf TAG; head -c 125 /dev/zero; } >tag.m4a; { cat whole.m4a; echo more; "
               "} >more.m4a");
    for (const auto &[file, finding] : {std::pair("whole.m4a", ""),
                                        {"tag.m4a", "File is corrupted, apparent ID3 tag found at the end."},
                                        {"more.m4a", "File is corrupted, garbage found at the end."}}) {
        EXPECT_EQ(folder.Decode(file), folder.Decode("whole.m4a"));
        EXPECT_THAT(folder.TakeInformation(), testing::HasSubstr(finding));
    }
    // Each text contains the empty string, so the loop proves nothing about the intact file. Here
    // its messages are compared exactly.
    folder.Decode("whole.m4a");
    EXPECT_EQ(folder.TakeInformation(), "");
}

TEST(M4AFiles, ReportWhyTheyCannotBeRead)
{
    ModuleFolder folder;
    // The 30 bytes of cut.m4a end just after the first atom, which has 28 bytes in such files. The
    // zeros contain no header of any AAC format.
    folder.Run("ffmpeg -v error -f lavfi -i color=d=1:s=16x16 -c:v mpeg4 -f mp4 video.m4a; "
               "ffmpeg -v error -f lavfi -i sine=d=1 -c:a aac whole.m4a; head -c 30 whole.m4a >cut.m4a; "
               "head -c 9000 /dev/zero >zero.aac; touch empty.m4a");
    const std::pair<const char *, const char *> cases[] = {
        {"video.m4a", "Unable to decode m4a file (no supported audio track found)."},
        {"cut.m4a", "Error opening tag reader."},
        {"empty.m4a", "Error opening tag reader."},
        {"zero.aac", "Unsupported AAC file type."},
    };
    for (const auto &[file, reason] : cases) {
        EXPECT_FALSE(folder.Convert(file, "out.wav", L"Wave")) << file;
        EXPECT_THAT(folder.TakeErrors(), testing::HasSubstr(reason)) << file;
    }
}

TEST(M4AFiles, SurviveRandomDamage)
{
    ModuleFolder folder;
    folder.Run(
        "sox -R -n -r 44100 -c 2 -b 16 in.wav synth 0.5 pinknoise && ffmpeg -v error -i in.wav a.m4a && "
        "ffmpeg -v error -i in.wav -c:a alac b.m4a && ffmpeg -v error -i in.wav c.aac");
    // The fixed seed makes a failure repeatable, as long as the order of the files and the number
    // of rounds stay the same.
    std::mt19937 random(1);
    for (const std::string name : {"a.m4a", "b.m4a", "c.aac"}) {
        XMem file = folder.Read(name);
        for (int round = 0; round < 100; ++round) {
            // Errors are ignored in every second round, so both ways of handling damage are tried.
            folder.SetModuleOption(L"CodecOptions\\m4aIgnoreErrors", round % 2);
            folder.SetModuleOption(L"CodecOptions\\aacIgnoreErrors", round % 2);
            folder.Write("damaged-" + name, Damaged(file, random));
            clQxDecoder decoder;
            STDecoderOpenRequest request;
            // Refusing a damaged file is a valid result. The test is only about crashes, memory
            // and endless output.
            if (!folder.Open(decoder, "damaged-" + name, request))
                continue;
            size_t bytes = 0;
            // Ends at the last block or at the first error, whichever comes first.
            for (STQxAudioBlock block; !block.Last && decoder.DecodeBlock(block);)
                bytes += block.Length;
            // Damaged lengths must not make the decoder produce audio without end. The limit is
            // generous, as intact files stay far below 100 times their size.
            EXPECT_LT(bytes, 100 * file.size());
        }
    }
}
