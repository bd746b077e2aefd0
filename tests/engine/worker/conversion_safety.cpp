// Conversions and edits must not lose data of the user's files.

#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "support/worker_folder.h"

#include <gmock/gmock.h>

using testing::EndsWith;

// Gives each test a folder with in.wav, two seconds of 16-bit stereo noise at 44100 Hz, or 88200
// frames. Many tests make a source with special contents from it, ask for the deletion of that
// source, and check that it goes only if nothing of value was lost.
class ConversionSafety : public testing::Test
{
protected:
    ConversionSafety() { folder.Run("sox -n -r 44100 -b 16 -c 2 in.wav synth 2 pinknoise"); }
    // Returns the output of the worker, and whether the source is still there.
    std::string ConvertAndDelete(const std::string &source, const std::string &encoder,
                                 const std::string &output) const
    {
        // Besides what the worker prints, the result is "" if the conversion succeeded and the
        // source is gone, "kept" if it succeeded and the source remains, and "failedkept" if it
        // failed and the source remains. Both alternatives end with printf, so the shell command
        // as a whole succeeds.
        return folder.Run(folder.Command(source, encoder, "'-dspeffect1=Delete Source File='", output) +
                          " || printf failed; test ! -e " + source + " || printf kept");
    }
    WorkerFolder folder;
};

TEST_F(ConversionSafety, KeepsTheCueSheetOfFLAC)
{
    // INDEX 01 00:01:00 is minute 0, second 1, frame 0, so track 2 begins at sample 44100.
    folder.Run("printf 'FILE \"a\" WAVE\\nTRACK 01 AUDIO\\nINDEX 01 00:00:00\\nTRACK 02 AUDIO\\nINDEX 01 "
               "00:01:00\\n' > a.cue; flac -s --cuesheet=a.cue in.wav");
    const std::string sheet = folder.Run("metaflac --export-cuesheet-to=- in.flac | grep -v FILE");
    // The file is converted onto itself, so its sheet must be read before the new file takes its
    // place.
    EXPECT_EQ(folder.Convert("in.flac", "FLAC", "-compression-level-8", "in.flac"), "");
    EXPECT_EQ(folder.Run("metaflac --export-cuesheet-to=- in.flac | grep -v FILE"), sheet);
    EXPECT_EQ(ConvertAndDelete("in.flac", "WavPack", "out.wv"), "kept");
    EXPECT_EQ(ConvertAndDelete("in.flac", "FLAC", "out.flac"), "");
    EXPECT_EQ(folder.Run("metaflac --export-cuesheet-to=- out.flac | grep -v FILE"), sheet);
    // At 48000 Hz the same second is sample 48000, and the end is 96000. A sheet copied unchanged
    // would put track 2 at 44100, which is too early.
    EXPECT_EQ(folder.Convert("out.flac", "FLAC", "-dspeffect1=Resample=-frequency=48000", "out.flac"), "");
    EXPECT_EQ(folder.Run("metaflac --export-cuesheet-to=- out.flac | grep -v FILE"),
              "  TRACK 01 AUDIO\n    INDEX 01 0\n  TRACK 02 AUDIO\n    INDEX 01 48000\n"
              "REM FLAC__lead-in 0\nREM FLAC__lead-out 255 96000\n");
}

// The extension of a link counts, even if the file that it points to has none.
TEST_F(ConversionSafety, ReadsAndWritesThroughSymbolicLinks)
{
    folder.Run("mkdir store; flac -s -T TITLE=Song in.wav -o store/source; echo old > store/output;"
               "ln -s store/source in.flac; ln -s store/output out.mp3");
    EXPECT_EQ(ConvertAndDelete("in.flac", "mp3 (Lame)", "out.mp3"), "");
    // Deleting the source removes only the link in.flac; store/source remains. The link out.mp3
    // also remains, and the new audio with its title is in the file that it points to, in place of
    // the old text.
    EXPECT_EQ(folder.Run("ls store; readlink out.mp3; test -L in.flac || echo deleted;"
                         "ffprobe -v error -show_entries format_tags=title -of csv=p=0 store/output"),
              "output\nsource\nstore/output\ndeleted\nSong\n");
}

TEST_F(ConversionSafety, NamesFieldsThatTheOutputLacks)
{
    folder.Run("flac -s -T ALBUM=A -T 'COMPOSER=X / Y' -T TRACKNUMBER=A3 -T DISCNUMBER=0 -T "
               "'GENRE=Folk;Rock' in.wav");
    const auto convert = [&](const std::string &encoder, const std::string &output) {
        return folder.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -infile=in.flac -outfile=" +
                          output + " '-convert_to=" + encoder + "' -dspeffect1=ReplayGain=");
    };
    // The line must end right after these two names: the other fields, such as the track number A3
    // and the disc number 0, are not reported.
    EXPECT_THAT(convert("Wave64", "out.w64"),
                testing::HasSubstr("this file format cannot hold these fields as given: COMPOSER, "
                                   "replaygain_track_gain\r\n"));
    for (const auto &[encoder, output] : {std::pair<std::string, std::string>("mp3 (Lame)", "out.mp3"),
                                          {"Apple Lossless", "out.m4a"},
                                          {"WavPack", "out.wv"}})
        EXPECT_THAT(convert(encoder, output), testing::Not(testing::HasSubstr("cannot hold"))) << output;
}

TEST_F(ConversionSafety, KeepsTheLinesOfLyrics)
{
    // A carriage return alone separates the lines, and it must become a line feed in the FLAC
    // file.
    folder.Run("ffmpeg -v error -i in.wav -metadata lyrics=\"$(printf 'One\\rTwo')\" in.m4a");
    EXPECT_EQ(folder.Convert("in.m4a", "FLAC", "", "out.flac"), "");
    EXPECT_EQ(folder.Run("metaflac --show-tag=LYRICS out.flac"), "Lyrics=One\nTwo\n");
}

// Players and shops write many fields that nobody looks at.
TEST_F(ConversionSafety, NamesOnlyFieldsThatAUserWouldMiss)
{
    folder.Run(
        "ffmpeg -v error -f lavfi -i testsrc=s=64x64 -frames:v 1 cover.bmp;"
        "flac -s -T DATE=2003-00-00 -T ORIGINALDATE=0000-00-00 -T GENRE=17 in.wav;"
        "ffmpeg -v error -i in.wav -attach cover.bmp -metadata:s:t mimetype=image/bmp in.mka;"
        "ffmpeg -v error -i in.wav -metadata title=Song -metadata copyright=Buyer -c:a alac in.m4a;"
        "/usr/bin/python3 -c 'import mutagen.mp4 as m; f = m.MP4(\"in.m4a\"); f[\"tmpo\"] = [0]; f.save();"
        "data = open(\"in.m4a\", \"rb\").read();"
        "open(\"in.m4a\", \"wb\").write(data.replace(b\"cprt\", b\"ownr\"))'");
    for (const std::string source : {"in.flac", "in.mka", "in.m4a"})
        for (const auto &[encoder, output] : {std::pair<std::string, std::string>("mp3 (Lame)", "out.mp3"),
                                              {"AIFF", "out.aiff"},
                                              {"Apple Lossless", "out.m4a"}})
            EXPECT_THAT(
                folder.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -infile=" + source +
                           " -outfile=" + output + " '-convert_to=" + encoder + "'"),
                testing::Not(testing::AnyOf(testing::HasSubstr("lacks"), testing::HasSubstr("cannot hold"))))
                << source << " " << output;
    // What isn't worth a message can still keep the source: deletion follows the stricter rule.
    EXPECT_EQ(ConvertAndDelete("in.m4a", "FLAC", "out.flac"), "kept");
}

// DJ programs find them under another name in each format.
TEST_F(ConversionSafety, KeepsCuePointsWhereDJProgramsReadThem)
{
    // With a second argument the script writes cue points of 408 bytes (2 + 256 + 150), an
    // overview and a private frame. Otherwise it prints how it finds the cue points: in MP3 the
    // name of the frame, in other formats the longest line, whether there is padding, and whether
    // the text decodes to the same bytes.
    folder.Run(R"(cat > tag.py <<'end'
import base64, sys
from mutagen import File, id3
START = b'application/octet-stream\0\0Serato Markers2\0'
data = b'\1\1' + bytes(range(256)) + bytes(150)
name, tags = sys.argv[1], File(sys.argv[1])
if len(sys.argv) > 2:
    tags.add_tags()
    for kind, content in ('Markers2', data), ('Overview', b'wave form'):
        tags.tags.add(id3.GEOB(0, 'application/octet-stream', '', 'Serato ' + kind, content))
    tags.tags.add(id3.PRIV('WM/Provider', b'A'))
    tags.save()
elif name.endswith('.mp3'):
    print([frame.desc for frame in tags.tags.getall('GEOB') if frame.data == data and frame.encoding == 0])
else:
    text = tags['----:com.serato.dj:markersv2' if name.endswith('.m4a') else 'SERATO_MARKERS_V2'][0]
    text = text if isinstance(text, str) else text.decode()
    print(max(map(len, text.split('\n'))), '=' in text, base64.b64decode(text + '==') == START + data)
end
ffmpeg -v error -i in.wav -id3v2_version 0 in.mp3
/usr/bin/python3 tag.py in.mp3 write)");
    std::string source = "in.mp3";   // each copy is made from the one before
    // Wherever the cue points are stored as text, the longest line must have 72 characters and no
    // "=" may appear. Since the copies form a row, one that deviates would also spoil those after
    // it.
    for (const auto &[encoder, output, found] :
         {std::tuple<std::string, std::string, std::string>("FLAC", "1.flac", "72 False True\n"),
          {"Apple Lossless", "2.m4a", "72 False True\n"},
          {"mp3 (Lame)", "3.mp3", "['Serato Markers2']\n"},
          {"Opus", "4.opus", "72 False True\n"},
          {"mp3 (Lame)", "5.mp3", "['Serato Markers2']\n"},
          {"Apple Lossless", "6.m4a", "72 False True\n"}}) {
        EXPECT_EQ(ConvertAndDelete(source, encoder, output), "") << output;
        EXPECT_EQ(folder.Run("/usr/bin/python3 tag.py " + output), found) << output;
        source = output;
    }
    // The program itself adds a character to some texts.
    EXPECT_EQ(folder.Convert(source, "FLAC", "", "7.flac"), "");
    // The 450 bytes with their heading make 600 characters, so an added A gives 601, a length that
    // no Base64 text can have. The cue points must still come out complete.
    folder.Run("metaflac --show-tag=SERATO_MARKERS_V2 7.flac | cut -d= -f2 > text; printf A >> text;"
               "metaflac --remove-tag=SERATO_MARKERS_V2 --set-tag-from-file=SERATO_MARKERS_V2=text 7.flac");
    EXPECT_EQ(ConvertAndDelete("7.flac", "mp3 (Lame)", "8.mp3"), "");
    EXPECT_EQ(folder.Run("/usr/bin/python3 tag.py 8.mp3"), "['Serato Markers2']\n");
}

TEST_F(ConversionSafety, NamesCuePointsThatTheOutputLacks)
{
    // ffmpeg writes in.mp3 anew on each call, so frames from earlier calls are gone. grep prints
    // only the end of the message, and true hides its exit status when there is none.
    const auto convert = [this](const std::string &frame) {
        return folder.Run("ffmpeg -v error -y -i in.wav in.mp3; /usr/bin/python3 -c 'from mutagen import id3;"
                          "tags = id3.ID3(\"in.mp3\"); tags.add(id3." +
                          frame +
                          "); tags.save()'; " PROGRAM_FOLDER
                          "/vellumsong-converter -coreconverter -infile=in.mp3 -outfile=out.flac "
                          "-convert_to=FLAC | grep -o 'as given.*'; true");
    };
    EXPECT_EQ(convert("PRIV(\"TRAKTOR4\", b\"cues\")"), "as given: ID3 cue points\r\n");
    EXPECT_EQ(ConvertAndDelete("in.mp3", "FLAC", "out.flac"), "kept");
    EXPECT_EQ(convert("PRIV(\"WM/Provider\", b\"A\")"), "");
    EXPECT_EQ(ConvertAndDelete("in.mp3", "FLAC", "out.flac"), "");
}

// They would point to wrong places.
TEST_F(ConversionSafety, DropsCuePointsIfAnEffectMovesTheAudio)
{
    folder.Run(R"(ffmpeg -v error -i in.wav in.mp3; /usr/bin/python3 -c 'from mutagen import id3
tags = id3.ID3("in.mp3")
tags.add(id3.GEOB(0, "application/octet-stream", "", "Serato Markers2", bytes(300)))
tags.add(id3.PRIV("TRAKTOR4", b"cues"))
tags.add(id3.PRIV("WM/Provider", b"A"))
tags.save()')");
    // Cutting the start, another speed and reversal change when a sound is heard. Cutting the end,
    // a new volume and a new sample rate don't: a sound keeps its time even if its sample number
    // changes.
    for (const auto &[effect, isMoved] : {std::pair<std::string, bool>("Trim=-lengthms=500", true),
                                          {"Speed=-ratio=1.5", true},
                                          {"Reverse=", true},
                                          {"Trim=-end -lengthms=500", false},
                                          {"Volume Normalize=", false},
                                          {"Resample=-frequency=48000", false}}) {
        const std::string output =
            folder.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -infile=in.mp3 -outfile=out.mp3 "
                                      "'-convert_to=mp3 (Lame)' '-dspeffect1=" +
                       effect + "'");
        EXPECT_EQ(output.find("lacks these contents of") != output.npos, isMoved) << effect;
        EXPECT_EQ(folder.Run("/usr/bin/python3 -c 'from mutagen import id3; "
                             "print(*id3.ID3(\"out.mp3\").keys())' | grep -oE 'Serato|TRAKTOR|WM' | sort"),
                  isMoved ? "WM\n" : "Serato\nTRAKTOR\nWM\n")
            << effect;
        folder.Run("rm out.mp3");
    }
    folder.Run("ffmpeg -v error -i in.wav -c:a flac in.flac; metaflac --set-tag=SERATO_MARKERS_V2=$(printf "
               "'application/octet-stream\\0\\0Serato Markers2\\0\\1' | base64 -w0) in.flac");
    // Later parts begin in the middle of the source, so the positions would be wrong there; the
    // first part drops them as well.
    EXPECT_EQ(folder.Convert("in.flac", "[Length Split]", "-encoder=FLAC -length=1", "out.flac"), "");
    EXPECT_EQ(folder.Run("metaflac --show-tag=SERATO_MARKERS_V2 out-001.flac out-002.flac"), "");
}

TEST_F(ConversionSafety, DropsTimesInFieldsThatNoLongerFit)
{
    // The last chapter starts at 1.8 of 2 seconds. CHAPTER=5 is a plain number and no chapter
    // time, and in the first line of the lyrics [00:01.00] follows other text, so it counts as
    // part of the words.
    folder.Run("flac -s -T CHAPTER001=00:00:00.000 -T CHAPTER002=00:00:01.000 -T CHAPTER002NAME=Two "
               "-T CHAPTER003=00:00:01.800 -T CHAPTER003NAME=Three -T CHAPTER=5 "
               "-T 'LYRICS=[Chorus] [00:01.00]\n[00:01.50][00:01.90] One <00:01.70>two' in.wav");
    const auto convert = [&](const std::string &encoder, const std::string &options) {
        return folder.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -infile=in.flac "
                                         "-outfile=out.flac '-convert_to=" +
                          encoder + "' " + options + " | grep -o 'chapters.*' | tr -d '\\r'; true");
    };
    const auto tags = [&](const std::string &file) {
        return folder.Run("metaflac --export-tags-to=- " + file + " | grep -iv ^encod | sort | tr '\\n' '|'");
    };
    // After a shift, times are removed and words stay: "[00:01.50][00:01.90] One <00:01.70>two"
    // becomes "One two".
    const std::string moved = "CHAPTER=5|LYRICS=[Chorus] [00:01.00]|One two|";
    EXPECT_EQ(convert("FLAC", "'-dspeffect1=Trim=-lengthms=500'"), "chapters, times of the lyrics\n");
    EXPECT_EQ(tags("out.flac"), moved);
    EXPECT_EQ(convert("[Length Split]", "-encoder=FLAC -length=1"), "chapters, times of the lyrics\n");
    EXPECT_EQ(tags("out-002.flac"), moved);
    // Both cuts leave less than 1.8 seconds (1.5 and 1.6), so the third chapter goes with its
    // name. The other times stay as they are, even though 400 ms are missing at the start: a shift
    // this small is tolerated, while the 500 ms above are not.
    for (const char *cut : {"-end -lengthms=500", "-lengthms=400"}) {
        EXPECT_EQ(convert("FLAC", "'-dspeffect1=Trim=" + std::string(cut) + "'"), "") << cut;
        EXPECT_EQ(tags("out.flac"),
                  "CHAPTER001=00:00:00.000|CHAPTER002=00:00:01.000|CHAPTER002NAME=Two|CHAPTER=5|"
                  "LYRICS=[Chorus] [00:01.00]|[00:01.50][00:01.90] One <00:01.70>two|");
    }
}

// Its samples may only be copied.
TEST_F(ConversionSafety, MakesNoNoiseOfADTSCD)
{
    // The DTS stream has 1411200 bits per second, exactly the rate of a CD (44100 * 2 * 16), so it
    // can pass as 16-bit samples. The script swaps the bytes of each pair, because the words of
    // the stream begin with the high byte and the samples of Wave files with the low one.
    folder.Run(
        "ffmpeg -v error -f lavfi -i sine=d=3:r=44100 -ac 2 -c:a dca -strict -2 -b:a 1411200 -f dts a.dts;"
        "python3 -c 'b = open(\"a.dts\", \"rb\").read(); c = bytearray(b); c[0::2], c[1::2] = b[1::2], "
        "b[0::2];"
        "open(\"a.raw\", \"wb\").write(c)'; sox -t raw -r 44100 -c 2 -b 16 -e signed a.raw dts.wav");
    // On older discs, each sample holds 14 bits.
    folder.Run(
        "ffmpeg -v error -f lavfi -i sine=d=1:r=44100 -ac 2 -c:a dca -strict -2 -b:a 1234800 -f dts b.dts;"
        "python3 -c 'import struct; bits = \"\".join(format(b, \"08b\") for b in open(\"b.dts\", "
        "\"rb\").read());"
        "open(\"b.raw\", \"wb\").write(b\"\".join(struct.pack(\"<h\", int(bits[i:i + 14], 2) - "
        "(bits[i] == \"1\") * 16384) for i in range(0, len(bits) - 13, 14)))';"
        "sox -t raw -r 44100 -c 2 -b 16 -e signed b.raw old.wav");
    // The second file carries 14 bits of the stream in each sample, with the sign extended:
    // fourteen ones are 16383 - 16384 = -1.
    for (const char *disc : {"dts.wav", "old.wav"}) {
        EXPECT_THAT(ConvertAndDelete(disc, "mp3 (Lame)", "out.mp3"), testing::HasSubstr("kept")) << disc;
        folder.Run("test ! -e out.mp3");
    }
    // FLAC keeps each sample, so it is allowed, but the result must equal the stream bit for bit.
    EXPECT_EQ(folder.Convert("dts.wav", "FLAC", "", "out.flac"), "");
    folder.Run(
        "flac -s -d --force-raw-format --endian=little --sign=signed out.flac -o out.raw; cmp out.raw a.raw");

    // Soft noise and clipped tones contain the words with which the frames begin.
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 soft.wav synth 20 pinknoise pinknoise gain -n -44;"
               "sox -R -n -r 44100 -c 2 -b 16 loud.wav synth 20 square 110 square 165 gain -n 0");
    for (const char *song : {"soft.wav", "loud.wav"})
        EXPECT_EQ(folder.Convert(song, "mp3 (Lame)", "", "out.mp3"), "") << song;
}

TEST_F(ConversionSafety, KeepsSourcesWithFurtherContents)
{
    // The chapter times are in nanoseconds, FFmpeg's default for such files: two chapters of one
    // second. chunks.wav repeats the source from byte 36 on, where the data chunk begins after 12
    // bytes of RIFF header and 24 of format, so it has two data chunks under one newly computed
    // length.
    folder.Run(
        "printf ';FFMETADATA1\\n[CHAPTER]\\nSTART=0\\nEND=1000000000\\n[CHAPTER]\\nSTART=1000000000\\n"
        "END=2000000000\\n' > chapters; film='-f lavfi -i testsrc=d=2:s=64x64 -i in.wav -c:v mpeg4';"
        "ffmpeg -v error -f lavfi -i testsrc=s=64x64 -frames:v 1 cover.png;"
        "for e in mka m4a; do ffmpeg -v error -i in.wav -i in.wav -map 0 -map 1 tracks.$e;"
        "ffmpeg -v error -i in.wav -i chapters -map_chapters 1 chapters.$e; done;"
        "ffmpeg -v error $film film.mp4; ffmpeg -v error $film film.ts;"
        "ffmpeg -v error $film -c:v libtheora -c:a libopus -f ogg film.opus;"
        "ffmpeg -v error $film -c:v libtheora -c:a flac -f ogg film.flac;"
        "ffmpeg -v error -i in.wav -i in.wav -map 0 -map 1 -c:a libopus -f ogg tracks.opus;"
        "ffmpeg -v error -i in.wav -i cover.png -map 0 -map 1 -c:v copy -disposition:v attached_pic "
        "cover.m4a;"
        "oggenc -Q -t One in.wav; cp in.ogg same.ogg; oggenc -Q -t Two in.wav -o 2.ogg; cat in.ogg 2.ogg "
        ">songs.ogg;"
        "cat in.ogg same.ogg >twice.ogg; for i in 1 2; do opusenc --quiet --title $i in.wav in.opus; cat "
        "in.opus "
        ">>songs.opus; done;"
        "ffmpeg -v error -i in.wav -attach cover.png -metadata:s:t mimetype=image/png cover.mka;"
        "ffmpeg -v error -i cover.png cover.webp; ffmpeg -v error -i in.wav -attach cover.webp "
        "-metadata:s:t mimetype=image/webp webp.mka;"
        "ffmpeg -v error -i in.wav -attach chapters -metadata:s:t mimetype=application/pdf booklet.mka;"
        "python3 -c 'import struct; wave = open(\"in.wav\", \"rb\").read(); body = wave[8:] + wave[36:];"
        "open(\"chunks.wav\", \"wb\").write(b\"RIFF\" + struct.pack(\"<I\", len(body)) + body)'");
    // The type --> makes the picture a mere link, so the file holds no image that could be copied.
    folder.Run("flac -s in.wav -o linked.flac; metaflac "
               "--import-picture-from='3|-->||9x9x24|http://127.0.0.1/cover.jpg' linked.flac");
    folder.Run(
        "mpcenc --silent in.wav chapters.mpc; printf '[0]\nTitle=One\n\n[9999]\nTitle=Two\n' > list.ini;"
        "mpcchap chapters.mpc list.ini 2>&1; ffmpeg -v error -i in.wav lyrics.wma; /usr/bin/python3 -c '"
        "from mutagen.asf import ASF, ASFByteArrayAttribute; file = ASF(\"lyrics.wma\");"
        "file[\"WM/Lyrics_Synchronised\"] = [ASFByteArrayAttribute(bytes(9))]; file.save()'");
    // These hold something that the FLAC file of one song doesn't take over, such as further
    // tracks, chapters, video, timed lyrics or an attached document. film.opus and film.flac have
    // the extension of an audio file, so only their contents tell.
    for (const std::string source :
         {"chapters.mpc", "lyrics.wma", "tracks.mka", "tracks.m4a", "chapters.mka", "chapters.m4a",
          "film.mp4", "film.ts", "chunks.wav", "linked.flac", "film.opus", "film.flac", "tracks.opus",
          "songs.ogg", "songs.opus", "booklet.mka"})
        EXPECT_EQ(ConvertAndDelete(source, "FLAC", "out.flac"), "kept") << source;
    // Covers can be copied, even from a video stream or an attachment. twice.ogg joins two songs
    // with the same tags, whereas the titles in songs.ogg differ, and one of them would be lost.
    for (const std::string source : {"cover.m4a", "cover.mka", "webp.mka", "twice.ogg"})
        EXPECT_EQ(ConvertAndDelete(source, "FLAC", "out.flac"), "") << source;
    folder.Run("printf '%s\n' $PWD/in.wav $PWD/chapters.mka > joined.vellumsong-concat");
    // A list is kept if one of its parts has something to lose, here chapters.mka with its
    // chapters.
    EXPECT_EQ(ConvertAndDelete("joined.vellumsong-concat", "FLAC", "out.flac"), "kept");
    // Writing a file onto itself destroys the source just as deletion does, so the second track
    // prevents it.
    EXPECT_THAT(folder.Convert("tracks.m4a", "m4a FDK (AAC)", "", "tracks.m4a"),
                testing::HasSubstr("is not replaced"));
}

// Players find these only in Ogg, Opus and FLAC files.
TEST_F(ConversionSafety, KeepsSourcesWhoseChapterCommentsPlayersWouldNotFind)
{
    // song.flac has similar names, but with two digits and a single time among them, and these
    // must not keep the source.
    folder.Run("flac -s -T CHAPTER001=00:00:00.000 -T CHAPTER002=00:00:01.000 in.wav -o book.flac;"
               "flac -s -T CHAPTER=2 -T CHAPTER01=00:00:00.000 -T CHAPTER02=Two in.wav -o song.flac");
    for (const auto &[encoder, output] :
         {std::pair("mp3 (Lame)", "out.mp3"), {"m4a FDK (AAC)", "out.m4a"}, {"WavPack", "out.wv"}})
        EXPECT_EQ(ConvertAndDelete("book.flac", encoder, output), "kept") << output;
    EXPECT_EQ(ConvertAndDelete("song.flac", "mp3 (Lame)", "out.mp3"), "");
    // Each file is the source of the next one, so the chapters pass through three formats before
    // the last line looks for them.
    EXPECT_EQ(ConvertAndDelete("book.flac", "Opus", "out.opus"), "");
    EXPECT_EQ(ConvertAndDelete("out.opus", "Ogg Vorbis", "out.ogg"), "");
    EXPECT_EQ(ConvertAndDelete("out.ogg", "FLAC", "out.flac"), "");
    EXPECT_EQ(folder.Run("metaflac --show-tag=CHAPTER002 out.flac"), "CHAPTER002=00:00:01.000\n");
}

// The programs flac and wavpack can store the tags and markers of a Wave file, which are not read.
TEST_F(ConversionSafety, KeepsSourcesThatContainChunksOfOtherFiles)
{
    // The cue chunk is built by hand: 28 bytes, namely a count of 1 and one entry of 24 bytes that
    // marks sample 9. The RIFF length is computed anew, or readers would stop before the chunk.
    folder.Run(
        "ffmpeg -v error -i in.wav plain.wav; ffmpeg -v error -i in.wav -metadata title=Song tagged.wav;"
        "for name in plain tagged; do flac -s --keep-foreign-metadata $name.wav -o $name.flac;"
        "wavpack -q $name.wav -o $name.wv; done; sox in.wav -t aiff --comment Song tagged.aiff;"
        "flac -s --keep-foreign-metadata tagged.aiff -o aiff.flac; wavpack -q tagged.aiff -o aiff.wv;"
        "python3 -c 'import struct; wave = open(\"in.wav\", \"rb\").read();"
        "cue = b\"cue \" + struct.pack(\"<IIII4sIII\", 28, 1, 1, 0, b\"data\", 0, 0, 9);"
        "body = wave[8:] + cue; open(\"cue.wav\", \"wb\").write(b\"RIFF\" + "
        "struct.pack(\"<I\", len(body)) + body)'");
    for (const std::string source : {"tagged.flac", "aiff.flac", "aiff.wv", "tagged.wv", "cue.wav"})
        EXPECT_EQ(ConvertAndDelete(source, "mp3 (Lame)", "out.mp3"), "kept") << source;
    // These name only the program that wrote them.
    folder.Run("sox in.wav sox.aiff; flac -s --keep-foreign-metadata sox.aiff -o sox.flac;"
               "wavpack -q sox.aiff -o sox.wv; ffmpeg -v error -i in.wav a.caf; wavpack -q a.caf -o caf.wv;"
               "ffmpeg -v error -i in.wav -rf64 always large.wav; wavpack -q large.wav -o large.wv");
    for (const std::string source :
         {"plain.flac", "plain.wv", "sox.flac", "sox.wv", "caf.wv", "large.wv", "sox.aiff"})
        EXPECT_EQ(ConvertAndDelete(source, "mp3 (Lame)", "out.mp3"), "") << source;
    // With Wave output, the title of the WavPack file arrives, so that source may go; the FLAC
    // file stays. Both exist here only because the loop above has kept them.
    EXPECT_EQ(ConvertAndDelete("tagged.flac", "Wave", "out.wav"), "kept");
    EXPECT_EQ(ConvertAndDelete("tagged.wv", "Wave", "out.wav"), "");
    EXPECT_EQ(folder.Run("ffprobe -v error -show_entries format_tags=title -of csv=p=0 out.wav"), "Song\n");
    EXPECT_EQ(ConvertAndDelete("cue.wav", "WavPack", "out.wv"), "");
}

// No decoder reads the markers of these formats, nor what radio programs store.
TEST_F(ConversionSafety, KeepsSourcesWithMarkersAndRadioData)
{
    // form() builds a file of chunks: the length that it inserts after the first four letters
    // covers all that follows, hence len(body) - 4. The audio lasts one second: 88200 bytes for
    // 44100 samples of 16 bits, or 352800 bytes for 2822400 bits of DSD.
    const std::string script = R"(/usr/bin/python3 - <<'END'
from struct import pack, unpack
def form(name, kind, number, *chunks):
    body = kind + b''.join(id + pack(number, len(data)) + data for id, data in chunks)
    open(name, 'wb').write(body[:4] + pack(number, len(body) - 4) + body[4:])
audio = bytes(88200)
pcm = b'fmt ', pack('<HHIIHH', 1, 1, 44100, 88200, 2, 16)
common = b'COMM', pack('>HIH', 1, 44100, 16) + b'\x40\x0E\xAC\x44' + bytes(6)
marker = b'MARK', pack('>HHIB', 1, 1, 1000, 5) + b'Verse'
for id in b'cart', b'axml':
    form(id.decode() + '.wav', b'RIFFWAVE', '<I', pcm, (id, b'data'), (b'data', audio))
for name, further in ('plain', []), ('mark', [marker]), ('cart', [(b'cart', b'data')]):
    form(name + '.aiff', b'FORMAIFF', '>I', common, *further, (b'SSND', bytes(8) + audio))
markers = b'mark', pack('>IIIdIII4x', 0, 1, 0, 1000, 1, 0, 0)
description = b'desc', pack('>d4sIIIII', 44100, b'lpcm', 0, 2, 1, 1, 16)
for name, further in ('plain', []), ('mark', [markers]):
    chunks = [description, *further, (b'data', bytes(4) + audio)]
    open(name + '.caf', 'wb').write(b'caff\0\1\0\0' + b''.join(
        id + pack('>q', len(data)) + data for id, data in chunks))
properties = b'PROP', b'SND FS  ' + pack('>QI', 4, 2822400) + b'CHNL' + pack('>QH', 2, 1)
markers = b'DIIN', b'MARK' + pack('>Q', 22) + bytes(22)
for name, further in ('plain', []), ('mark', [markers]):
    form(name + '.dff', b'FRM8DSD ', '>Q', properties, *further, (b'DSD ', b'\x69' * 352800))
END
)";
    folder.Run(script);
    for (const std::string source :
         {"cart.wav", "axml.wav", "cart.aiff", "mark.aiff", "mark.caf", "mark.dff"})
        EXPECT_EQ(ConvertAndDelete(source, "FLAC", "out.flac"), "kept") << source;
    // The same files without the further chunk are deleted, so it is that chunk and not the format
    // that keeps the others.
    for (const std::string source : {"plain.aiff", "plain.caf", "plain.dff"})
        EXPECT_EQ(ConvertAndDelete(source, "WavPack", "out.wv"), "") << source;
}

// A floating-point recording can be turned down later, but not after integers have cut off its peaks.
TEST_F(ConversionSafety, KeepsRecordingsWhosePeaksAreCutOff)
{
    // quiet.wav peaks at full scale and loud.wav at eight times that, which only floating point
    // can hold. --scale 4 likewise drives a.mp3 beyond full scale.
    folder.Run(
        "sox -n -r 48000 -c 2 -b 16 full.wav synth 1 square 300; lame --quiet --scale 4 full.wav a.mp3;"
        "sox -n -r 48000 -e float -b 32 quiet.wav synth 1 sine 300;"
        "ffmpeg -v error -i quiet.wav -af volume=8:precision=float -c:a pcm_f32le loud.wav");
    const std::string deletion = "=Delete Source File=' ";
    const std::tuple<std::string, std::string, std::string> conversions[] = {
        {"FLAC", "'-dspeffect1=Bit Depth=-depth=16' '-dspeffect2" + deletion, "out.flac"},
        {"FLAC", "'-dspeffect1=Bit Depth=-depth=24 -dither=tpdf' '-dspeffect2" + deletion, "out.flac"},
        {"Wave", "-bits=16 '-dspeffect1" + deletion, "out.wav"},
        {"Wave", "-compression=WAVEMP3 '-dspeffect1" + deletion, "out.wav"},
        {"[Length Split]", "'-encoder=mp3 (Lame)' '-dspeffect1" + deletion, "out"},
        {"[Channel Split]", "'-encoder=mp3 (Lame)' '-dspeffect1" + deletion, "out"},
        {"DSD", "'-dspeffect1" + deletion, "out.dsf"},
        {"m4a FDK (AAC)", "'-dspeffect1" + deletion, "out.m4a"},
        {"Apple AAC", "'-dspeffect1" + deletion, "out.m4a"}};
    for (const auto &[encoder, options, output] : conversions) {
        // The quiet copy is deleted each time and made anew; loud.wav must outlast all nine
        // conversions. Together they show that the peaks, and not the encoder or its options,
        // decide.
        folder.Run("cp quiet.wav copy.wav");
        EXPECT_EQ(folder.Convert("loud.wav", encoder, options, output), "");
        EXPECT_EQ(folder.Convert("copy.wav", encoder, options, output), "");
        EXPECT_EQ(folder.Run("ls | grep -E 'loud|copy'"), "loud.wav\n") << options;
    }
    // Lossy files exceed full scale because of their coding.
    folder.Run("cp a.mp3 copy.mp3");
    EXPECT_EQ(folder.Convert("a.mp3", "WavPack",
                             "-b=300 '-dspeffect1=Bit Depth=-depth=16' '-dspeffect2=Delete Source File='",
                             "out.wv"),
              "");
    EXPECT_EQ(folder.Convert("copy.mp3", "FLAC",
                             "'-dspeffect1=ReplayGain (Apply)=' '-dspeffect2=Delete Source File='",
                             "out.flac"),
              "");
    EXPECT_EQ(folder.Run("ls | grep -E '^(a|copy).mp3' || true"), "");
}

// 64-bit files that were only widened lose nothing in WavPack, and all formats for DSD have at most 5.1.
TEST_F(ConversionSafety, KeepsSourcesThatTheFormatCannotHold)
{
    // A computed sine uses the precision of 64-bit floats, which 32 bits can't hold. wide.wav has
    // only 16-bit values in 64-bit samples, so nothing is lost when it is made narrower.
    folder.Run(
        "sox -r 44100 -n -e float -b 64 exact.wav synth 1 sine 300; sox in.wav -e float -b 64 wide.wav;"
        "sox in.wav 8.wav remix 1 1 1 1 1 1 1 1; sox in.wav 6.wav remix 1 1 1 1 1 1");
    EXPECT_EQ(ConvertAndDelete("exact.wav", "WavPack", "out.wv"), "kept");
    EXPECT_EQ(ConvertAndDelete("wide.wav", "WavPack", "out.wv"), "");
    EXPECT_EQ(ConvertAndDelete("8.wav", "DSD", "out.dsf"), "kept");
    // Six of the eight channels fit, so 2 are lost. Since the split encoder passes its parts on to
    // the DSD encoder, the loss must be reported for the source, and not again for the parts.
    EXPECT_THAT(folder.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -infile=8.wav -outfile=out "
                                          "'-convert_to=[Length Split]' -encoder=DSD -lengthms=1000"),
                testing::AllOf(testing::HasSubstr("/8.wav': 2 of 8 channels"),
                               testing::Not(testing::HasSubstr("DSD: The output lacks"))));
    EXPECT_EQ(ConvertAndDelete("6.wav", "DSD", "out.dsf"), "");
}

TEST_F(ConversionSafety, KeepsMP4FilesThatMayLackFragments)
{
    // The fragments last about 0.3 seconds (300000 microseconds). rfind() gives the name of the
    // last one, whose box begins 4 bytes earlier with its length. Overwriting from there keeps the
    // size of the file, but the last piece of audio is gone, and this must be noticed.
    folder.Run("ffmpeg -v error -i in.wav -movflags empty_moov -frag_duration 300000 in.m4a;"
               "python3 -c 'file = open(\"in.m4a\", \"rb\").read(); last = file.rfind(b\"moof\") - 4;"
               "open(\"garbage.m4a\", \"wb\").write(file[:last] + b\"x\" * (len(file) - last))'");
    EXPECT_EQ(ConvertAndDelete("in.m4a", "FLAC", "out.flac"), "");
    EXPECT_EQ(ConvertAndDelete("garbage.m4a", "FLAC", "rest.flac"), "kept");
}

TEST_F(ConversionSafety, KeepsSourcesWithFieldsThatTheOutputLacks)
{
    folder.Run("ffmpeg -v error -f lavfi -i testsrc=s=64x64 -frames:v 1 cover.png; "
               "flac -s -T TITLE=Song -T ARTIST=AC/DC -T ARTIST=Guest -T DATE=1992-10-27 -T TRACKNUMBER=3 "
               "-T TRACKTOTAL=12 -T CATALOGNUMBER=92215 -T BPM=120 -T GENRE=Rock -T COMPILATION=1 "
               "-T REPLAYGAIN_TRACK_GAIN=-7dB -T ENCODER=x -T MUSICBRAINZ_ALBUMID=3c5e --picture=cover.png "
               "in.wav -o album.flac; flac -s -T TITLE=Song in.wav -o plain.flac; "
               "flac -s -T COMMENT=$(printf %300s . | tr ' ' x) in.wav -o long.flac");
    const std::pair<std::string, std::string> formats[] = {
        {"FLAC", "flac"},          {"mp3 (Lame)", "mp3"},
        {"m4a FDK (AAC)", "m4a"},  {"WavPack", "wv"},
        {"Ogg Vorbis", "ogg"},     {"Opus", "opus"},
        {"Wave", "wav"},           {"AIFF", "aiff"},
        {"Apple Lossless", "m4a"}, {"Monkey'\\''s Audio", "ape"}};
    for (const auto &[encoder, extension] : formats) {
        folder.Run("cp album.flac a.flac");
        EXPECT_EQ(ConvertAndDelete("a.flac", encoder, "out." + extension), "") << encoder;
    }
    folder.Run("lame --quiet --tt Song --tv TXXX=CATALOGNUMBER=92215 in.wav a.mp3");
    EXPECT_EQ(ConvertAndDelete("a.mp3", "FLAC", "out.flac"), "");
    // The same encoder may delete plain.flac below, whose only field is a title. It is the further
    // contents of album.flac that keep it.
    EXPECT_EQ(ConvertAndDelete("album.flac", "Wave64", "out.w64"), "kept");
    EXPECT_EQ(ConvertAndDelete("long.flac", "m4a FDK (AAC)", "out.m4a"), "");
    EXPECT_EQ(ConvertAndDelete("plain.flac", "Wave64", "out.w64"), "");
}

// Some of these frames have no field.
TEST_F(ConversionSafety, KeepsID3FramesWithoutFields)
{
    const auto python = [this](const std::string &code) {
        return folder.Run("/usr/bin/python3 -c 'import mutagen, mutagen.id3 as i; " + code + "'");
    };
    folder.Run("lame --quiet in.wav ids.mp3; cp ids.mp3 chapters.mp3; cp ids.mp3 only.mp3");
    // One set of tags is saved twice: first to ids.mp3, then without the USER frame to only.mp3.
    // The two UFID frames differ in their owners, a and b, and must not be taken for one.
    python("tags = i.ID3(); tags.add(i.UFID(\"a\", b\"1\")); tags.add(i.UFID(\"b\", b\"2\")); "
           "tags.add(i.USER(0, \"eng\", \"terms\")); tags.save(\"ids.mp3\"); "
           "tags.delall(\"USER\"); tags.save(\"only.mp3\"); tags = i.ID3(); "
           "tags.add(i.CHAP(\"a\", 0, 9)); tags.add(i.CHAP(\"b\", 9, 99)); tags.save(\"chapters.mp3\")");
    const std::pair<std::string, std::string> formats[] = {
        {"mp3 (Lame)", "mp3"}, {"AIFF", "aiff"}, {"Wave", "wav"}};
    for (const auto &[encoder, extension] : formats) {
        folder.Run("cp ids.mp3 a.mp3");
        EXPECT_EQ(ConvertAndDelete("a.mp3", encoder, "out." + extension), "") << encoder;
        EXPECT_EQ(python("tags = mutagen.File(\"out." + extension +
                         "\").tags; print(tags[\"UFID:a\"].data, tags[\"UFID:b\"].data, tags[\"USER:eng\"])"),
                  "b'1' b'2' terms\n");
    }
    // FLAC output takes the identifiers as named fields but not the terms of use, so ids.mp3 stays
    // and only.mp3 goes.
    EXPECT_EQ(ConvertAndDelete("ids.mp3", "FLAC", "out.flac"), "kept");
    EXPECT_EQ(ConvertAndDelete("only.mp3", "FLAC", "out.flac"), "");
    EXPECT_EQ(folder.Run("metaflac --show-tag='Unique file identifier b' out.flac"),
              "Unique file identifier b=2\n");
    // Chapter frames keep the source even if the output has ID3 tags, too, and they also prevent
    // replacing it.
    EXPECT_EQ(ConvertAndDelete("chapters.mp3", "AIFF", "out.aiff"), "kept");
    EXPECT_THAT(folder.Convert("chapters.mp3", "mp3 (Lame)", "", "chapters.mp3"),
                testing::HasSubstr("the output lacks: chapters"));
}

// The Opus library does not support this channel mapping, so FFmpeg decodes the files.
TEST_F(ConversionSafety, DeletesOnlyCompleteSourcesOfAnotherDecoder)
{
    // split() gives an empty piece before the first OggS, so pages[9] is the ninth page. Leaving
    // it out makes a gap in the page numbers, and cutting 100 bytes makes the last page
    // incomplete.
    folder.Run("ffmpeg -v error -i in.wav -c:a libopus -mapping_family 255 -page_duration 100000 whole.opus;"
               "python3 -c 'pages = open(\"whole.opus\", \"rb\").read().split(b\"OggS\");"
               "open(\"gap.opus\", \"wb\").write(b\"OggS\".join(pages[:9] + pages[10:]));"
               "open(\"cut.opus\", \"wb\").write(b\"OggS\".join(pages)[:-100])'");
    for (const std::string source : {"gap.opus", "cut.opus"})
        EXPECT_EQ(ConvertAndDelete(source, "FLAC", "out.flac"), "kept") << source;
    EXPECT_EQ(ConvertAndDelete("whole.opus", "FLAC", "out.flac"), "");
}

// MP4 files store no picture types.
TEST_F(ConversionSafety, KeepsTheFrontCoverOfMP4Files)
{
    folder.Run("ffmpeg -v error -f lavfi -i testsrc=s=64x64 -frames:v 1 cover.png; ffmpeg -v error -i in.wav "
               "-i cover.png -map 0 -map 1 -c:v copy -disposition:v attached_pic in.m4a");
    const std::pair<std::string, std::string> formats[] = {{"mp3 (Lame)", "out.mp3"}, {"AIFF", "out.aiff"}};
    for (const auto &[encoder, output] : formats) {
        EXPECT_EQ(folder.Convert("in.m4a", encoder, "", output), "");
        // Type 3 is the front cover in ID3 tags. As the source has no type, the converter has to
        // choose it.
        EXPECT_EQ(folder.Run("/usr/bin/python3 -c 'import mutagen; print(int(mutagen.File(\"" + output +
                             "\").tags.getall(\"APIC\")[0].type))'"),
                  "3\n");
    }
}

TEST_F(ConversionSafety, ReadsCommandFilesWithNamesThatAreNotUTF8)
{
    // \347 is the c with cedilla in Latin-1, a byte that UTF-8 doesn't allow before "ais". An
    // octal escape ends after three digits, whereas \xe7 would swallow the a that follows.
    const std::string name = "Fran\347ais.wav",
                      command = "-convert_to=Wave -infile=in.wav -outfile=\"" + name + "\" -bits=24";
    folder.Write("command", XMem(command.begin(), command.end()));
    folder.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -silent -qxcmd8=command");
    EXPECT_EQ(folder.Run("soxi -b '" + name + "'"), "24\n");
}

TEST_F(ConversionSafety, ReportsIfNoNameIsFree)
{
    // Besides out.wav, all names from "out (1).wav" to "out (10000).wav" are taken, each by an
    // empty file.
    folder.Run("seq 10000 | sed 's/.*/\"out (&).wav\"/' | xargs touch out.wav; printf '%s' '-infile=in.wav "
               "-outfile=out.wav -convert_to=Wave -freename' > command");
    EXPECT_THAT(
        folder.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -qxcmd8=command 2>&1 || true"),
        testing::HasSubstr("out (10000).wav' was not replaced"));
    // in.wav is the only file with contents, so none of the others has been written to.
    EXPECT_EQ(folder.Run("find . -name '*.wav' -size +0"), "./in.wav\n");
}

// "Reverse" needs the whole source before the encoder can begin, here until the share has disappeared.
TEST_F(ConversionSafety, WritesNothingToAFolderUnmountedMeanwhile)
{
    if (folder.Run("mkdir out; mount -t tmpfs none out 2>&1 || echo failed") != "")
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    // The source "-" is standard input, so the options have to describe the format of the samples.
    const std::string command = folder.Command(
        "-", "Wave",
        "-sourcefreq=44100 -sourcechannels=2 -sourcebits=16 -dspeffect1=Reverse=", "out/out.wav");
    // The pipe sets the order. The converter waits for audio that comes only after its temporary
    // file exists and the disk is unmounted; closing descriptor 3 then ends the input. wait
    // returns the converter's exit status, so "failed" stands for the converter and not for cat.
    EXPECT_THAT(folder.Run("mkfifo audio; " + command +
                           " < audio 2>&1 & exec 3> audio; "
                           "until test -e out/out.wav.tmp.wav; do sleep 0.01; done; umount -l out; "
                           "cat in.wav >&3; exec 3>&-; wait $! || printf failed"),
                testing::AllOf(testing::HasSubstr("no longer connected"), EndsWith("failed")));
    // Without the disk, out is an ordinary folder again, into which a write by path would go
    // unnoticed.
    EXPECT_EQ(folder.Run("ls out"), "");
}

TEST_F(ConversionSafety, ReplacesOnlyCompleteSources)
{
    // A writer can't return to the header in a pipe, so the lengths in it don't match the audio.
    // That must not count as damage. cut.wav, however, promises 352800 bytes of audio and has
    // fewer than 100000.
    folder.Run("sox in.wav -t wav - | cat > sox.wav; ffmpeg -v error -i in.wav -f wav - | cat > ffmpeg.wav; "
               "head -c 100000 in.wav > cut.wav");
    for (const std::string piped : {"sox.wav", "ffmpeg.wav"}) {
        const std::string audio = folder.Hash(piped);
        EXPECT_EQ(folder.Convert(piped, "Wave", "", piped), "");
        EXPECT_EQ(folder.Hash(piped), audio);
    }
    // The damage of the second and third file is found only while they are decoded.
    folder.Run("flac -s in.wav; cat in.flac in.flac > two.flac; lame --quiet in.wav damaged.mp3; "
               "dd if=/dev/zero of=damaged.mp3 bs=1000 seek=15 count=3 conv=notrunc status=none; "
               "printf 'damaged.mp3\nin.wav\n' > list.vellumsong-concat");
    // The first three files would be replaced by what can be read of them, the fourth case would
    // overwrite another file, and the list would overwrite one of its own parts.
    const std::tuple<std::string, const char *, std::string> incomplete[] = {
        {"cut.wav", "Wave", "cut.wav"},
        {"two.flac", "FLAC", "two.flac"},
        {"damaged.mp3", "mp3 (Lame)", "damaged.mp3"},
        {"cut.wav", "FLAC", "in.flac"},
        {"list.vellumsong-concat", "mp3 (Lame)", "damaged.mp3"},
    };
    for (const auto &[source, encoder, replaced] : incomplete) {
        folder.Run("cp " + replaced + " before");
        EXPECT_THAT(folder.Convert(source, encoder, "", replaced), testing::HasSubstr("is not replaced"));
        EXPECT_EQ(folder.Run("cmp before " + replaced), "") << source;
    }
}

// The decoder of such a file only gives silence for what it can't read.
TEST_F(ConversionSafety, KeepsSongsWhoseSourceHasAHoleSince)
{
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 song.wav synth 6 pinknoise; flac -s song.wav -o song.flac");
    EXPECT_EQ(folder.Convert("song.flac", "Opus", "", "song.opus"), "");
    folder.Run("cp song.opus whole; dd if=/dev/zero of=song.flac bs=1000 seek=300 count=20 conv=notrunc "
               "status=none");
    XRegistry::SetFileLocation(PathFromOS(folder / "XRegistry"), true);   // for the worker, too
    // With this setting the decoder goes on despite errors, so only the comparison with the
    // existing song can show that audio is missing.
    ASSERT_TRUE(XRegistry::SetDWORD(1, L"FLACIgnoreErrors", SettingsHive,
                                    BuildSettingsKeyPath(L"\\CodecOptions").c_str()));
    EXPECT_THAT(folder.Convert("song.flac", "Opus", "", "song.opus"), testing::HasSubstr("more audio"));
    EXPECT_EQ(folder.Run("cmp whole song.opus"), "");

    // The first round makes rest.opus from the damaged source, the second replaces it at another
    // bitrate. That must work, as no better song is lost.
    for (const char *const options : {"", "-bitrate=96"})   // its own earlier output is replaced
        EXPECT_THAT(folder.Convert("song.flac", "Opus", options, "rest.opus"),
                    testing::Not(testing::HasSubstr("failed")));
}

// An effect can make a complete song shorter than the rest of its source, or that rest longer than the song.
TEST_F(ConversionSafety, KeepsSongsOfAnyLengthWhoseSourceWasCutSince)
{
    // 900000 bytes are 5.1 of the 6 seconds.
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 song.wav synth 6 pinknoise; head -c 900000 song.wav >cut.wav");
    // Lengths alone can't tell a complete song: at double speed it lasts 3 seconds, less than the
    // 5.1 of the cut source, and at half speed the rest lasts 10.2 seconds, more than the complete
    // song of 6.
    for (const auto &[first, second] : {std::pair("Speed=-ratio=2", "Speed=-ratio=2"),
                                        {"Speed=-ratio=1", "Speed=-ratio=0.5"},
                                        {"Trim=-lengthms=2000", "Trim=-lengthms=2000"}}) {
        const auto convert = [&](const std::string &source, const std::string &effect) {
            return folder.Convert(source, "FLAC", "'-dspeffect1=" + effect + "'", "song.flac");
        };
        EXPECT_EQ(convert("song.wav", first), "");
        folder.Run("cp song.flac whole");
        EXPECT_THAT(convert("cut.wav", second), testing::HasSubstr("more audio")) << second;
        EXPECT_EQ(folder.Run("cmp whole song.flac"), "") << second;
        folder.Run("rm song.flac");
        for (int run = 0; run < 2; ++run)   // its own earlier output is replaced
            EXPECT_THAT(convert("cut.wav", second), testing::Not(testing::HasSubstr("failed")));
    }
}

// The decoder leaves out what it can't read.
TEST_F(ConversionSafety, KeepsSongsWhoseSourceHasABadSectorSince)
{
    folder.Run(
        "sox -R -n -r 44100 -c 2 -b 16 song.wav synth 6 pinknoise; lame --quiet -b 192 song.wav song.mp3");
    EXPECT_EQ(folder.Convert("song.mp3", "mp3 (Lame)", "", "copy.mp3"), "");
    // One sector of 4096 bytes is 0.17 seconds at 192 kbit/s, so even a loss this small in six
    // seconds must be noticed.
    folder.Run(
        "cp copy.mp3 whole; dd if=/dev/zero of=song.mp3 bs=4096 seek=10 count=1 conv=notrunc status=none");
    EXPECT_THAT(folder.Convert("song.mp3", "mp3 (Lame)", "", "copy.mp3"), testing::HasSubstr("more audio"));
    EXPECT_EQ(folder.Run("cmp whole copy.mp3"), "");
    for (const char *const options : {"", "-b=128"})
        EXPECT_THAT(folder.Convert("song.mp3", "mp3 (Lame)", options, "rest.mp3"),
                    testing::Not(testing::HasSubstr("failed")));
}

TEST_F(ConversionSafety, LeavesFilesAloneIfNoTagChanges)
{
    // The second name shares the file's data. A new file put in its place would have only one
    // name, so a count of 2 shows that in.flac was left alone.
    folder.Run("flac -s --tag=TITLE=Song in.wav; ln in.flac link.flac");
    EXPECT_EQ(folder.Convert("in.flac", "[ID Tag Update]", "-delsingle0=comment"), "");
    EXPECT_EQ(folder.Run("stat -c %h in.flac"), "2\n");
}

TEST_F(ConversionSafety, FailsIfTheInfoFrameOfAnMP3IsMissing)
{
    // This script takes the place of lame, as bin comes first in PATH. The loop leaves the last
    // argument, the output file, in $out, the real program encodes, and dd then clears 300 bytes
    // from offset 4, which erases the Info data but leaves the four bytes before it.
    folder.Run("mkdir bin; printf '#!/bin/sh\\nfor out; do :; done; /usr/bin/lame \"$@\" && "
               "dd if=/dev/zero of=\"$out\" bs=1 seek=4 count=300 conv=notrunc status=none' > bin/lame; "
               "chmod +x bin/lame");
    EXPECT_THAT(folder.Run("PATH=$PWD/bin:$PATH " +
                           folder.Command("in.wav", "mp3 (Lame)", "-b=128", "out.mp3") + " || printf failed"),
                EndsWith("failed"));
}

// Players that use these fields would cut the new file, or change its volume.
TEST_F(ConversionSafety, RemovesFieldsAboutTheOldEncoding)
{
    folder.Run("ffmpeg -v error -i in.wav -metadata title=Song -metadata TLEN=2000 -metadata "
               "MP3GAIN_UNDO=+003,+003,N in.mp3; /usr/bin/python3 -c 'from mutagen.id3 import ID3, COMM\n"
               "tags = ID3(\"in.mp3\")\nfor name in \"iTunSMPB\", \"iTunNORM\", \"iTunes_CDDB_1\":\n"
               " tags.add(COMM(lang=\"eng\", desc=name, text=\"1\"))\ntags.save()'");
    EXPECT_EQ(folder.Convert("in.mp3", "FLAC", "", "out.flac"), "");
    // The length, the undo data of MP3Gain and two of the iTunes comments describe the old
    // encoding and must be gone. The disc identifier is also an iTunes comment, but says nothing
    // about the encoding, so it stays.
    EXPECT_EQ(folder.Run("metaflac --export-tags-to=- out.flac | grep -v ^Encod"),
              "Comment iTunes_CDDB_1=1\nTitle=Song\n");
}

// A build with sanitizers can't be traced.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_F(ConversionSafety, FailsIfTagsCannotBeRead)
{
    for (const std::string name : {"t.wav", "t.mp3", "t.m4a", "t.wv"}) {
        folder.Run("ffmpeg -v error -i in.wav -t 0.2 -metadata title=Song " + name);
        for (int call = 1; call <= 8; ++call) {
            const std::string when = std::to_string(call);
            // -P limits the injected error to the source, and when= picks the read that fails. rm
            // comes first, or metaflac could read the output of the round before.
            const std::string result =
                folder.Run("rm -f out.flac; strace -f -qq -o /dev/null -P $PWD/" + name +
                           " -e inject=read,pread64:error=EIO:when=" + when + " " +
                           folder.Command(name, "FLAC", "", "out.flac") +
                           " >/dev/null 2>&1 && metaflac --show-tag=title out.flac || echo failed");
            // Two outcomes are accepted, a failure or a file with its title. A conversion that
            // succeeds and loses the title is not.
            EXPECT_THAT(result, testing::AnyOf("failed\n", EndsWith("=Song\n")))
                << name << " at call " << when;
        }
    }
}
#endif

// The audio of a lossy file may exceed full scale.
TEST_F(ConversionSafety, DoesNotClipBetweenLossyFormats)
{
    // The factor 4 is 12 dB, so all these sources decode to peaks far above full scale.
    folder.Run(
        "sox -n -r 48000 -c 2 -b 16 in.wav synth 1 square 300; lame --quiet --scale 4 in.wav a.mp3;"
        "ffmpeg -v error -i in.wav -af volume=12dB -c:a pcm_f32le loud.wav; opusenc --quiet loud.wav a.opus;"
        "for name in a.m4a a.aac a.ogg a.wma a.ac3 a.mka; do ffmpeg -v error -i loud.wav $name; done");
    for (const std::string file : {"a.mp3", "a.opus", "a.m4a", "a.aac", "a.ogg", "a.wma", "a.ac3", "a.mka"}) {
        EXPECT_EQ(folder.Convert(file, "WavPack", "-b=300", "out.wv"), "") << file;
        // WavPack must store floats, because integers would cut off those peaks.
        EXPECT_THAT(folder.Run("wvunpack -ss out.wv"), testing::HasSubstr("32-bit floats")) << file;
    }
}
