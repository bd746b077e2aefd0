/*
 * Checks the reading and tagging of CAF files against ffmpeg. Each test lets ffmpeg write files
 * into its own ModuleFolder, then decodes, converts or tags them there and compares hashes, raw
 * samples, tags or messages. Files are often cut, patched or given foreign tags between these
 * steps, so the order of the calls within a test matters. The cases cover sample formats, ranges,
 * channel order, tag edits, truncation and random damage.
 */
#include "core/byte_order.h"
#include "support/damage.h"
#include "support/id3_footer.h"
#include "support/module_folder.h"

#include <span>

#include <gmock/gmock.h>

using testing::HasSubstr;

// The fixed seed makes each run produce the same stereo noise, so files from separate runs can be
// compared. The source has 48000 Hz by default, which gives 14400 frames. Callers append output
// options and a file name.
static const std::string Noise = "ffmpeg -v error -y -f lavfi -i anoisesrc=d=0.3:seed=1 -ac 2 ";

TEST(CAFDecoder, MatchesFFmpegInAllSampleFormats)
{
    ModuleFolder folder;
    for (const std::string codec :
         {"s8", "s16be", "s16le", "s24be", "s24le", "s32be", "s32le", "f32be", "f32le", "f64be", "f64le"}) {
        folder.Run(Noise + "-c:a pcm_" + codec + " in.caf");
        ASSERT_TRUE(folder.Convert("in.caf", "out.wav", L"Wave")) << codec << folder.TakeErrors();
        EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("in.caf")) << codec;
    }
    // The last codec of the loop is left in in.caf. Its frames have two samples of 64 bits, hence
    // the 16 bytes.
    const XMem all = folder.Decode("in.caf");
    // The last argument counts from the start of the range: the decoder opens frames 100 to 900
    // and seeks to 5, so output begins at frame 105.
    EXPECT_TRUE(folder.Decode("in.caf", 100, 900, 5) == XMem(all.begin() + 105 * 16, all.begin() + 900 * 16));

    folder.Run(Noise + "-c:a alac in.caf");
    EXPECT_FALSE(folder.Convert("in.caf", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("Only uncompressed CAF files are supported."));
}

// Compressed files state how much of their audio is padding of the codec.
TEST(CAFDecoder, StatesTheLengthOfCompressedAudio)
{
    ModuleFolder folder;
    folder.Run(Noise + "-c:a alac in.caf");
    XMem file = folder.Read("in.caf");
    constexpr std::string_view name = "pakt";
    const auto table = std::search(file.begin(), file.end(), name.begin(), name.end());
    // Also fails if the chunk was not found, as the search then returns the end. The 36 bytes are
    // the 20 that are skipped below and 16 of counts.
    ASSERT_LT(table, file.end() - 36);
    XMem counts;   // valid, priming and remaining frames
    // 14400 valid and 1984 remaining frames make 16384, which is four ALAC packets of 4096. At
    // 48000 Hz the valid ones last the 300 ms expected below.
    AppendBigEndian(counts, 14400, 8);
    AppendBigEndian(counts, 0);
    AppendBigEndian(counts, 1984);
    // Skips the chunk's type (4 bytes), its size (8) and the number of packets (8).
    std::ranges::copy(counts, table + 20);
    folder.Write("in.caf", file);
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    request.FileName = folder.Path("in.caf");
    request.Flags = STDecoderOpenRequest::AudioInfo | STDecoderOpenRequest::AudioProps;
    ASSERT_TRUE(LoadDecoderForFile(request.FileName, decoder, {}) && decoder.Open(request));
    NTag properties;
    properties.FromRaw(request.PropsData);
    EXPECT_EQ(properties.GetValue(L"Sample Count"), L"14,400");
    EXPECT_EQ(properties.GetValue(L"Channel Mapping"), L"Left, Right");
    EXPECT_EQ(request.Info.Lengthmsec, 300);
}

TEST(CAFDecoder, KeepsItsAudioWhenTagged)
{
    ModuleFolder folder;
    // In a file that was written to a pipe, the audio chunk states no size.
    folder.Run(Noise + "-bitexact -f caf - > open.caf; " + Noise +
               "-metadata artist=Them -metadata title=Old tagged.caf; cp open.caf front.caf");
    // One hash serves for all three files, since the seed gives them the same audio.
    const std::string audio = folder.Hash("open.caf");
    NTag tags;
    tags.Add(L"Title", L"A much longer title, für alle");
    tags.Add(L"Artist", L"Björk\r東京");
    for (const std::string name : {"open.caf", "tagged.caf", "front.caf"}) {
        folder.SetModuleOption(L"Tagging\\CAFInfoPos", name == "front.caf");
        ASSERT_TRUE(folder.WriteTags(name, tags)) << folder.TakeErrors();
        // Sorting makes the result independent of the order in which ffprobe lists the tags. Two
        // artists, separated by \r here, appear to other programs as one text with a semicolon,
        // and must be two again when read back.
        EXPECT_EQ(
            folder.Run("ffprobe -v error -show_entries format_tags=title,artist -of default=nw=1:nk=1 " +
                       name + " | sort"),
            "A much longer title, für alle\nBjörk; 東京\n");
        EXPECT_EQ(folder.ReadTags(name).GetValue(L"Artist"), L"Björk\r東京");
        EXPECT_EQ(folder.Hash(name), audio) << name;
    }
    // The lower-case name must also match the tag that was written as Title.
    ASSERT_TRUE(folder.DeleteTags("tagged.caf", {L"title"}));
    EXPECT_EQ(folder.ReadTags("tagged.caf").GetValue(L"Artist"), L"Björk\r東京");
    EXPECT_FALSE(folder.ReadTags("tagged.caf").Contains(L"Title"));

    // Other programs append tags of other kinds.
    XMem appended = folder.Read("open.caf");
    // The second tag is ID3v1, which must be the last 128 bytes of a file: 3 of "TAG", 4 of the
    // title and 121 zeros.
    for (const std::string &tag :
         {MakeID3WithFooter({{"TIT2", "Song"}, {"TCOM", "Bach"}}), "TAGSong" + std::string(121, 0)})
        appended.insert(appended.end(), tag.begin(), tag.end());
    folder.Write("appended.caf", appended);
    const XMem samples = folder.Decode("open.caf");
    EXPECT_TRUE(folder.Decode("appended.caf") == samples);
    tags.SetValue(L"Title", L"Tune");
    ASSERT_TRUE(folder.WriteTags("appended.caf", tags)) << folder.TakeErrors();
    EXPECT_EQ(folder.ReadTags("appended.caf").GetValue(L"Title"), L"Tune");
    // Starting 125 bytes before the end skips "TAG", so this reads the title in the ID3v1 tag,
    // which must change too.
    EXPECT_EQ(folder.Run("tail -c 125 appended.caf | head -c 4"), "Tune");
    // The edit did not name the composer, so the one from the ID3v2 tag must remain.
    EXPECT_EQ(folder.ReadTags("appended.caf").GetValue(L"Composer"), L"Bach");
    ASSERT_TRUE(folder.DeleteTags("appended.caf", {L"Composer"}));
    EXPECT_FALSE(folder.ReadTags("appended.caf").Contains(L"Composer"));
    EXPECT_TRUE(folder.Decode("appended.caf") == samples);

    // The audio alone has 57600 bytes, so 9000 bytes can't hold all of it.
    folder.Run("head -c 9000 tagged.caf > cut.caf; cp cut.caf before; touch empty.caf");
    EXPECT_FALSE(folder.WriteTags("cut.caf", tags) || folder.WriteTags("empty.caf", tags));
    folder.Run("cmp cut.caf before");
}

// The channels may have any order. The test changes the layout of a 5.1 file to one with another order.
TEST(CAFDecoder, UsesTheStoredSpeakersAsAIFFDoes)
{
    ModuleFolder folder;
    // The quotation mark stays open here. Each command that is appended must close it after the
    // channel layout.
    const std::string tones = "ffmpeg -v error -f lavfi -i 'aevalsrc=d=0.1:exprs=";
    folder.Run(tones + "sin(t*100)|sin(t*200)|sin(t*300)|sin(t*400)|sin(t*500)|sin(t*600):c=5.1' in.wav");
    // Byte 121 in the layout tag means L R C LFE Ls Rs, and 123 means L C R Ls Rs LFE. Only the
    // tag is patched, so the samples keep their places but get other speakers. The channelmap
    // filter makes the expected Wave order from them. labels.caf states the same order by six
    // descriptions of 20 bytes instead, with a tag of 0. Its chunk size is 12 + 6 * 20 = 132,
    // which fits in the last byte of the size field.
    folder.Run(R"(ffmpeg -v error -i in.wav -c:a pcm_s16be in.caf; ffmpeg -v error -i in.wav in.aiff
ffmpeg -v error -i in.wav -af 'channelmap=0|2|1|5|3|4:5.1' sorted.wav
python3 -c '
for name, start in ("in.aiff", 20), ("in.caf", 64):
    file = open(name, "rb").read()
    assert file[start:start + 4] == bytes((0, 121, 0, 6))
    open(name, "wb").write(file[:start + 1] + bytes([123]) + file[start + 2:])
labels = b"".join(bytes((0, 0, 0, label)) + bytes(16) for label in (1, 3, 2, 5, 6, 4))
chunk = bytes((12 + len(labels),)) + bytes(11) + bytes([6]) + labels
open("labels.caf", "wb").write(file[:start - 1] + chunk + file[start + 12:])')");
    for (const std::string name : {"in.caf", "in.aiff", "labels.caf"}) {
        ASSERT_TRUE(folder.Convert(name, "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("sorted.wav")) << name;
    }
    // Quad has four channels as well, so the number of channels alone does not give the right
    // layout.
    for (const std::string name : {"four.caf", "four.aiff"}) {
        folder.Run(tones + "0.1|0.2|0.3|0.4:c=4.0' " + name);
        ASSERT_TRUE(folder.Convert(name, "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_EQ(folder.Run("ffprobe -v error -show_entries stream=channel_layout -of csv=p=0 out.wav"),
                  "4.0\n");
    }
}

TEST(CAFDecoder, DecodesTruncatedFiles)
{
    ModuleFolder folder;
    // With frames of 4 bytes, an odd length can cut the file within a sample.
    folder.Run(Noise + "in.caf; head -c 30001 in.caf > cut.caf");
    const XMem all = folder.Decode("in.caf");
    // An intact file gives no message, so the one expected below must come from the cut file.
    EXPECT_EQ(folder.TakeInformation(), "");
    ASSERT_TRUE(folder.Convert("cut.caf", "out.wav", L"Wave")) << folder.TakeErrors();
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("its end is missing"));
    const XMem left = folder.Decode("cut.caf");
    EXPECT_GT(left.size(), 25000u);
    EXPECT_TRUE(std::ranges::equal(left, std::span(all).first(left.size())));
}

TEST(CAFDecoder, SurvivesAnyDamage)
{
    ModuleFolder folder;
    // A hundredth of a second keeps the file small, so that damage hits the headers more often.
    folder.Run(Noise + "-t 0.01 -metadata title=Song in.caf");
    const XMem whole = folder.Read("in.caf");
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        folder.Write("bad.caf", Damaged(whole, random));
        // Success and failure are both allowed. The test only requires that the call returns.
        folder.Convert("bad.caf", "out.wav", L"Wave");
        folder.TakeErrors();
    }
}
