/*
 * Checks the decoder for MPEG audio of Layers II and III: its samples, its seeking, its messages
 * about damage and the properties and lengths it states. Most tests build on the same in.wav,
 * encode it with lame or ffmpeg, alter the bytes with shell commands or through Read and Write,
 * and decode the result in a ModuleFolder. The output is compared with that of another decoder or
 * of the unaltered file. Messages stay in the folder until they are taken, so a test must take
 * those of one file before it decodes the next. Intact files have to stay silent, as otherwise a
 * warning would say nothing.
 */
#include "support/damage.h"
#include "support/lossy_audio.h"

#include <gmock/gmock.h>

#include <chrono>

using testing::HasSubstr;

namespace
{

constexpr char Noise[] = "sox -n -r 44100 -c 2 -b 16 in.wav synth 4 pinknoise synth 4 sine mix 200:2000 && ";

}   // namespace

TEST(MP3Decoder, MatchesMpg123)
{
    constexpr struct {
        const char *Name;
        const char *Make;
    } files[] = {
        {"cbr.mp3", "lame --quiet -b 192 in.wav cbr.mp3"},
        {"vbr.mp3", "lame --quiet -V 5 in.wav vbr.mp3"},
        {"no-info.mp3", "lame --quiet -t -V 2 in.wav no-info.mp3"},
        {"free.mp3", "lame --quiet --freeformat -b 410 in.wav free.mp3"},
        {"free160.mp3", "lame --quiet --freeformat -b 160 in.wav free160.mp3"},
        {"free201.mp3", "lame --quiet --freeformat -b 201 in.wav free201.mp3"},
        {"mono.mp3", "lame --quiet -m m --resample 16 -b 24 in.wav mono.mp3"},
        {"layer2.mp2", "ffmpeg -v error -i in.wav -b:a 192k layer2.mp2"},
    };
    ModuleFolder folder;
    folder.Run(std::string(Noise) + "true");
    for (const auto &[name, make] : files) {
        SCOPED_TRACE(name);
        folder.Run(make);
        folder.Run("mpg123 -q -s " + std::string(name) + " > theirs 2>/dev/null");
        ExpectSameAudio(folder.Decode(name), folder.Read("theirs"));
    }
    // This is the size of in.wav, so the padding that fills up the last frame has to be gone as
    // well.
    EXPECT_EQ(folder.Decode("cbr.mp3").size(), 4u * 44100 * 4) << "the encoder's delay is left out";
    // Nothing was taken within the loop, so a message about any of the files above fails here.
    EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
}

// Dither keeps the rounding errors independent of the audio, so that their mean is zero.
TEST(MP3Decoder, DithersWithinOneAndAHalfSteps)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) + "lame --quiet in.wav in.mp3");
    // The option stays set in the folder, so each call has to choose its own output. The value 3
    // gives floats and 4 gives 16-bit samples, both with the same number of samples.
    const auto decode = [&](uint32_t choice) {
        folder.SetModuleOption(L"CodecOptions\\Mp3DecodeTo", choice);
        return folder.Decode("in.mp3");
    };
    const XMem exact = decode(3);
    const std::vector<int16_t> dithered = ToSamples(decode(4));
    ASSERT_EQ(exact.size(), dithered.size() * sizeof(float));
    double sum = 0, largest = 0;
    for (size_t i = 0; i < dithered.size(); ++i) {
        float sample;
        std::memcpy(&sample, &exact[i * sizeof sample], sizeof sample);
        // The error is measured in steps of the 16-bit output: a float of 0.25 is 8192 steps, so a
        // dithered sample of 8193 has an error of 1.
        const double error = dithered[i] - double{sample} * 32768;
        sum += error;
        largest = std::max(largest, std::abs(error));
    }
    EXPECT_NEAR(sum / static_cast<double>(dithered.size()), 0, 0.01);
    // Plain rounding errs by at most 0.5, and dither that spans a single step by at most 1.0. More
    // than 1.2 therefore proves dither of up to one step in both directions, which together with
    // the rounding cannot exceed 1.5.
    EXPECT_GT(largest, 1.2);
    EXPECT_LE(largest, 1.5);
}

TEST(MP3Decoder, SeeksExactly)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) +
               "lame --quiet -V 5 in.wav vbr.mp3 && lame --quiet -t -b 32 in.wav low.mp3");
    ExpectExactSeeking(folder, "vbr.mp3", 4);
    ExpectExactSeeking(folder, "low.mp3", 4);
    const XMem all = folder.Decode("vbr.mp3");
    // The last argument counts from the start of the range: 10000 + 5000 is the first frame
    // returned, and the range still ends at 30000.
    EXPECT_TRUE(folder.Decode("vbr.mp3", 10000, 30000, 5000) ==
                XMem(all.begin() + 15000 * 4, all.begin() + 30000 * 4));
}

// Tags may state wrong sizes, other programs may leave data in the file, and pictures may contain frame
// headers.
TEST(MP3Decoder, SkipsOtherData)
{
    ModuleFolder folder;
    // Each byte of an ID3v2 size holds seven bits. Octal 40 in the third byte means 32 * 128 =
    // 4096, so front.mp3 has 300 zeros more than its tag states. Octal 177 in the first byte means
    // 127 * 2097152, about 266 million bytes, far beyond the end of claim.mp3. In back.mp3 the
    // noise stands for a picture inside an APE tag, and the 128 bytes starting with TAG are
    // appended afterwards because an ID3v1 tag has to be the last one.
    folder.Run(std::string(Noise) +
               "lame --quiet in.wav plain.mp3; sox -n -r 44100 -c 2 -b 16 -t raw picture synth 2 whitenoise;"
               "(printf 'ID3\\3\\0\\0\\0\\0\\40\\0'; head -c 4096 /dev/zero; head -c 300 /dev/zero; cat "
               "plain.mp3) > front.mp3;"
               "(printf 'ID3\\3\\0\\0\\177\\0\\0\\0'; cat plain.mp3) > claim.mp3; cp plain.mp3 back.mp3; "
               "/usr/bin/python3 -c \"import mutagen.apev2 as a; t = a.APEv2();"
               "t['Cover'] = a.APEValue(open('picture', 'rb').read(), a.BINARY); t.save('back.mp3')\" &&"
               "(printf TAG; head -c 125 /dev/zero) >> back.mp3");
    const XMem plain = folder.Decode("plain.mp3");
    EXPECT_TRUE(folder.Decode("front.mp3") == plain);
    EXPECT_TRUE(folder.Decode("claim.mp3") == plain);
    EXPECT_TRUE(folder.Decode("back.mp3") == plain);
    EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
}

// Audio in another format is converted, so that it keeps its speed.
TEST(MP3Decoder, KeepsTheInitialFormat)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 a.wav synth 2 sine 500; sox -n -r 48000 -c 1 -b 16 b.wav synth 2 "
               "sine 500;"
               "lame --quiet a.wav; lame --quiet b.wav; cat a.mp3 b.mp3 > ab.mp3");
    const XMem audio = folder.Decode("ab.mp3");
    // Two seconds of each file make four at the 44100 Hz stereo of the first. The tolerance leaves
    // room for the silence that encoders add at both ends.
    EXPECT_NEAR(static_cast<double>(audio.size()) / 4, 4 * 44100, 3000);
    const XMem second(audio.end() - 44100 * 4, audio.end());
    // The last second comes from the mono file of 48000 Hz. Played without conversion at 44100 Hz,
    // its tone would sink to 500 * 44100 / 48000 = 459 Hz.
    EXPECT_THAT(FindTones(second, 2, 44100), testing::ElementsAre(500, 500));
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("the channels change within this file"));
}

TEST(MP3Decoder, ResamplesWithoutDistortion)
{
    ModuleFolder folder;
    folder.Run(
        "for rate in 44100 48000 44100; do sox -n -r $rate -c 2 -b 16 in.wav synth 3 sine 6000 vol 0.5;"
        "lame --quiet -b 192 in.wav - >>joined.mp3; done");
    folder.Convert("joined.mp3", "out.wav", L"Wave");
    // Seconds 4 to 5 lie in the middle file, the one that has to be resampled from 48000 Hz. With
    // the tone of 6000 Hz filtered out, the remaining RMS amplitude is what the conversion and the
    // encoder have added. As sox prints its statistics to the error stream, they are redirected
    // for awk.
    const std::string rest = folder.Run("sox out.wav -n trim 4 1 bandreject 6000 200h bandreject 6000 200h "
                                        "stat 2>&1 | awk '/RMS.*amplitude/ {print $3}'");
    EXPECT_LT(std::stod(rest), 0.01);
    const XMem audio = folder.Decode("joined.mp3");
    EXPECT_NEAR(static_cast<double>(audio.size()) / 4, 9 * 44100, 6000);
    // Frame 44100 lies before the first change of the sample rate, where seeking has to be exact.
    EXPECT_TRUE(folder.Decode("joined.mp3", 0, -1, 44100) == XMem(audio.begin() + 4 * 44100, audio.end()));
    // Five seconds lie behind the change, and there the test accepts a deviation of 20000 frames,
    // nearly half a second, from the four seconds that remain.
    EXPECT_NEAR(static_cast<double>(folder.Decode("joined.mp3", 0, -1, 5 * 44100).size()) / 4, 4 * 44100,
                20000);
}

// The audio would have half of its speed if the left-over frame decided.
TEST(MP3Decoder, TakesTheFormatFromTheDecodedFrames)
{
    ModuleFolder folder;
    // A frame of 64 kbps at 44100 Hz has 144 * 64000 / 44100 = 208 bytes, rounded down, so head
    // keeps exactly the first mono frame. This works only because the options leave out the info
    // frame and the ID3v2 tag, which would otherwise come first.
    folder.Run(
        "for channels in 1 2; do ffmpeg -v error -f lavfi -i sine=d=2:r=44100 -ac $channels -c:a libmp3lame "
        "-b:a 64k -write_xing 0 -id3v2_version 0 $channels.mp3; done; (head -c 208 1.mp3; cat 2.mp3) > "
        "in.mp3");
    folder.Convert("in.mp3", "out.wav", L"Wave");
    EXPECT_NEAR(std::stod(folder.Run("soxi -D out.wav")), 2, 0.1);
}

TEST(MP3Decoder, ContinuesAfterDamage)
{
    ModuleFolder folder;
    // At 128 kbps a second takes 16000 bytes, so the zeros destroy half a second in the middle.
    // Without notrunc, dd would also cut off everything behind them.
    folder.Run(std::string(Noise) +
               "lame --quiet -b 128 in.wav bad.mp3;"
               "dd if=/dev/zero of=bad.mp3 bs=1 seek=20000 count=8000 conv=notrunc status=none");
    EXPECT_GT(folder.Decode("bad.mp3").size(), 3u * 44100 * 4);
    constexpr char message[] = "Error decoding mp3 data stream, is corrupt?";
    EXPECT_THAT(folder.TakeInformation(), HasSubstr(message));
    // By default damage is only information and the decoding goes on. With this option the same
    // message becomes an error and the conversion fails.
    folder.SetModuleOption(L"CodecOptions\\Mp3DecodeErrors", 1);
    EXPECT_FALSE(folder.Convert("bad.mp3", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr(message));
}

// The info frame states the length of the audio.
TEST(MP3Decoder, WarnsAboutTruncatedFiles)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) +
               "lame --quiet in.wav whole.mp3; head -c 30000 whole.mp3 > cut.mp3;"
               "(cat whole.mp3; printf LYRICSBEGIN; yes words | head -c 3000; printf LYRICSEND) > more.mp3");
    EXPECT_GT(folder.Decode("cut.mp3").size(), 44100u * 4);
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("its end is missing"));
    EXPECT_TRUE(folder.Decode("more.mp3") == folder.Decode("whole.mp3"));
    // The 30000 bytes hold almost two seconds, so the first second is complete and the missing end
    // does not matter to this request.
    folder.Decode("cut.mp3", 0, 44100);
    EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "") << "nothing is missing";
    // In files with and without an info frame, the last frame is truncated, or some are missing.
    folder.Run("lame --quiet -t -b 128 in.wav plain.mp3; lame --quiet -b 128 in.wav stated.mp3;"
               "head -c -100 plain.mp3 > cut1.mp3; head -c -100 stated.mp3 > cut2.mp3;"
               "head -c -2500 stated.mp3 > cut3.mp3; head -c $((417 * 50)) stated.mp3 > cut4.mp3");
    // A frame has 417 or 418 bytes here. The first two files lose 100 bytes, a part of the last
    // frame, which is all that can give away cut1.mp3 as it has no info frame. The third loses
    // about six frames, and the fourth keeps about 50 of more than 150.
    for (const char *name : {"cut1.mp3", "cut2.mp3", "cut3.mp3", "cut4.mp3"}) {
        folder.Decode(name);
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("its end is missing")) << name;
    }
}

// The search for the first frame skips damaged ones.
TEST(MP3Decoder, WarnsAboutMissingStart)
{
    ModuleFolder folder;
    folder.Run(
        std::string(Noise) +
        "lame --quiet -b 192 in.wav stated.mp3; lame --quiet -t -b 192 in.wav plain.mp3;"
        "(head -c 16384 /dev/zero; tail -c +16385 stated.mp3) > zeros.mp3;"
        "(head -c 1500 stated.mp3; tail -c +30001 stated.mp3) > hole.mp3;"
        "(head -c 50 /dev/zero; tail -c +51 plain.mp3) > frame.mp3;"
        "(head -c 100 plain.mp3; tail -c +1500 plain.mp3) > frames.mp3;"
        "tail -c +2000 plain.mp3 > broadcast.mp3; (head -c 4000 /dev/zero; cat plain.mp3) > padded.mp3;"
        "(printf 'RIFF\\0\\1\\2\\0WAVEfmt '; head -c 900 /dev/zero; printf 'data\\0\\1\\2\\0';"
        "cat plain.mp3) > wave.mp3");
    // In zeros.mp3 and frame.mp3 the start is overwritten and all else keeps its place, since tail
    // counts from 1: +16385 follows the first 16384 bytes. In hole.mp3 and frames.mp3 bytes are
    // removed, so that the remains of the first frames are followed directly by later audio.
    for (const char *name : {"zeros.mp3", "hole.mp3", "frame.mp3", "frames.mp3"}) {
        folder.Decode(name);
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("begins in the middle of its audio")) << name;
    }
    // These have to pass silently: a recording that starts inside a frame, as when one tunes in to
    // a broadcast, and complete streams behind zeros or behind a WAV header of unusual length.
    for (const char *name : {"broadcast.mp3", "padded.mp3", "wave.mp3"}) {
        folder.Decode(name);
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "") << name;
    }
}

TEST(MP3Decoder, ChecksTheAudio)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) + "lame --quiet -V 2 in.wav lame.mp3; lame --quiet -p in.wav protected.mp3;"
                                    "ffmpeg -v error -i in.wav ffmpeg.mp3");
    for (const std::string name : {"lame.mp3", "protected.mp3", "ffmpeg.mp3"}) {
        folder.Decode(name);
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "") << name;
        const XMem whole = folder.Read(name);
        XMem damaged = whole;
        // A single flipped bit in the middle of the file leaves the structure of nearly all frames
        // intact, so the decoder has to notice it from the data.
        damaged[damaged.size() / 2] ^= 1;
        folder.Write("bit.mp3", damaged);
        folder.Decode("bit.mp3");
        EXPECT_NE(folder.TakeInformation(), "") << name;
        // The damaged bit is still in the file. The tag alone makes the difference, because it
        // shows that the gain was changed after encoding, when checksums of the encoder no longer
        // apply.
        folder.Run("/usr/bin/python3 -c \"import mutagen.apev2 as a; t = a.APEv2();"
                   "t['MP3GAIN_MINMAX'] = '089,179'; t.save('bit.mp3')\"");
        folder.Decode("bit.mp3");
        EXPECT_EQ(folder.TakeInformation(), "") << "changed by another program";
        folder.Run("mp3gain -q -s s -g 3 " + name);   // stores no tag
        // Proves that mp3gain has changed the file, as the silence expected below would mean
        // nothing otherwise.
        EXPECT_FALSE(folder.Read(name) == whole);
        folder.Decode(name);
        EXPECT_EQ(folder.TakeInformation(), "") << name;
    }
}

// Zeros after the last frame are harmless, but not in place of it.
TEST(MP3Decoder, NoticesAZeroedEnd)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) +
               "lame --quiet -t -V 4 in.wav plain.mp3; lame --quiet -V 4 in.wav stated.mp3;"
               "lame --quiet -t -b 320 in.wav long.mp3; ffmpeg -v error -i in.wav -b:a 192k layer2.mp2");
    for (const std::string name : {"plain.mp3", "stated.mp3", "long.mp3", "layer2.mp2"}) {
        XMem file = folder.Read(name);
        // The padding is decoded first and then removed again, so that the zeros written below
        // replace real data at the end of the file.
        file.resize(file.size() + 32768);
        folder.Write("padded-" + name, file);
        folder.Decode("padded-" + name);
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "") << name;
        file.resize(file.size() - 32768);
        const XMem audio = folder.Decode(name);
        // Some of these zeros begin at the end of a frame, so that only the unused audio data tell. They may
        // also lie after the audio data of the last frame.
        for (const ptrdiff_t size : {300, 700, 1044, 4000, 4176, 10440}) {
            // The sizes ascend, so each round overwrites the zeros of the one before and the file
            // need not be restored. A frame of 320 kbps has 1044 bytes, and 4176 and 10440 are
            // four and ten of them.
            std::fill(file.end() - size, file.end(), uint8_t{0});
            folder.Write("zeroed-" + name, file);
            const bool isSame = folder.Decode("zeroed-" + name) == audio;
            // Silence is allowed only if no sample has changed. The message is taken before isSame
            // is looked at, because a skipped call would leave it to the next round.
            EXPECT_TRUE(!folder.TakeInformation().empty() || isSame) << name << ' ' << size;
        }
    }
}

TEST(MP3Decoder, LeavesOutWhatFollowsTheAudio)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) +
               "lame --quiet -t -p in.wav plain.mp3; ffmpeg -v error -i in.wav stated.mp3;"
               "lame --quiet -t -V 4 --tt Song --id3v1-only in.wav tagged.mp3");
    // The cipher serves as a source of noise that is the same in each run.
    const std::string noise =
        "openssl enc -aes-128-ctr -K 00 -iv 00 -in /dev/zero 2>/dev/null | head -c 3000";
    const struct {
        std::string File, Command, Message;
    } cases[] = {
        {"plain.mp3", noise, "is corrupt?"},
        {"stated.mp3", noise, ""},
        {"plain.mp3", "printf '\\r\\n'", ""},
        {"tagged.mp3", "printf '\\r\\n'", "tags at the end"},
    };
    // The same noise is reported behind plain.mp3 but not behind stated.mp3, whose info frame
    // tells where the audio ends. A line break is harmless by itself, but behind tagged.mp3 it
    // moves the ID3v1 tag away from the last 128 bytes, where it is looked for.
    for (const auto &[file, command, message] : cases) {
        folder.Run(command + " >end; cat " + file + " end >more.mp3");
        EXPECT_TRUE(folder.Decode("more.mp3") == folder.Decode(file)) << file << ' ' << command;
        const std::string information = folder.TakeInformation();
        EXPECT_THAT(information, HasSubstr(message)) << file << ' ' << command;
        // An empty message is part of any string, so the check above cannot prove silence. This
        // one can.
        EXPECT_EQ(information.empty(), message.empty()) << file << ' ' << command << information;
    }
}

// Tags of any length are missed if their end is damaged.
TEST(MP3Decoder, ReportsLostTags)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) + "lame --quiet in.wav in.mp3");
    const XMem audio = folder.Read("in.mp3");
    const std::string text(70000, 'x');
    // The first tag ends properly but states a length of 123 instead of some 70000 bytes, so its
    // beginning is not where the number says. All three follow the audio and must not change a
    // single sample.
    for (const std::string &tag : {"LYRICSBEGINLYR70000" + text + "000123LYRICS200",
                                   "LYRICSBEGIN" + text + "LYRICSEND", "ID3\x03" + text}) {
        XMem file = audio;
        file.insert(file.end(), tag.begin(), tag.end());
        folder.Write("tagged.mp3", file);
        EXPECT_TRUE(folder.Decode("tagged.mp3") == folder.Decode("in.mp3"));
        // Eleven characters are enough to tell the tags apart and keep the long text out of the
        // output.
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("tags at the end")) << tag.substr(0, 11);
    }
}

TEST(MP3Decoder, ChecksTheHeadersOfFrames)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) + "lame --quiet -t -p --resample 48 -b 128 in.wav in.mp3");
    XMem file = folder.Read("in.mp3");
    // 144 * 128000 / 48000 is exactly 384, so no frame needs padding and frame n begins at n *
    // 384. At 44100 Hz this calculation would not work.
    constexpr size_t frameLength = 384;
    // The header takes 4 bytes and the checksum 2, and the 32 bytes of side information follow.
    // Byte 20 is among them and thus covered by the checksum.
    file[50 * frameLength + 20] ^= 1;
    folder.Write("bit.mp3", file);
    folder.Decode("in.mp3");
    EXPECT_EQ(folder.TakeInformation(), "");
    folder.Decode("bit.mp3");
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("is corrupt?"));

    // Some programs change the volume, but not the checksums.
    constexpr size_t crcOffset = 4, crcSize = 2;
    const XMem original = folder.Read("in.mp3");
    folder.Run("mp3gain -q -s s -g 3 in.mp3");
    XMem louder = folder.Read("in.mp3");
    // Puts the old checksums back into frames 10 to 29, while their volume stays changed. The
    // original must be read before mp3gain runs, because it works in place.
    for (size_t at = 10 * frameLength; at < 30 * frameLength; at += frameLength)
        std::copy_n(&original[at + crcOffset], crcSize, &louder[at + crcOffset]);
    // The files can differ only if mp3gain has written new checksums, so this shows that the loop
    // above had an effect.
    EXPECT_FALSE(folder.Read("in.mp3") == louder);
    folder.Write("louder.mp3", louder);
    folder.Decode("louder.mp3");
    EXPECT_EQ(folder.TakeInformation(), "");
}

TEST(MP3Decoder, ChecksLayerII)
{
    constexpr uint8_t sync = 0xFF;
    ModuleFolder folder;
    folder.Run(std::string(Noise) + "true");
    const std::string encode = "ffmpeg -v error -y -i in.wav -c:a libtwolame ";
    // The layout of the bit allocation in Layer II depends on the sample rate and on the bit rate
    // per channel, so the checksum has to cover a different number of bits in these files.
    for (const std::string options :
         {"-b:a 384k", "-ar 48000 -b:a 128k -mode joint_stereo", "-ac 1 -b:a 48k", "-ar 32000 -ac 1 -b:a 48k",
          "-ar 32000 -b:a 192k", "-ar 22050 -b:a 128k"}) {
        SCOPED_TRACE(options);
        folder.Run(encode + options + " -error_protection 1 in.mp2");
        folder.Decode("in.mp2");
        EXPECT_EQ(folder.TakeInformation(), "");
        XMem damaged = folder.Read("in.mp2");
        // The first two bytes of the file are those of a frame header, and the search for them
        // from the middle on finds a frame without calculating its length.
        const uint8_t header[] = {sync, damaged[1]};
        const auto frame =
            std::search(damaged.begin() + std::ssize(damaged) / 2, damaged.end(), header, header + 2);
        // The bit allocation begins at byte 6, behind the header and the checksum.
        frame[7] ^= 2;   // in the bit allocation
        folder.Write("bit.mp2", damaged);
        folder.Decode("bit.mp2");
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("is corrupt?"));
    }
    // Without a checksum, zeros tell.
    folder.Run(encode + "-b:a 384k in.mp2");
    XMem zeros = folder.Read("in.mp2");
    // 144 * 384000 / 44100 is 1253 when rounded down. Twenty frames may have up to 20 bytes of
    // padding, so the zeros begin 180 to 200 bytes into a frame and end at byte 712 at the latest,
    // within the same frame.
    constexpr ptrdiff_t frameLength = 1253, sector = 512;
    std::fill_n(zeros.begin() + 20 * frameLength + 200, sector, uint8_t{0});
    folder.Write("zeros.mp2", zeros);
    folder.Decode("in.mp2");
    EXPECT_EQ(folder.TakeInformation(), "");
    folder.Decode("zeros.mp2");
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("is corrupt?"));
}

// They have a checksum of their own.
TEST(MP3Decoder, ChecksInfoFrames)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) +
               "lame --quiet in.wav lame.mp3; lame --quiet -m m in.wav mono.mp3;"
               "ffmpeg -v error -i in.wav -id3v2_version 0 ffmpeg.mp3;"
               "ffmpeg -v error -i in.wav -id3v2_version 0 -ac 1 other.mp3");   // stores another checksum
    for (const std::string name : {"lame.mp3", "mono.mp3", "ffmpeg.mp3", "other.mp3"}) {
        const XMem whole = folder.Read(name);
        folder.Decode(name);
        EXPECT_EQ(folder.TakeInformation(), "") << name;
        // The offsets count from the start of the file, so no tag may precede the info frame. The
        // name follows the header and the side information: at 4 + 32 = 36 in stereo, where 37
        // hits it, and at 4 + 17 = 21 in mono, where 23 does.
        for (const size_t offset : {0, 23, 37, 47, 160}) {   // in the header, the name, the length, the delay
            XMem damaged = whole;
            damaged[offset] ^= 4;
            folder.Write("bit.mp3", damaged);
            folder.Decode("bit.mp3");
            // For other.mp3 a message is neither required nor forbidden, but it is taken in any
            // case, so that it cannot count for the next offset.
            EXPECT_TRUE(!folder.TakeInformation().empty() || name == "other.mp3") << name << ' ' << offset;
        }
    }
}

TEST(MP3Decoder, ReportsNoDamageInIntactFiles)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) +
               "lame --quiet --resample 32 -b 64 in.wav whole.mp3; lame --quiet -t in.wav plain.mp3;"
               "cat whole.mp3 whole.mp3 > joined.mp3;"
               "(cat plain.mp3; head -c 100 /dev/zero; cat plain.mp3) > zeros.mp3;"
               "lame --quiet -b 320 --tt Song --id3v1-only in.wav tagged.mp3; cat tagged.mp3 tagged.mp3 > "
               "tags.mp3;"
               "(cat plain.mp3; printf LYRICSBEGIN; yes words | head -c 3000; printf LYRICSEND) > lyrics.mp3;"
               "(head -c 30000 plain.mp3; head -c 100000 /dev/zero) > lost.mp3;"
               "convert -seed 1 -size 400x400 plasma: picture.png; cat whole.mp3 picture.png > picture.mp3");
    // Whole files follow each other here, with an info frame, zeros or an ID3v1 tag in between, or
    // lyrics follow the audio. None of this is damage.
    for (const char *name : {"joined.mp3", "lyrics.mp3", "zeros.mp3", "tags.mp3"}) {
        folder.Decode(name);
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "") << name;
    }
    EXPECT_TRUE(folder.Decode("picture.mp3") == folder.Decode("whole.mp3"));
    EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
    // The counterpart: a stream that breaks off and continues with 100000 zeros, far more than the
    // gap in zeros.mp3.
    folder.Decode("lost.mp3");
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("is corrupt?"));
}

TEST(MP3Decoder, RejectsOtherFormats)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 sound.wav synth 30 pinknoise vol 0.01; mv sound.wav wave.mp3;"
               "head -c 9000000 /dev/zero > zeros.mp3; yes text | head -c 9000000 > text.mp3; : > empty.mp3;"
               "sox -n -r 44100 -c 2 -b 16 -t raw random.mp3 synth 50 whitenoise; printf "
               "'\\377\\373\\220\\0' > four.mp3");
    // Several of these resemble MPEG audio in places. At a volume of 0.01 the samples stay within
    // 328 steps, so the upper byte of many negative ones is 0xFF, like the start of a frame
    // header. In random.mp3 the eleven set bits of a header turn up about once in 2048 bytes, some
    // 4000 times in all, and four.mp3 is a header without a frame. One header must therefore not
    // be enough.
    for (const char *name : {"wave.mp3", "zeros.mp3", "text.mp3", "empty.mp3", "random.mp3", "four.mp3"}) {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_FALSE(folder.Convert(name, "out.wav", L"Wave")) << name;
        // The limit catches a search through nine million bytes that takes far too long at each
        // false header.
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60)) << name;
        EXPECT_THAT(folder.TakeErrors(), HasSubstr("Error valid mp3 frame not found.")) << name;
    }
}

TEST(MP3Decoder, SurvivesAnyDamage)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) + "lame --quiet -V 4 --ta Artist --id3v2-only in.wav good.mp3");
    const XMem good = folder.Read("good.mp3");
    // The fixed seed makes the damage repeatable. The generator runs on through all rounds, so a
    // failing round can only be repeated together with those before it.
    std::mt19937 random(7);
    for (int round = 0; round < 150; ++round) {
        folder.Write("bad.mp3", Damaged(good, random));
        const auto start = std::chrono::steady_clock::now();
        folder.Convert("bad.mp3", "out.wav", L"Wave");   // may succeed or fail
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60)) << round;
    }
}

TEST(MP3Decoder, DescribesTheStream)
{
    struct Case {
        const char *Make;
        std::vector<std::pair<const wchar_t *, const char *>> Properties;
    };
    // The expected numbers follow from the length of the audio: four seconds are 4 * 44100 =
    // 176400 samples. Half a second is 22050, and with a delay of 576 and a padding of 1566 this
    // gives 24192, exactly 21 frames of 1152 samples.
    const Case cases[] = {
        {"lame --quiet -V 2 in.wav x.mp3",
         {{L"Encoder", "LAME 3.100"},
          {L"Encoder Settings", "Variable Bit Rate  -V 2  (Standard)"},
          {L"Sample Count", "176,400"},
          {L"Gapless", "Yes"},
          {L"MPEG Version", "MPEG 1 Layer III"},
          {L"Channel Mapping", "Left, Right"}}},
        {"lame --quiet -b 320 -m s -c in.wav x.mp3",
         {{L"Audio Quality", "Very High  (Lossy)"},
          {L"Encoder Settings", "Constant Bit Rate 320 kbps  (Insane)"},
          {L"Channel Coupling", "Stereo"}}},
        // The average of a short file exceeds the bit rate of its frames.
        {"ffmpeg -v error -i in.wav -t 0.5 -write_xing 0 -b:a 320k x.mp3",
         {{L"Encoder Settings", "Constant Bit Rate 320 kbps"}}},
        {"ffmpeg -v error -i in.wav -t 0.5 -b:a 320k x.mp3",
         {{L"MPEG Technical", "Header: Lame [delay: 576 padding: 1566]   Bits: (none)"}}},
        {"lame --quiet -t --freeformat -b 400 in.wav x.mp3",
         {{L"Encoder Settings", "Constant Bit Rate 400 kbps  (Free-Format)"},
          {L"MPEG Technical", "Header: (none)   Bits: Original   Free-Format"}}},
        {"ffmpeg -v error -i in.wav -ac 1 -c:a mp2 -b:a 64k -f mp2 x.mp3",
         {{L"Encoder", "QDesign (Guess)"},
          {L"Audio Quality", "Low  (Lossy)"},
          {L"Gapless", "No"},
          {L"MPEG Version", "MPEG 1 Layer II"},
          {L"MPEG Technical", "Header: (none)   Bits: Original"},
          {L"Channel Coupling", "Mono"}}},
    };
    ModuleFolder folder;
    folder.Run(std::string(Noise) + "true");
    for (const auto &[make, expected] : cases) {
        // ffmpeg does not overwrite a file without -y, so the one of the previous case has to go
        // first.
        folder.Run(std::string("rm -f x.mp3; ") + make);
        NTag properties;
        folder.ReadTags("x.mp3", &properties);
        for (const auto &[name, value] : expected)
            EXPECT_EQ(properties.GetValue(name).ToUTF8(), value) << make;
    }
}

// Without an info frame, the length is computed from the bit rate of the first frame, or from those in the
// middle.
TEST(MP3Decoder, EstimatesLengths)
{
    ModuleFolder folder;
    // The tremolo has a period of ten seconds and a depth of 90 percent, so the frames of vbr.mp3
    // differ in size along the file and a single one is no good measure. The test allows an error
    // of ten percent.
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 60 pinknoise tremolo 0.1 90; lame --quiet -t -b 128 "
               "in.wav cbr.mp3;"
               "lame --quiet -t -V 4 in.wav vbr.mp3");
    for (const char *name : {"cbr.mp3", "vbr.mp3"}) {
        clQxDecoder decoder;
        STDecoderOpenRequest request;
        // The length is part of what opening returns, so nothing is decoded here.
        ASSERT_TRUE(folder.Open(decoder, name, request));
        EXPECT_NEAR(static_cast<double>(request.Info.Lengthmsec), 60000, 6000) << name;
    }
}

TEST(MP3Decoder, IgnoresImpossibleLengths)
{
    const ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 sine 440 && lame --quiet in.wav in.mp3");
    XMem file = folder.Read("in.mp3");
    const std::string_view info = "Info";
    const auto frame = std::search(file.begin(), file.end(), info.begin(), info.end());
    // Twelve bytes from the name on are needed for the change below. This also fails if the name
    // is not found, as the search then returns the end.
    ASSERT_LT(frame, file.end() - 12);
    // The name and the flags take four bytes each, and the number of frames follows. With all bits
    // set it would mean more than three years of audio in a file of one second.
    std::fill_n(frame + 8, 4, uint8_t{0xFF});   // the number of frames
    folder.Write("long.mp3", file);
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    ASSERT_TRUE(folder.Open(decoder, "long.mp3", request));
    EXPECT_LT(request.Info.Lengthmsec, 60000);
}

TEST(MP3Decoder, ReadsMPEGAudioInsideWaveFiles)
{
    ModuleFolder folder;
    folder.Run(std::string(Noise) + "ffmpeg -v error -i in.wav -c:a mp2 -b:a 192k layer2.wav");
    ASSERT_TRUE(
        folder.Convert("in.wav", "layer3.wav", L"Wave", L"-compression=\"WAVEMP3\" -wavemp3=\"-b=192\""))
        << folder.TakeErrors();
    EXPECT_THAT(
        folder.Run("ffprobe -v error -show_entries stream=codec_name,bit_rate -of csv=p=0 layer3.wav"),
        HasSubstr("mp3,192000"));
    ASSERT_TRUE(folder.Convert("in.wav", "usual.wav", L"Wave", L"-compression=\"WAVEMP3\""));
    // Without an option of its own the encoder uses 160 kbps, which is 20000 bytes per second and
    // 80000 for the four seconds, plus a small header.
    EXPECT_THAT(folder.Run("ffprobe -v error -show_entries stream=bit_rate -of csv=p=0 usual.wav"),
                HasSubstr("160000"));
    EXPECT_NEAR(static_cast<double>(folder.Read("usual.wav").size()), 4 * 20000, 2000);
    for (const char *name : {"layer2.wav", "layer3.wav"}) {
        folder.Run("ffmpeg -v error -y -i " + std::string(name) + " -f s16le theirs");
        const XMem ours = folder.Decode(name);
        ExpectSameAudio(ours, folder.Read("theirs"));
        // The seek must work behind the WAV header too, for both layers, and return the last
        // 126400 of the 176400 frames.
        EXPECT_TRUE(folder.Decode(name, 0, -1, 50000) == XMem(ours.begin() + 50000 * 4, ours.end()));
    }
}
