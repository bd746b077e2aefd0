/*
 * Checks the decoding, tagging and damage reports of formats that are handled with the ffmpeg
 * program. Typically, shell commands make small files in a folder, the module decodes or converts
 * them, and the samples are compared with those of the source or of ffmpeg itself. Errors and
 * information gather in the folder until they are taken, so tests take them between steps, lest an
 * old message satisfy or spoil a later check. The last tests place local servers before the files,
 * to check the proxy, broken transfers and certificates.
 */
#include "engine/queries/media_file_info.h"
#include "net/secure_server.h"
#include "support/damage.h"
#include "support/http_server.h"
#include "support/module_folder.h"
#include "support/worker_folder.h"

#include <gmock/gmock.h>

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;

TEST(FFmpegDecoder, KeepsTheBitsOfTheSource)
{
    // Samples is the raw format in which ffmpeg writes the expected bytes, so it also fixes the
    // sample size the module must choose. Any other size gives a different number of bytes and
    // fails the comparison.
    const struct {
        std::string File, Options, Samples;
    } cases[] = {
        {"a.tta", "", "s24le"},
        {"a.mlp", "-strict -2", "s24le"},
        {"x:y\nz.mka", "-c:a flac", "s24le"},
        {"16.mka", "-c:a flac -sample_fmt s16", "s16le"},
        {"second.mka",
         "-map 0 -map 0 -c:a:0 mp2 -ac:a:0 1 -c:a:1 flac -disposition:a:0 0 -disposition:a:1 default",
         "s24le"},
        {"32.au", "-c:a pcm_s32be", "s32le"},
        {"float.au", "-c:a pcm_f32be", "f32le"},
        {"a.wma", "", "s16le"},
        {"a.ac3", "", "s16le"},
        {"a.weba", "-c:a libvorbis -f webm", "s16le"},
        {"mpeg.m4a", "-c:a libmp3lame -f mp4", "s16le"},
        {"flac.m4a", "-c:a flac -strict -2 -f mp4", "s24le"},
        {"quicktime.m4a", "-c:a pcm_s24le -f mov", "s24le"},   // a sound description of version 1
    };
    ModuleFolder folder;
    folder.Run("sox -n -r 48000 -c 2 -b 24 in.wav synth 0.5 pinknoise pinknoise");
    for (const auto &[file, options, samples] : cases) {
        // The prefix file: is needed for the name with a colon, as ffmpeg would take its first
        // letter for a protocol. The single quotes carry the line break in this name through the
        // shell.
        folder.Run("ffmpeg -v error -i in.wav " + options + " 'file:" + file +
                   "' && ffmpeg -v error -y -i 'file:" + file + "' -f " + samples + " expected");
        EXPECT_TRUE(folder.Decode(file) == folder.Read("expected")) << file;
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "") << file;
    }
}

// sox states them in too short blocks.
TEST(FFmpegDecoder, ReadsTheLastSamplesOfVoiceFiles)
{
    ModuleFolder folder;
    folder.Run(
        "sox -n -r 48000 -c 2 -b 16 in.wav synth 0.5 pinknoise; sox in.wav in.voc; sox in.wav -c 1 mono.wav;"
        "sox mono.wav mono.voc");
    EXPECT_TRUE(folder.Decode("in.voc") == folder.Decode("in.wav"));
    EXPECT_TRUE(folder.Decode("mono.voc") == folder.Decode("mono.wav"));
    // Half a second at 48000 Hz has 24000 samples, the last of which is number 23999, so this
    // range lies at the very end, where samples would be lost.
    EXPECT_TRUE(folder.Decode("in.voc", 23990, 23999) == folder.Decode("in.wav", 23990, 23999));
    EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
}

TEST(FFmpegDecoder, StartsFFmpegOnceIfTheHeaderStatesTheBits)
{
    WorkerFolder folder;
    // The script in bin comes first in PATH, adds an empty line to starts and then runs the real
    // ffmpeg. Its absolute path is filled in by which while bin isn't in PATH yet; otherwise the
    // script would call itself endlessly.
    folder.Run(
        "sox -n -r 48000 -c 2 -b 24 in.wav synth 0.2 pinknoise; mkdir bin; ffmpeg -v error -i in.wav a.tta "
        "-strict -2 a.mlp -c:a flac a.mka -c:a ac3 lossy.mka -c:a pcm_f32be a.au;"
        "printf '#!/bin/sh\\necho >>starts; exec %s \"$@\"' $(which ffmpeg) >bin/ffmpeg; chmod +x "
        "bin/ffmpeg");
    for (const std::string file : {"a.tta", "a.mlp", "a.mka", "lossy.mka", "a.au"})
        EXPECT_EQ(folder.Run("rm -f starts; PATH=$PWD/bin:$PATH " +
                             folder.Command(file, "Wave", "", "out.wav") + " && wc -l <starts"),
                  "1\n")
            << file;
}

TEST(FFmpegDecoder, DecodesRangesExactly)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise; ffmpeg -v error -i in.wav -c:a flac "
               "a.mka a.au");
    EXPECT_TRUE(folder.Decode("a.mka", 30001, 50000) == folder.Decode("in.wav", 30001, 50000));
    // An end of -1 means up to the last sample. The last argument has to give the same as a range
    // that starts there, here after 22050 / 44100 = 0.5 seconds.
    EXPECT_TRUE(folder.Decode("a.au", 0, -1, 22050) == folder.Decode("in.wav", 22050));
}

TEST(FFmpegDecoder, ReadsLengthCodecAndTags)
{
    ModuleFolder folder;
    folder.Run(
        "ffmpeg -v error -f lavfi -i sine=d=2.5 -metadata title='Één: twee' -metadata comment='a\nb' a.au");
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    ASSERT_TRUE(folder.Open(decoder, "a.au", request));
    EXPECT_EQ(request.Info.Lengthmsec, 2500);
    // Mono sound with 16 bits at 44100 Hz makes 705600 bits per second, of which whole thousands
    // are kept.
    EXPECT_EQ(request.Info.bps, 705000);
    NTag properties;
    const NTag tags = folder.ReadTags("a.au", &properties);
    EXPECT_EQ(tags.GetValue(L"title"), L"Één: twee");
    EXPECT_TRUE(properties.GetValue(L"Encoder").StartsWith(L"pcm_s16be"));
    EXPECT_FALSE(folder.WriteTags("a.au", tags));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("Tagging not supported for this format."));
}

TEST(FFmpegDecoder, DescribesCommonFormatsWithoutFFmpeg)
{
    const struct {
        std::string File, Options;
        XStr Codec;
    } cases[] = {
        {"a.wma", "", L"wmav2"},
        {"mono.wma", "-ac 1 -ar 22050 -c:a wmav1", L"wmav1"},
        {"24.tta", "-sample_fmt s32 -bits_per_raw_sample 24", L"tta"},
        {"flac.mka", "-c:a flac", L"flac"},
        {"mono.mka", "-ac 1 -c:a libvorbis", L"vorbis"},
        {"a.weba", "-c:a libopus -f webm", L"opus"},
        {"a.ac3", "", L"ac3"},
        {"mono.ac3", "-ac 1 -ar 32000", L"ac3"},
        {"surround.ac3", "-ac 6", L"ac3"},
    };
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 24 in.wav synth 3 pinknoise");
    const std::string path = getenv("PATH");
    for (const auto &[file, options, codec] : cases) {
        folder.Run("ffmpeg -v error -i in.wav -metadata title=Song " + options + " " + file);
        clQxDecoder decoder;
        STDecoderOpenRequest decoded;
        ASSERT_TRUE(folder.Open(decoder, file, decoded)) << file;
        // Without a usable PATH ffmpeg can't be found, so this information has to come from the
        // file itself. The old value must return before the next round, which makes its file with
        // ffmpeg.
        setenv("PATH", "/nonexistent", 1);
        const QXMediaFileInfo info = QXMediaFileInfo::infoForFile(folder.Path(file));
        setenv("PATH", path.c_str(), 1);
        EXPECT_TRUE(SameWaveFormat(info.AudioInfo, decoded.Info)) << file;
        EXPECT_NEAR(info.lengthMS(), decoded.Info.Lengthmsec, 15) << file;
        EXPECT_EQ(info.AudioInfo.bps, decoded.Info.bps) << file;
        EXPECT_EQ(info.AudioInfo.FileSize, decoded.Info.FileSize) << file;
        EXPECT_EQ(info.MediaProps.GetValue(L"Encoder"), codec) << file;
        EXPECT_EQ(info.IDTags.GetValue(L"Title"), file.ends_with(".ac3") ? L"" : L"Song") << file;
    }
    // An empty ID3v2.4 tag before the TTA header: ten bytes of header, whose last byte, octal 12,
    // states that ten more follow. The reader has to skip 20 bytes to find the 24 bits.
    folder.Run("{ printf 'ID3\\4\\0\\0\\0\\0\\0\\12'; head -c 10 /dev/zero; cat 24.tta; } >id3.tta");
    EXPECT_EQ(QXMediaFileInfo::infoForFile(folder.Path("id3.tta")).AudioInfo.WFXEx.wBitsPerSample, 24);
}

TEST(FFmpegDecoder, ReadsAllValuesAndPicturesOfWindowsMedia)
{
    ModuleFolder folder;
    // Each picture consists of a byte for its kind, its length in four bytes, the MIME type and
    // description as UTF-16 texts ended by zero, and the image. The back cover, kind 4, is stored
    // before the front cover, kind 3, and the checks below expect this order.
    folder.Run(
        R"(ffmpeg -v error -f lavfi -i sine=d=1 a.wma && convert rose: a.png && /usr/bin/python3 - <<'END'
import struct
from mutagen.asf import ASF, ASFByteArrayAttribute, ASFDWordAttribute, ASFGUIDAttribute
file, picture = ASF('a.wma'), open('a.png', 'rb').read()
file['Author'] = ['Björk', '東京']
file['WM/Year'] = '1999'
file['WM/Publisher'] = ['A', 'B']
file['WM/TrackNumber'], file['TOTALTRACKS'] = '3', '12'
file['WM/SharedUserRating'] = [ASFDWordAttribute(75)]
file['WM/MediaClassPrimaryID'] = [ASFGUIDAttribute(bytes(16))]
file['WM/Picture'] = [ASFByteArrayAttribute(struct.pack('<BI', kind, len(picture)) + 'image/png\0Één\0'.encode('utf-16-le') + picture)
                      for kind in (4, 3)]
file.save()
END
)");
    const NTag tags = folder.ReadTags("a.wma");
    EXPECT_EQ(tags.GetValue(L"Artist"), L"Björk\r東京");
    EXPECT_EQ(tags.GetValue(L"Year"), L"1999");
    EXPECT_EQ(tags.GetValue(L"Label"), L"A\rB");
    EXPECT_EQ(tags.GetValue(L"Track"), L"3/12");
    EXPECT_EQ(tags.GetValue(L"Rating"), L"8");
    XStr type, description;
    ASSERT_TRUE(tags.FindAlbumArt(1, &type, &description) && tags.FindAlbumArt(2));
    EXPECT_EQ(type + L" " + description, L"Back Album Cover Één");
    EXPECT_EQ(tags.FindAlbumArt(2)->Data, folder.Read("a.png"));
    const XMem whole = folder.Read("a.wma");
    // Its obsolete form counts from 0.
    folder.Run(R"(cp a.wma old.wma && /usr/bin/python3 - <<'END'
from mutagen.asf import ASF
file = ASF('old.wma')
del file['WM/TrackNumber']
file['WM/Track'] = '2'
file.save()
END
)");
    EXPECT_EQ(folder.ReadTags("old.wma").GetValue(L"Track"), L"3/12");
    EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
    // In the size of the header, and in the identifier of the object with most fields.
    const XMem id = {0x40, 0xA4, 0xD0, 0xD2};
    const auto object = std::search(whole.begin(), whole.end(), id.begin(), id.end()) - whole.begin();
    // Byte 18 is the third byte of the header size, which follows an identifier of 16 bytes, so
    // the changed bit is worth 4 * 65536 = 262144. The other place lies behind the four bytes
    // searched for but within the same identifier. The artist has to be found all the same.
    for (const ptrdiff_t place : {ptrdiff_t{18}, object + 9}) {
        XMem bit = whole;
        bit[place] ^= 4;
        folder.Write("bit.wma", bit);
        EXPECT_EQ(folder.ReadTags("bit.wma").GetValue(L"Artist"), L"Björk\r東京") << place;
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("tags of this file are damaged")) << place;
    }
    // The fixed seed gives the same random numbers in each run. No result is checked, since a
    // damaged file may still open; the loop is there to notice crashes and hangs.
    std::mt19937 random(1);
    for (int i = 0; i < 20; ++i) {
        folder.Write("bad.wma", Damaged(whole, random));
        clQxDecoder decoder;
        STDecoderOpenRequest request;
        (void)folder.Open(decoder, "bad.wma", request);
        folder.TakeErrors();
    }
}

// Its pictures, for example, are only read by the decoder of its real format.
TEST(FFmpegDecoder, TellsThatTheTagsOfAWrongExtensionAreIncomplete)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=1 -metadata title=Song a.flac; mv a.flac a.wma;"
               "ffmpeg -v error -f lavfi -i sine=d=1 -metadata title=Song b.wma");
    for (const std::string file : {"a.wma", "b.wma"}) {
        EXPECT_TRUE(folder.Convert(file, "out.wav", L"Wave"));
        EXPECT_EQ(folder.ReadTags(file).GetValue(L"Title"), L"Song") << file;
        EXPECT_EQ(folder.TakeInformation().find("extension") != std::string::npos, file == "a.wma");
    }
}

TEST(FFmpegDecoder, ReadsTextsInOldEncodings)
{
    ModuleFolder folder;
    // The byte F6 is ö in Latin-1 and invalid in UTF-8 at this place. It replaces a single
    // character, so the sizes stated in the file stay right, and LC_ALL=C makes sed work on single
    // bytes.
    folder.Run("for file in a.au a.caf; do ffmpeg -v error -f lavfi -i sine=d=1 -metadata title=K#ln $file;"
               "LC_ALL=C sed -i 's/K#ln/K\\xF6ln/' $file; done");
    for (const std::string file : {"a.au", "a.caf"})
        EXPECT_EQ(folder.ReadTags(file).GetValue(L"Title"), L"Köln") << file;
}

TEST(FFmpegDecoder, WritesAndDeletesTags)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=1 a.tta -c:a flac a.mka");
    NTag tags;
    tags.Add(L"Title", L"Één");
    tags.Add(L"Genre", L"Folk");
    for (const std::string file : {"a.tta", "a.mka"}) {
        const std::string audio = folder.Hash(file);
        ASSERT_TRUE(folder.WriteTags(file, tags) && folder.DeleteTags(file, {L"Genre"})) << file;
        // If the genre were still there, this line would read Één,Folk.
        EXPECT_EQ(folder.Run("ffprobe -v error -show_entries format_tags=title,genre -of csv=p=0 " + file),
                  "Één\n");
        EXPECT_EQ(folder.ReadTags(file).GetValue(L"Title"), L"Één") << file;
        EXPECT_TRUE(folder.DeleteTags(file) && folder.ReadTags(file).Tags.empty()) << file;
        EXPECT_EQ(folder.Hash(file), audio) << file;
    }
}

TEST(FFmpegDecoder, RejectsScriptsAndWarnsAboutTruncatedFiles)
{
    ModuleFolder folder;
    folder.Run("sox -n -b 16 in.wav synth 9 pinknoise; ffmpeg -v error -i in.wav -c:a flac a.mka;"
               "head -c 400000 a.mka > cut.mka; printf 'ffconcat version 1.0\\nfile in.wav\\n' > script.wma");
    EXPECT_TRUE(folder.Convert("cut.mka", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("File ended prematurely"));
    // The script names in.wav, which exists and can be decoded, so the failure comes from refusing
    // the list and not from a missing target.
    EXPECT_FALSE(folder.Convert("script.wma", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("File could not be decoded"));
}

TEST(FFmpegDecoder, FindsDamageInLosslessAudio)
{
    ModuleFolder folder;
    folder.Run(
        "sox -n -b 16 in.wav synth 9 pinknoise; ffmpeg -v error -i in.wav in.tta -c:a flac flac.mka -c:a "
        "wavpack wavpack.mka -c:a ac3 lossy.mka -c:a mlp -strict -2 in.mlp;"
        "for type in tta mlp; do head -c 300000 in.$type > cut.$type; done");
    // One changed bit has to make the conversion of a lossless file fail, as its samples are no
    // longer those of the source. Lossy audio is still converted, with a message only.
    for (const std::string name : {"in.tta", "flac.mka", "wavpack.mka", "lossy.mka"}) {
        XMem file = folder.Read(name);
        file[file.size() / 2] ^= 1;
        folder.Write("bad-" + name, file);
        const bool isLossy = name == "lossy.mka";
        EXPECT_EQ(folder.Convert("bad-" + name, "out.wav", L"Wave"), isLossy) << name;
        EXPECT_EQ(folder.TakeErrors().find("corrupt?") != std::string::npos, !isLossy) << name;
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("CRC")) << name;
    }
    // The damage lies near the middle of nine seconds, at about 4.5, so neither the first second
    // nor the ninth contains it. Damage outside the requested range must not count as an error.
    EXPECT_FALSE(folder.Decode("bad-in.tta", 0, 48000).empty()) << "the damage comes later";
    EXPECT_FALSE(folder.Decode("bad-in.tta", 8 * 48000, 9 * 48000).empty()) << "the damage came before";
    EXPECT_EQ(folder.TakeErrors(), "");
    // With bytes missing inside, the last frame is cut as well.
    XMem gap = folder.Read("in.tta");
    gap.erase(gap.begin() + std::ssize(gap) / 2, gap.begin() + std::ssize(gap) / 2 + 100);
    folder.Write("gap.tta", gap);
    EXPECT_FALSE(folder.Convert("gap.tta", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("corrupt?"));
    folder.TakeInformation();
    EXPECT_TRUE(folder.Convert("in.mlp", "out.wav", L"Wave")) << folder.TakeErrors();
    EXPECT_EQ(folder.TakeInformation(), "");
    // A block, of which only the identifier is damaged: its size, track, time and flags stand before the
    // frame.
    XMem unknown = folder.Read("flac.mka");
    // The flags of a Matroska SimpleBlock, 0x80 for a key frame, followed by the first two bytes
    // of a FLAC frame. Counting back from the flags, two bytes hold the time, one the track and
    // two the size, so the identifier 0xA3 stands six bytes before. The assertion makes sure of
    // this layout before the bit is changed, which turns 0xA3 into 0xA2.
    const XMem start = {0x80, 0xFF, 0xF8};
    const auto flags =
        std::search(unknown.begin() + std::ssize(unknown) / 2, unknown.end(), start.begin(), start.end());
    ASSERT_EQ(flags[-6], 0xA3);
    flags[-6] ^= 1;
    folder.Write("unknown.mka", unknown);
    EXPECT_TRUE(folder.Convert("unknown.mka", "out.wav", L"Wave")) << folder.TakeErrors();
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("some of it is missing"));
    for (const char *file : {"cut.tta", "cut.mlp"}) {
        EXPECT_TRUE(folder.Convert(file, "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("its end is missing")) << file;
    }
}

TEST(FFmpegDecoder, ReportsDamageThatFFmpegSkips)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 in.wav synth 10 pinknoise; ffmpeg -v error -i in.wav in.wma;"
               "ffmpeg -v error -i in.wav -c:a libopus -metadata title=Song in.mka;"
               "ffmpeg -v error -i in.wav -c:a wmav2 wma.mka");
    // The whole files have to pass without a message, or the messages checked below would prove
    // nothing about the damage.
    for (const char *name : {"in.wma", "in.mka", "wma.mka"}) {
        EXPECT_TRUE(folder.Convert(name, "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_EQ(folder.TakeInformation(), "") << name;
    }
    XMem gap = folder.Read("in.wma");
    std::fill_n(gap.begin() + std::ssize(gap) / 2, 12000, 0);
    folder.Write("gap.wma", gap);
    EXPECT_TRUE(folder.Convert("gap.wma", "out.wav", L"Wave")) << folder.TakeErrors();
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("some of its audio may be missing"));

    const XMem whole = folder.Read("in.mka");
    XMem bit = whole;
    bit[bit.size() / 2] ^= 1;
    folder.Write("bit.mka", bit);
    EXPECT_TRUE(folder.Convert("bit.mka", "out.wav", L"Wave")) << folder.TakeErrors();
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("some of its audio may be missing"));

    const XMem unused = {0xEC, 0x01};   // an element with a size of seven bytes
    // EC is the identifier of a Void element, and 01 says that the seven bytes after it hold the
    // size. The place seven bytes from the start of the match is the last but one of them, so
    // changing 0x40 there alters the size by 0x4000 = 16384.
    const auto size =
        std::search(whole.begin(), whole.end(), unused.begin(), unused.end()) - whole.begin() + 7;
    bit = whole;
    bit[size] ^= 0x40;
    folder.Write("unused.mka", bit);
    folder.Convert("unused.mka", "out.wav", L"Wave");
    EXPECT_NE(folder.TakeErrors() + folder.TakeInformation(), "");

    // Other programs write no checksums, put several packets into a block, or don't know the sizes.
    folder.Run("ffmpeg -v error -i in.wav -c:a libvorbis in.ogg; mkvmerge -q -o merged.mka in.mka;"
               "mkvmerge -q -o laced.mka in.ogg; mkvmerge -q -o part.mka --split parts:2.3s-8s in.ogg;"
               "ffmpeg -v error -i in.wav -c:a libvorbis -f matroska - | cat > live.mka;"
               "ffmpeg -v error -i in.wav -c:a ac3 -f matroska - | cat > estimated.mka");
    // The pipe to cat kept ffmpeg from going back to fill in the sizes of live.mka and
    // estimated.mka. Each file is first converted whole, to show that such peculiarities aren't
    // taken for damage, and then with 1000 zero bytes in the middle.
    for (const std::string name : {"merged.mka", "laced.mka", "part.mka", "live.mka", "estimated.mka"}) {
        EXPECT_TRUE(folder.Convert(name, "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_EQ(folder.TakeInformation(), "") << name;
        XMem zeros = folder.Read(name);
        std::fill_n(zeros.begin() + std::ssize(zeros) / 2, 1000, 0);
        folder.Write("zeros-" + name, zeros);
        EXPECT_TRUE(folder.Convert("zeros-" + name, "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("missing")) << name;
    }

    // Damaged tags cost neither the audio nor the properties.
    XMem tags = whole;
    // The identifier of the Tags element. The zeros begin 12 bytes after its start, so the
    // identifier itself stays intact. The assertion comes first, as filling from the end of the
    // vector would write outside it.
    const XMem id = {0x12, 0x54, 0xC3, 0x67};
    const auto found = std::search(tags.begin(), tags.end(), id.begin(), id.end());
    ASSERT_NE(found, tags.end());
    std::fill_n(found + 12, 8, 0);
    folder.Write("tags.mka", tags);
    NTag properties;
    folder.ReadTags("tags.mka", &properties);
    EXPECT_EQ(properties.GetValue(L"Encoder"), L"opus");
    EXPECT_TRUE(folder.Convert("tags.mka", "out.wav", L"Wave")) << folder.TakeErrors();
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("Matroska tags"));
}

// Television often switches between stereo and surround sound from one program to the next.
TEST(FFmpegDecoder, TellsThatTheChannelsChange)
{
    ModuleFolder folder;
    for (const std::string extension : {"ac3", "ts"}) {
        // The shell splits each pair into its digits: ${pair%?} makes 2 of 26 and ${pair#?} makes
        // 6, so 26 is stereo followed by surround. The pair 22 is joined as well but keeps its
        // channels, so it must give no message.
        folder.Run("for channels in 2 6; do ffmpeg -v error -f lavfi -i sine=r=48000 -t 1 -ac $channels "
                   "-c:a ac3 $channels." +
                   extension + "; done; for pair in 22 26 62; do cat ${pair%?}." + extension + " ${pair#?}." +
                   extension + " >$pair." + extension + "; done");
        for (const std::string pair : {"22", "26", "62"}) {
            folder.Convert(pair + "." + extension, "out.wav", L"Wave");
            const std::string information = folder.TakeInformation();
            EXPECT_EQ(information.find("channels change") != information.npos, pair != "22")
                << pair << extension << information;
        }
    }
}

TEST(FFmpegDecoder, NoticesMissingFrames)
{
    ModuleFolder folder;
    // The AMR file is made by hand: the less-than sign is the byte 0x3C, which announces a frame
    // of type 7 with 31 bytes of data. Its 500 frames of 20 ms last 10 seconds.
    folder.Run(
        "sox -n -r 48000 -c 2 in.wav synth 5 pinknoise; for file in a.ac3 a.eac3 a.dts a.ts a.rm a.voc; do "
        "ffmpeg -v error -i in.wav -strict -2 $file; done;"
        "/usr/bin/python3 -c \"print('#!AMR', end='\\n' + ('<' + 'x' * 31) * 500)\" >a.amr");
    // Takes errors and information together, which empties both for the next call. Whether the
    // conversion succeeds is ignored; the checks only ask for messages.
    const auto convert = [&](const std::string &name, const XMem &file) {
        folder.Write(name, file);
        folder.Convert(name, "out.wav", L"Wave");
        return folder.TakeErrors() + folder.TakeInformation();
    };
    // ffmpeg skips the start of an MLP file if the first header is damaged.
    folder.Run("ffmpeg -v error -i in.wav -strict -2 a.mlp");
    XMem bit = folder.Read("a.mlp");
    EXPECT_EQ(convert("whole.mlp", bit), "");
    bit[20] ^= 1;
    EXPECT_THAT(convert("bit.mlp", bit), HasSubstr("missing"));
    folder.Run("cat a.ts a.ts >joined.ts");
    EXPECT_EQ(folder.Decode("joined.ts").size(), 2 * folder.Decode("a.ts").size());
    EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
    // Drops the packets with times from 3 to 4 seconds, while the later ones keep their times. No
    // frame is damaged, so the missing second shows only in the times.
    folder.Run("ffmpeg -v error -i a.ts -c copy -bsf:a \"noise=drop='between(pts*tb,3,4)'\" pause.ts");
    EXPECT_THAT(convert("copy.ts", folder.Read("pause.ts")), HasSubstr("less audio than it says"));
    for (const std::string type : {"ac3", "eac3", "dts", "ts", "rm", "voc", "amr"}) {
        const XMem whole = folder.Read("a." + type);
        // In the AMR file, the 700 bytes removed below are 21 frames of 32 bytes and 28 bytes
        // more, so the rest no longer begins at the start of a frame.
        const auto middle = std::ssize(whole) / 2;
        EXPECT_EQ(convert("whole." + type, whole), "") << type;
        XMem gap = whole, zeros = whole;
        gap.erase(gap.begin() + middle, gap.begin() + middle + 700);
        EXPECT_THAT(convert("gap." + type, gap), HasSubstr("missing")) << type;
        std::fill_n(zeros.begin() + middle, 4096, 0);
        EXPECT_THAT(convert("zeros." + type, zeros), HasSubstr("missing")) << type;
        EXPECT_THAT(convert("cut." + type, XMem(whole.begin(), whole.end() - 2500)), HasSubstr("missing"))
            << type;
    }
}

// ffmpeg decodes no frame of a pause, so that the words would run together.
TEST(FFmpegDecoder, KeepsThePausesOfVoiceRecordings)
{
    ModuleFolder folder;
    // The first byte of a frame holds its type. Fifty speech frames of 20 ms last a second. A
    // pause consists of a frame of comfort noise and seven empty ones of type 15, the byte 7C,
    // which repeated 25 times makes 200 frames or 4 seconds. The file therefore has 1 + 4 + 1 + 4
    // = 10 seconds, with speech in the seconds 0 and 5.
    folder.Run(R"--(/usr/bin/python3 -c "
import random
random.seed(1)
speech = lambda size, type: bytes([type << 3 | 4]) + random.randbytes(size)
pause = lambda size, type: (bytes([type << 3 | 4]) + bytes(size) + b'\x7C' * 7) * 25
for name, head, sizes, types in ('a.amr', b'#!AMR\n', (31, 5), (7, 8)), ('a.awb', b'#!AMR-WB\n', (17, 5), (0, 9)):
    words = b''.join(speech(sizes[0], types[0]) for _ in range(50))
    open(name, 'wb').write(head + words + pause(sizes[1], types[1]) + words + pause(sizes[1], types[1]))")--");
    for (const auto &[file, rate] : {std::pair("a.amr", 8000), std::pair("a.awb", 16000)}) {
        const XMem audio = folder.Decode(file);
        // Ten seconds with two bytes per sample, 160000 bytes at 8000 Hz. This has to be an
        // assertion, as isSilent reads up to the tenth second without checking the size.
        ASSERT_EQ(audio.size(), 10 * 2 * rate) << file;
        const auto isSilent = [&](int second) {
            const auto start = audio.begin() + second * 2 * rate;
            return std::all_of(start, start + 2 * rate, [](uint8_t byte) { return byte == 0; });
        };
        for (int second = 0; second < 10; ++second)
            EXPECT_EQ(isSilent(second), second % 5 > 0) << file << " " << second;
        EXPECT_THAT(folder.TakeInformation(), testing::AllOf(HasSubstr("pauses"), Not(HasSubstr("FFmpeg:"))));
    }
}

TEST(FFmpegDecoder, LeavesOutWhatFollowsTheAudio)
{
    ModuleFolder folder;
    // The tag has 3 + 4 + 121 = 128 bytes, the size of an ID3v1 tag, and print is kept from adding
    // a line break. The noise has 0.375 * 8000 = 3000 bytes.
    folder.Run(
        "sox -n -r 48000 -c 2 in.wav synth 2 pinknoise; sox -n -t raw -r 8000 -b 8 -e signed -c 1 noise "
        "synth 0.375 whitenoise;"
        "/usr/bin/python3 -c \"print('TAG' + 'Song' + 121 * chr(0), end='')\" >tag;"
        "for file in a.ac3 a.dts a.mka a.au a.mlp; do ffmpeg -v error -i in.wav -strict -2 $file; done");
    for (const std::string file : {"a.ac3", "a.dts", "a.mka", "a.au", "a.mlp"}) {
        const XMem audio = folder.Decode(file);
        folder.Run("cat " + file + " tag >tagged-" + file + "; cat " + file + " noise >noisy-" + file);
        EXPECT_TRUE(folder.Decode("tagged-" + file) == audio) << file;
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "") << file;
    }
    // An AU header states the size of its audio, so the noise can be told from it and left out,
    // but not without a message.
    EXPECT_TRUE(folder.Decode("noisy-a.au") == folder.Decode("a.au"));
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("longer than it says"));
}

TEST(FFmpegDecoder, FailsWhenFFmpegFails)
{
    // Scripts that take the place of ffmpeg. The first is killed in the middle of the audio. The
    // second writes 20 MB of messages, which would block it in a pipe that nobody empties. The
    // third ends normally, but within the header of the W64 stream.
    const std::pair<std::string, std::string> cases[] = {
        {"head -c 50000 stream; kill -9 $$", "Decode error: 'ffmpeg' was ended by signal 9"},
        {"head -c 50000 stream; yes broken | head -c 20000000 >&2; exit 1", "ended with status 1; broken"},
        {"head -c 60 stream", "File could not be decoded"},
    };
    WorkerFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=2 a.au -f w64 - > stream; mkdir bin");
    for (const auto &[script, message] : cases) {
        folder.Run("printf '#!/bin/sh\\n%s\\n' '" + script + "' > bin/ffmpeg; chmod +x bin/ffmpeg");
        // The word failed is printed only if the command fails and leaves no out.wav, so its
        // presence at the end proves both.
        EXPECT_THAT(folder.Run("PATH=$PWD/bin:$PATH " + folder.Command("a.au", "Wave", "", "out.wav") +
                               " || test -e out.wav || printf failed"),
                    AllOf(HasSubstr(message), EndsWith("failed")));
    }
}

TEST(FFmpegDecoder, ReadsSegmentedStreamsThroughTheProxy)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=3 -c:a mp2 -hls_time 1 -hls_list_size 0 a.m3u8;"
               "ffmpeg -v error -i a.m3u8 -f s16le expected");
    const HttpServer proxy([&folder](const HttpServerRequest &request) {
        // A proxy is asked for the whole address, so only the part after the last slash names the
        // file.
        const XMem file = folder.Read(request.Path().substr(request.Path().rfind('/') + 1));
        return HttpFileReply(request, std::string(file.begin(), file.end()),
                             "Content-Type: application/vnd.apple.mpegurl\r\n");
    });
    ASSERT_TRUE(XRegistry::SetDWORD(1, L"CD-Proxy") &&
                XRegistry::SetString(L"127.0.0.1", L"CD-CDDBProxyServer") &&
                XRegistry::SetString(XStr::FromInt64(proxy.Port()), L"CD-CDDBProxyPort"));

    STDecoderOpenRequest request;
    request.FileName = L"http://radio.invalid/a.m3u8";   // which only the proxy knows
    request.Flags = STDecoderOpenRequest::PrepareDecode;
    clQxDecoder decoder;
    ASSERT_TRUE(LoadDecoderForFile(request.FileName, decoder, {.hFileError = STDERR_FILENO}) &&
                decoder.Open(request));
    XMem samples;
    // Last is checked before the next call, so the data of the last block is still added. A failed
    // call ends the loop too and then shows as missing samples.
    for (STQxAudioBlock block; !block.Last && decoder.DecodeBlock(block);)
        samples.insert(samples.end(), block.Data, block.Data + block.Length);
    EXPECT_TRUE(samples == folder.Read("expected"));
}

TEST(FFmpegDecoder, FailsWhenATransferIsInterrupted)
{
    WorkerFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=3 a.au");
    const XMem file = folder.Read("a.au");
    const HttpServer server([&file](const HttpServerRequest &) {
        HttpServerReply reply = HttpReply(200, std::string(file.begin(), file.end()));
        // The headers still belong to the whole file, but the reply breaks off after half as many
        // bytes as the file has. It must not be taken for a shorter recording.
        return HttpServerReply{reply.Bytes.substr(0, file.size() / 2)};
    });
    EXPECT_THAT(folder.Convert(server.URL("/a.au"), "Wave", "", "out.wav"),
                AllOf(HasSubstr("Decode error"), EndsWith("failed")));
}

using FFmpegOverTLS = SecureTest;

TEST_F(FFmpegOverTLS, ChecksTheCertificatesOfSegmentsAndKeys)
{
    WorkerFolder files;
    const HttpServer server([&files](const HttpServerRequest &request) {
        const XMem file = files.Read(request.Path().substr(1));
        return HttpFileReply(request, std::string(file.begin(), file.end()),
                             "Content-Type: audio/mpegurl\r\n");
    });
    MakeAuthority("unknown");
    // Both lead to the same server and files; the second has a certificate from the authority made
    // above, which the program doesn't know.
    const Relay trusted = Secure(server), forged = Secure(server, "localhost", 2, "unknown");
    // The first line of keys is the address written to the list, the second the file that ffmpeg
    // reads the key from; here both are key. The sed commands then move only segment a1 or only
    // the key to the other host, while the rest stays relative and comes from the trusted one.
    files.Run("printf 0123456789abcdef >key; printf 'key\\nkey\\n' >keys;"
              "ffmpeg -v error -f lavfi -i sine=d=3 -c:a mp2 -hls_time 1 -hls_key_info_file keys a.m3u8;"
              "ffmpeg -v error -allowed_extensions ALL -i a.m3u8 expected.wav; host=https://" +
              forged.Host() +
              "; sed s,^a1,$host/a1, a.m3u8 >segment.m3u8; sed s,key,$host/key, a.m3u8 >key.m3u8");
    EXPECT_EQ(files.Convert("https://" + trusted.Host() + "/a.m3u8", "Wave", "", "out.wav"), "");
    EXPECT_EQ(files.Hash("out.wav"), files.Hash("expected.wav"));
    // The list itself arrives from the trusted host, so the error has to come from a request that
    // is made while following it.
    for (const std::string list : {"/segment.m3u8", "/key.m3u8"})
        EXPECT_THAT(files.Convert("https://" + trusted.Host() + list, "Wave", "", "out.wav"),
                    AllOf(HasSubstr("Network authentication error"), EndsWith("failed")));
}
