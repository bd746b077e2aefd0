/*
 * Runs the Ogg Vorbis decoder on streams that sox, oggenc and other programs make inside a
 * ModuleFolder, then compares samples, tags and messages with the results of independent tools or
 * with values worked out from the input. Several tests cut, flip or overwrite bytes of such
 * streams to see which damage is corrected, reported or refused. A folder carries its settings and
 * collected messages from one call to the next, so the order of steps within a test matters:
 * messages are taken after the decode that caused them, before a later check expects silence.
 */
#include "support/child.h"
#include "support/damage.h"
#include "support/lossy_audio.h"
#include "tags/vorbis/ogg_pages.h"

#include <gmock/gmock.h>

#include <chrono>

using testing::HasSubstr;

TEST(VorbisDecoder, MatchesOggdec)
{
    ModuleFolder folder;
    // The second file is the opposite extreme of the first: two seconds of mono at 8000 Hz with
    // the highest quality, against 40 seconds of stereo at 44100 Hz with the default quality.
    folder.Run(
        "sox -n -r 44100 -c 2 -b 16 in.wav synth 40 pinknoise synth 40 sine mix 200:2000; oggenc -Q in.wav;"
        "sox in.wav -r 8000 -c 1 low.wav trim 0 2; oggenc -Q -q 10 low.wav");
    for (const std::string name : {"in", "low"}) {
        // With -R oggdec writes bare samples without a WAV header, so its file can be compared
        // directly with the decoded bytes.
        folder.Run("oggdec -Q -R -o theirs " + name + ".ogg");
        ExpectSameAudio(folder.Decode(name + ".ogg"), folder.Read("theirs"));
    }
    EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
}

TEST(VorbisDecoder, ReturnsTheChosenFormat)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 1 -b 16 in.wav synth 1 sine 440; oggenc -Q in.wav");
    // One second of mono is 44100 samples, which makes 88200 bytes as 16-bit integers. After the
    // option is set to 1, the same file must give 176400 bytes, because a float takes four.
    EXPECT_EQ(folder.Decode("in.ogg").size(), 44100u * sizeof(int16_t));
    folder.SetModuleOption(L"CodecOptions\\OggDecodeTo", 1);
    EXPECT_EQ(folder.Decode("in.ogg").size(), 44100u * sizeof(float));
}

TEST(VorbisDecoder, SeeksExactly)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 40 pinknoise; oggenc -Q in.wav");
    ExpectExactSeeking(folder, "in.ogg", 4);
    const XMem all = folder.Decode("in.ogg");
    // The last argument counts from the start of the range and not from the start of the file:
    // range 100000 to 1500001 with a seek to 5 must begin at frame 100005. A stereo 16-bit frame
    // has 4 bytes, so the expected bytes are 400020 to 6000004, with the end excluded.
    EXPECT_TRUE(folder.Decode("in.ogg", 100000, 1500001, 5) ==
                XMem(all.begin() + 100005 * 4, all.begin() + 1500001 * 4));
}

TEST(VorbisDecoder, KeepsTheChannelOrder)
{
    ModuleFolder folder;
    for (size_t channels = 1; channels <= 8; ++channels) {
        const std::vector<int> tones = MakeTones(folder, channels, "in.wav");
        folder.Run("oggenc -Q in.wav");
        // Each channel carries its own tone, so a swapped pair shows up as a different order of
        // the frequencies. The decoded order differs from that of FFmpeg, in which the tones are
        // listed, and is converted first.
        EXPECT_EQ(ToFFmpegChannelOrder(FindTones(folder.Decode("in.ogg"), channels, 48000)), tones);
        STDecoderOpenRequest request;
        clQxDecoder decoder;
        ASSERT_TRUE(folder.Open(decoder, "in.ogg", request));
        // Mono and stereo must leave the mask at 0. From three channels on, the default mask for
        // that number is expected.
        EXPECT_EQ(request.Info.WFXEx.dwChannelMask, channels > 2 ? DefaultChannelMask(channels) : 0);
    }
}

TEST(VorbisDecoder, DecodesConcatenatedFilesAsOne)
{
    ModuleFolder folder;
    // The two parts last 1.1 and 1.2 seconds and have serial numbers 1 and 2. The third stream
    // differs in its sample rate, which makes changes.ogg a file whose format changes in the
    // middle.
    folder.Run("for i in 1 2; do sox -n -r 44100 -c 2 -b 16 $i.wav synth 1.$i pinknoise; oggenc -Q -s $i "
               "$i.wav; done;"
               "sox 1.wav -r 48000 other.wav; oggenc -Q -s 3 other.wav;"
               "cat 1.ogg 2.ogg > both.ogg; cat 1.ogg other.ogg > changes.ogg");
    XMem both = folder.Decode("1.ogg");
    const XMem second = folder.Decode("2.ogg");
    both.insert(both.end(), second.begin(), second.end());
    EXPECT_TRUE(folder.Decode("both.ogg") == both);
    // Here the second part is encoded again with serial number 1, so neighbouring streams can't be
    // told apart by their serial numbers. The audio is that of both.ogg twice.
    folder.Run("oggenc -Q -s 1 2.wav -o same.ogg; cat 1.ogg same.ogg both.ogg > repeated.ogg");
    XMem twice = both;
    twice.insert(twice.end(), both.begin(), both.end());
    EXPECT_TRUE(folder.Decode("repeated.ogg") == twice) << "serial numbers 1, 1, 1 and 2";
    // Seeking by the length of both.ogg, 48510 + 52920 = 101430 frames, lands exactly where the
    // third stream starts, so what remains must be the second half.
    EXPECT_TRUE(folder.Decode("repeated.ogg", 0, -1, std::ssize(both) / 4) == both);
    EXPECT_FALSE(folder.Convert("changes.ogg", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("Audio format changed in mid-file."));
}

TEST(VorbisDecoder, DelegatesOtherCodecs)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 48000 -c 2 -b 16 in.wav synth 1 pinknoise; flac -s --ogg in.wav -o flac.ogg;"
               "opusenc --quiet in.wav opus.ogg; cp opus.ogg direct.opus; oggenc -Q in.wav -o vorbis.ogg;"
               "oggz-merge vorbis.ogg opus.ogg -o two.ogg");
    EXPECT_TRUE(folder.Decode("flac.ogg") == folder.Decode("in.wav"));
    EXPECT_TRUE(folder.Decode("opus.ogg") == folder.Decode("direct.opus"));
    // With two audio streams in one file, FFmpeg's choice of stream is the reference.
    folder.Run("ffmpeg -v error -i two.ogg -f s16le two.raw");
    EXPECT_TRUE(folder.Decode("two.ogg") == folder.Read("two.raw"));
    // The printf makes a minimal ID3v2.4 tag: a 10-byte header that states a size of 5, followed
    // by the 5 bytes "hello".
    folder.Run("ffmpeg -v error -f lavfi -i testsrc=d=1:s=64x64 -i vorbis.ogg -c:a copy film.ogg;"
               "printf 'ID3\\4\\0\\0\\0\\0\\0\\5hello' | cat - vorbis.ogg >id3.ogg");
    NTag tags;
    tags.Add(L"Title", L"Song");
    // Both files interleave the Vorbis stream with another one, so rewriting the comments must
    // leave the pages of the other stream in order. oggz-validate prints nothing for a valid file.
    for (const std::string file : {"two.ogg", "film.ogg"}) {
        EXPECT_TRUE(folder.WriteTags(file, tags)) << folder.TakeErrors();
        EXPECT_EQ(folder.ReadTags(file).GetValue(L"Title"), L"Song") << file;
        EXPECT_EQ(folder.Run("oggz-validate " + file), "");
    }

    clQxDecoder decoder;
    ASSERT_TRUE(decoder.LoadByName(L"Ogg Vorbis") && decoder.Create({}));
    // The query itself succeeds even for a missing file. The answer is in Number, which is 1 for
    // Vorbis, also behind an ID3 tag, and 0 for Opus, although that is an Ogg file too.
    for (const auto &[name, canWrite] :
         {std::pair("vorbis.ogg", 1u), {"id3.ogg", 1u}, {"opus.ogg", 0u}, {"missing.ogg", 0u}}) {
        STModuleValue value;
        value.Text1 = folder.Path(name);
        EXPECT_TRUE(decoder.Get(Property::CanWriteIDTags, value));
        EXPECT_EQ(value.Number, canWrite) << name;
    }
}

// Some programs write ID3v2 tags before the first page, even with pictures.
TEST(VorbisDecoder, AcceptsAnyCodecAfterALongTag)
{
    ModuleFolder folder;
    // The size in an ID3v2 header has 7 bits per byte. Octal 22 is 18, in the third byte from the
    // end, so the tag states 18 * 128 * 128 = 294912 bytes, exactly the number of zeros that
    // follow.
    folder.Run("sox -n -r 48000 -c 2 -b 16 in.wav synth 1 pinknoise; flac -s --ogg in.wav -o flac.ogg;"
               "opusenc --quiet in.wav opus.ogg; oggenc -Q -t Song in.wav -o vorbis.ogg;"
               "{ printf 'ID3\\3\\0\\0\\0\\22\\0\\0'; head -c 294912 /dev/zero; } >tag");
    for (const std::string file : {"flac.ogg", "opus.ogg", "vorbis.ogg"}) {
        folder.Run("cat tag " + file + " >tagged.ogg");
        EXPECT_TRUE(folder.Decode("tagged.ogg") == folder.Decode(file)) << file;
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "") << file;
    }
    // The loop leaves its last file behind, so vorbis.ogg must stay at the end of the list for
    // this title to be found.
    EXPECT_EQ(folder.ReadTags("tagged.ogg").GetValue(L"Title"), L"Song");
}

TEST(VorbisDecoder, ChangesAllTagsOfAFileOrNone)
{
    const ModuleFolder folder;
    // The file gets two titles: one in the Vorbis comment from oggenc and one in an ID3 tag, which
    // mutagen puts in front of the first page. Writing tags must update both.
    folder.Run("sox -n -r 48000 -c 2 -b 16 in.wav synth 1 pinknoise; oggenc -Q -t Old in.wav -o in.ogg;"
               "/usr/bin/python3 -c 'from mutagen.id3 import ID3, TIT2\n"
               "tag = ID3()\ntag.add(TIT2(text=\"Old\"))\ntag.save(\"in.ogg\")'");
    const XMem before = folder.Read("in.ogg");
    const std::string titles =
        "/usr/bin/python3 -c 'from mutagen.id3 import ID3\nprint(ID3(\"in.ogg\")[\"TIT2\"])';"
        "ffprobe -v error -of csv -show_entries stream_tags=title in.ogg; oggz-validate in.ogg";
    NTag tags;
    tags.Add(L"Title", L"New");
    tags.Add(L"Comment", std::wstring(9000, L'x'));   // needs a further page
    // The limit leaves 1000 bytes of room, but the comment alone has 9000, so writing fails
    // midway. It is set in a child process because it would otherwise stay in force for the rest
    // of the tests.
    EXPECT_FALSE(RunInChild([&] {
        LimitFileSize(before.size() + 1000);
        return folder.WriteTags("in.ogg", tags);
    }));
    EXPECT_TRUE(folder.Read("in.ogg") == before);
    EXPECT_TRUE(folder.WriteTags("in.ogg", tags));
    // The first line is the title from the ID3 tag, the second the one from the Vorbis comment.
    // Output of oggz-validate would appear behind them and fail the comparison.
    EXPECT_EQ(folder.Run(titles), "New\nstream,New\n");
    tags.TakeValue(L"Title");
    tags.Add(L"Title", L"Newest");
    EXPECT_TRUE(folder.WriteTags("in.ogg", tags));
    EXPECT_EQ(folder.Run(titles), "Newest\nstream,Newest\n");
}

TEST(VorbisDecoder, ReportsDamageAsTheSettingsSay)
{
    ModuleFolder folder;
    // Two gaps of 6000 zero bytes are written into the file without changing its length. oggdec
    // may return an error for such input, which must not stop the test.
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 40 pinknoise; oggenc -Q in.wav -o bad.ogg;"
               "for at in 60000 300000; do dd if=/dev/zero of=bad.ogg bs=1 seek=$at count=6000 conv=notrunc "
               "status=none; done;"
               "oggdec -Q -R -o theirs bad.ogg 2>/dev/null || true");
    constexpr char message[] = "Error ogg vorbis audio stream is corrupted.";
    ExpectSameAudio(folder.Decode("bad.ogg"), folder.Read("theirs"));
    // Without a setting the damage is only a note: decoding goes on, and the message must stand at
    // the very start of the information.
    EXPECT_EQ(folder.TakeInformation().find(message), 0u);
    // Value 2 keeps the damage quiet and the conversion succeeds; value 1, set below, turns the
    // same damage into an error that fails the conversion.
    folder.SetModuleOption(L"CodecOptions\\OggReportErrors", 2);
    EXPECT_TRUE(folder.Convert("bad.ogg", "out.wav", L"Wave"));
    EXPECT_EQ(folder.TakeInformation() + folder.TakeErrors(), "");
    folder.SetModuleOption(L"CodecOptions\\OggReportErrors", 1);
    EXPECT_FALSE(folder.Convert("bad.ogg", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr(message));
}

// The tests include files of other codecs, which use the same code.
TEST(VorbisDecoder, CorrectsWrongBits)
{
    ModuleFolder folder;
    folder.Run(
        "sox -n -r 48000 -c 2 -b 16 in.wav synth 10 pinknoise; oggenc -Q in.wav; opusenc --quiet in.wav "
        "in.opus; speexenc in.wav in.spx 2>/dev/null");
    for (const char *name : {"in.ogg", "in.opus", "in.spx"}) {
        const XMem whole = folder.Read(name), audio = folder.Decode(name);
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
        // The last place is in the header of the last page.
        const std::string_view text(reinterpret_cast<const char *>(whole.data()), whole.size());
        // Byte 5 of an Ogg page holds its flags, and 4 is the bit that marks the end of the
        // stream. Flipping it in the last page therefore damages the end mark itself and not audio
        // data.
        for (const size_t place : {whole.size() / 2, whole.size() - 1, text.rfind("OggS") + 5}) {
            XMem damaged = whole;
            damaged[place] ^= 4;
            folder.Write(std::string("bit-") + name, damaged);
            EXPECT_TRUE(folder.Decode(std::string("bit-") + name) == audio) << name << " " << place;
            EXPECT_THAT(folder.TakeInformation(), HasSubstr("wrong bits, which were corrected"));
        }
    }
}

TEST(VorbisDecoder, WarnsIfTheStartOrTheEndIsMissing)
{
    ModuleFolder folder;
    folder.Run(
        "sox -n -r 48000 -c 2 -b 16 in.wav synth 10 pinknoise; oggenc -Q in.wav; opusenc --quiet in.wav "
        "in.opus; for f in in.ogg in.opus; do head -c 50000 $f > cut-$f; (cat $f; printf TAG; head -c 125 "
        "/dev/zero) > tagged-$f; (cat $f; head -c 5000 /dev/zero) > padded-$f; (cat cut-$f; head -c 90000 "
        "/dev/zero) > zeros-$f; (cat cut-$f; head -c 90000 in.wav) > garbage-$f; done");
    // unmarked- lacks the end flag on its last page. For late- the first page with a position
    // above 0, which is the first one with finished audio, is removed as well. Writing a page
    // through mutagen computes its checksum anew, so neither file has invalid pages.
    folder.Run(R"(/usr/bin/python3 - <<'EOF'
from mutagen.ogg import OggPage
for name in "in.ogg", "in.opus":
    pages = []
    with open(name, "rb") as file:
        while not pages or not pages[-1].last:
            pages.append(OggPage(file))
    pages[-1].last = False
    open("unmarked-" + name, "wb").write(b"".join(page.write() for page in pages))
    del pages[next(number for number, page in enumerate(pages) if page.position > 0)]
    open("late-" + name, "wb").write(b"".join(page.write() for page in pages))
EOF
)");
    for (const std::string name : {"in.ogg", "in.opus"}) {
        for (const std::string kind : {"cut-", "zeros-", "garbage-"}) {
            // The 50000 bytes that were kept must still give more than one second of audio, 192000
            // bytes. Zeros or WAV data behind the cut must not hide that the end is missing.
            EXPECT_GT(folder.Decode(kind + name).size(), 48000u * 4);
            EXPECT_THAT(folder.TakeInformation(), HasSubstr("its end is missing")) << kind << name;
        }
        EXPECT_LT(folder.Decode("late-" + name).size(), folder.Decode(name).size());
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("what came before is missing"));
        // A 128-byte block that begins with TAG, or 5000 zeros, after a complete stream is no
        // damage, so neither the audio nor the messages may change.
        EXPECT_TRUE(folder.Decode("tagged-" + name) == folder.Decode(name));
        EXPECT_TRUE(folder.Decode("padded-" + name) == folder.Decode(name));
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
        EXPECT_TRUE(folder.Decode("unmarked-" + name) == folder.Decode(name));
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("does not mark the end"));
    }
}

TEST(VorbisDecoder, RejectsFilesWithoutAudio)
{
    ModuleFolder folder;
    // The first 6000 bytes hold the beginning of the headers but not enough to output any audio.
    // The conversion must then fail instead of leaving an empty WAV file.
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 5 pinknoise; oggenc -Q in.wav -o whole.ogg;"
               "head -c 6000 whole.ogg > cut.ogg");
    EXPECT_FALSE(folder.Convert("cut.ogg", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("Decoder produced no output."));
}

TEST(VorbisDecoder, SurvivesAnyDamage)
{
    ModuleFolder folder;
    folder.Run(
        "sox -n -r 44100 -c 2 -b 16 in.wav synth 5 pinknoise; oggenc -Q -s 1 -t Title in.wav -o good.ogg");
    const XMem good = folder.Read("good.ogg");
    // The fixed seed gives the same damage in each run, so the round number in a failure is enough
    // to find the case again.
    std::mt19937 random(7);
    for (int round = 0; round < 150; ++round) {
        folder.Write("bad.ogg", Damaged(good, random));
        const auto start = std::chrono::steady_clock::now();
        // The result is ignored because damage can be harmless or fatal. What counts is that the
        // decoder neither crashes nor hangs, hence the time limit.
        folder.Convert("bad.ogg", "out.wav", L"Wave");   // may succeed or fail
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60)) << round;
    }
}

TEST(VorbisDecoder, DescribesTheStream)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise; oggenc -Q -q 6 -t Title in.wav");
    NTag properties;
    EXPECT_EQ(folder.ReadTags("in.ogg", &properties).GetValue(L"Title"), L"Title");
    // Two seconds at 44100 Hz are 88,200 samples per channel. The encoder text is what the
    // installed library writes into the stream, so it changes with that library.
    for (const auto &[name, value] :
         {std::pair(L"Encoder", "Xiph.Org libVorbis I 20200704 (Reducing Environment)"),
          {L"Sample Count", "88,200"},
          {L"Channel Mapping", "Left, Right"},
          {L"ID Tag", "Vorbis Comment"},
          {L"Contains", "ID Tag [Vorbis Comment]"},
          {L"Gapless", "Yes"}})
        EXPECT_EQ(properties.GetValue(name).ToUTF8(), value);
    EXPECT_THAT(properties.GetValue(L"Encoder Settings").ToUTF8(),
                testing::MatchesRegex("Variable Bit Rate [0-9]+ kbps"));
}

// Audio that was remuxed from a container with times in milliseconds has granule positions that are wrong by
// some samples.
TEST(VorbisDecoder, AcceptsInexactGranulePositions)
{
    ModuleFolder folder;
    // One millisecond is 44.1 samples at this rate, so the detour through WebM rounds positions by
    // a fraction of that.
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 0.003 noise pad 0 0.11 repeat 350; oggenc -Q in.wav;"
               "ffmpeg -v error -i in.ogg -c copy in.webm; ffmpeg -v error -i in.webm -c copy remuxed.ogg;"
               "oggdec -Q -R -o theirs remuxed.ogg");
    ExpectSameAudio(folder.Decode("remuxed.ogg"), folder.Read("theirs"));
}

TEST(VorbisDecoder, SurvivesBadCodebooks)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 8000 -c 1 -b 16 in.wav synth 0.2 sine 440; oggenc -Q -s 1 in.wav");
    const XMem whole = folder.Read("in.ogg");
    // The first page takes 58 bytes: 27 of header, one segment length and the 30 bytes of the
    // identification header. Another 200 bytes skip the page header and comments that follow.
    constexpr size_t secondPage = 58, behindComments = 200;
    int refusedWhileDecoding = 0;
    for (size_t at = secondPage + behindComments; at < 700; at += 3) {
        XMem file = whole;
        OggPage found = OggPage::Find(std::span(file).subspan(secondPage));
        // The page is looked up while it is still intact and is changed afterwards. Its checksum
        // is then renewed over the wrong byte, so the damage gets past the page check and reaches
        // the code that reads the codebooks.
        file[at] ^= 0x11;
        found.SetSequence(found.Sequence());   // updates the checksum
        folder.Write("bad.ogg", file);
        folder.Convert("bad.ogg", "out.wav", L"Wave");
        refusedWhileDecoding += folder.TakeErrors().find("stream is corrupted") != std::string::npos;
    }
    // Some changes may be harmless or be refused at opening. At least one must come as far as
    // decoding, or the test would no longer reach the code it is meant for.
    EXPECT_GT(refusedWhileDecoding, 0);
}
