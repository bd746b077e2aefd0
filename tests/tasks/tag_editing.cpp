// Edits and conversions must not damage a file or its other tags, even if a system call fails.

#include "support/worker_folder.h"

#include <gmock/gmock.h>

#include <regex>

using testing::EndsWith;
using testing::HasSubstr;

namespace
{

class TagEditing : public testing::Test
{
protected:
    // The files of the other formats are made from the tagged a.wav, so the tests can expect the
    // same title, artist and date in each. The letters of the artist need more than one byte in
    // UTF-8.
    TagEditing()
    {
        folder_.Run(
            "sox -n -r 8000 -b 16 -c 1 in.wav synth 0.2 sine 440; ffmpeg -v error -i in.wav -metadata "
            "'title=A long title' -metadata artist=Чайф -metadata date=2017-11-21 a.wav;"
            "for e in wv flac m4a mp3; do ffmpeg -v error -i a.wav a.$e; done");
    }
    // The result is empty after a success and ends with "failed" otherwise, which the tests rely
    // on.
    std::string Edit(const std::string &file, const std::string &rules) const
    {
        return folder_.Convert(file, "[ID Tag Update]", rules);
    }
    // Some systems, such as containers, forbid tracing. Whatever strace prints then, or the added
    // word, makes the result non-empty.
    bool CanTrace() const { return folder_.Run("strace -o trace true 2>&1 || echo refused").empty(); }
    // Runs the command repeatedly, each time with a fault in the next system call on the file. Returns the
    // calls after which the result is wrong. It must be the new file after a success, the old one after a
    // failure, and one of the two after a kill.
    std::string FindUnsafeCalls(const std::string &file, const std::string &command,
                                const std::string &result, const std::string &calls,
                                const std::string &fault) const
    {
        // The arguments become part of a shell script, so they must be quoted where needed. Leak
        // detection is off because it doesn't work in a traced process. The file is restored
        // before each run, and n selects the call that gets the fault. When the trace shows no
        // fault, n is past the last call and the loop ends. Success must go with the new checksum,
        // status 1 with the old one, and status 137, a kill, with either. Other combinations are
        // printed with the call and its number.
        return folder_.Run(
            "export ASAN_OPTIONS=detect_leaks=0; cp " + file + " saved; reset() { rm -f out.*; cp saved " +
            file + "; }; state() { cksum 2>/dev/null <" + result + "; }; reset; old=$(state 2>&1);" +
            command + "; new=$(state); [ \"$old\" != \"$new\" ] || echo no change; for call in " + calls +
            "; do n=1; while reset; (strace -f -o trace -P \"$PWD/" + file + "\" -e inject=$call:" + fault +
            ":when=$n " + command +
            "; exit $?) >/dev/null 2>&1; status=$?; grep -q 'INJECTED\\|SIGKILL' trace; do case "
            "$status/$(state 2>&1) in "
            "\"0/$new\"|\"1/$old\"|\"137/$old\"|\"137/$new\") ;; *) echo $call $n;; esac; n=$((n+1)); done; "
            "[ $n -gt 1 ] && tried=1; done; [ -n \"$tried\" ] || echo no fault; reset");
    }

    // Each test has its own fixture and thus starts with fresh files, so it may damage them
    // freely.
    const WorkerFolder folder_;
};

}   // namespace

TEST_F(TagEditing, KeepsTheValuesOfOtherFields)
{
    EXPECT_EQ(Edit("a.wav", "-add0=title=Tune"), "");
    EXPECT_EQ(folder_.Convert("a.wav", "FLAC", "", "out.flac"), "");
    // Without this option, metaflac would convert the text to the charset of the locale, and the
    // artist might not match.
    EXPECT_THAT(folder_.Run("metaflac --no-utf8-convert --export-tags-to=- out.flac"),
                testing::AllOf(HasSubstr("=Tune\n"), HasSubstr("=2017-11-21\n"), HasSubstr("=Чайф\n")));
    // The count is of lines that contain the name in UTF-8. It shows that the edit left the artist
    // in this encoding.
    EXPECT_EQ(folder_.Run("grep -ac Чайф a.wav"), "1\n");

    // The command is completed by each use, which also adds the closing quote. The tempo of 70000
    // needs more than 16 bits, so it shows whether the edit rewrites a field that it should only
    // copy.
    const std::string open = "/usr/bin/python3 -c \"from mutagen.mp4 import MP4; f = MP4('a.m4a');";
    folder_.Run(open + "f['tmpo'] = [70000]; f.save()\"");
    EXPECT_EQ(Edit("a.m4a", "-add0=title=Tune"), "");
    EXPECT_EQ(folder_.Run(open + "print(f['tmpo'])\""), "[70000]\n");
}

TEST_F(TagEditing, KeepsTheBytesOfOtherFields)
{
    // Each file gets a field in a form that this program would not write: Original is replaced
    // with Replacement.
    const struct {
        std::string File, Options, Original, Replacement;
    } cases[] = {
        {"v1.mp3", "-write_id3v1 1", R"(\xff\z)", R"(\x8c)"},
        {"v23.mp3", "-id3v2_version 3", "TYER", "TDRC"},
        {"b.aiff", "-write_id3v2 1", "TDRC", "TYER"},
        {"b.wav", "-write_bext 1 -metadata originator=Чайф", "Чайф", "Чайф"},
        {"b.w64", "", "IART", "IXYZ"},
        {"b.caf", "", "artist", "ARTIST"},
        {"b.m4a", "-metadata genre=Rock", R"(\xa9gen)", R"(\xa9gen)"},
        {"b.mka", "", "ARTIST", "artist"},
        {"b.wv", "", "artist", "ArTiSt"},
        {"b.flac", "", "artist=..", R"(ArTiSt=\xe4\xf6)"},
    };
    for (const auto &[file, options, original, replacement] : cases) {
        folder_.Run("ffmpeg -v error -i a.wav " + options + " " + file);
        if (file == "b.w64")   // ffmpeg writes no tags to this format
            folder_.Convert("a.wav", "Wave64", "", file);
        // The whole file is read as one string, and "s" lets a dot match a line break. If the
        // field is absent, Perl dies instead of leaving an ordinary file to test.
        folder_.Run("perl -0777 -pi -e 's/" + original + "/" + replacement + "/s or die' " + file);
        // The edit changes one field, adds one and deletes one, so the tag has to be rebuilt
        // around the unusual field.
        EXPECT_EQ(Edit(file, "-add0=title=Tune -add1=description=Text -delsingle0=encoder"), "") << file;
        // The replacement now serves as the pattern. In v1.mp3 it is a single byte, which could
        // occur anywhere, so it must be the last one of the file. The optional zeros let "Tune"
        // match in UTF-8 and in UTF-16.
        EXPECT_EQ(folder_.Run("perl -0777 -ne 'print /" + replacement + (file == "v1.mp3" ? "\\z" : "") +
                              "/ && /T\\0?u\\0?n\\0?e/' " + file),
                  "1")
            << file;
    }
}

TEST_F(TagEditing, DistinguishesReadErrorsFromMissingTags)
{
    if (!CanTrace())
        GTEST_SKIP() << "This system lets no process trace another.";
    // If a failed read passed for the end of the tags, the conversion would succeed with a file
    // that lacks them. Its checksum would then differ from the one made without a fault.
    EXPECT_EQ(FindUnsafeCalls("a.wv", WorkerFolder::Command("a.wv", "FLAC", "", "out.flac"), "out.flac",
                              "pread64", "error=EIO"),
              "");
    // If seeking fails, the Opus library treats the file as a stream, or fails and another decoder is tried.
    folder_.Run("opusenc --quiet in.wav a.opus");
    EXPECT_EQ(FindUnsafeCalls("a.opus", WorkerFolder::Command("a.opus", "FLAC", "", "out.flac"), "out.flac",
                              "lseek", "error=EIO"),
              "");
    EXPECT_EQ(FindUnsafeCalls("a.mp3", WorkerFolder::Command("a.mp3", "[ID Tag Update]", "-add0=title=Tune"),
                              "a.mp3", "pread64", "error=EIO"),
              "");
}

TEST_F(TagEditing, RejectsFilesWithUnknownTagVersions)
{
    folder_.Run("ffmpeg -v error -i a.wav -write_id3v2 1 a.aiff");
    // The Perl command below needs an ID3 tag in each file, and this edit gives one to a.wav.
    EXPECT_EQ(Edit("a.wav", "-add0=mood=Calm"), "");
    const std::pair<std::string, const char *> files[] = {
        {"a.mp3", "mp3 (Lame)"}, {"a.wav", "Wave"}, {"a.aiff", "AIFF"}};
    for (const auto &[file, encoder] : files) {
        // The byte after "ID3" is the major version. Versions 3 and 4 become 9, and the rest of
        // the tag stays valid.
        folder_.Run(R"(perl -0777 -pi -e 's/ID3[\3\4]/ID3\x09/ or die' )" + file + "; cp " + file +
                    " before");
        // Converting a file onto itself would lose the tags that can't be read, so the task must
        // refuse this as well as an edit.
        EXPECT_THAT(folder_.Convert(file, encoder, "", file), HasSubstr("is not replaced")) << file;
        EXPECT_THAT(Edit(file, "-add0=title=Tune"), EndsWith("failed")) << file;
        EXPECT_EQ(folder_.Run("cmp before " + file), "");
    }
}

// Players find the audio after a tag whose size field is wrong. They must still find it after an edit.
TEST_F(TagEditing, KeepsAudioAfterATagOfWrongSize)
{
    folder_.Run("sox -n -r 44100 -b 16 noise.wav synth 2 pinknoise; for e in mp3 aac; do ffmpeg -v error "
                "-i noise.wav -id3v2_version 0 noise.$e; done");
    // Takes a file and a size, and writes an ID3 and an APE tag with old values. A size other than
    // 0 then overwrites the four bytes at offset 6, each of which holds 7 bits: 9000 becomes 0, 0,
    // 70, 40, as 70 * 128 + 40 = 9000. Size 0 leaves the right value.
    const std::string write =
        "/usr/bin/python3 -c \"import sys, mutagen.id3 as i, mutagen.apev2 as a; file, size = sys.argv[1:];"
        "t = i.ID3(); t.add(i.TIT2(text='Old')); t.add(i.TXXX(desc='x', text='y' * 500)); t.save(file);"
        "t = a.APEv2(); t['Album'] = 'Old'; t.save(file); f = open(file, 'r+b'); f.seek(6);"
        "int(size) and f.write(bytes(int(size) >> s & 127 for s in (21, 14, 7, 0)))\" ";
    for (const std::string file : {"a.mp3", "a.aac"}) {
        folder_.Run("cp noise" + file.substr(1) + " " + file + "; " + write + file + " 0");
        // ffmpeg also decodes an APE tag after MP3 frames as audio, so the end is left out.
        const std::string decode = "ffmpeg -v quiet -i " + file + " -t 1.9 -f md5 -";
        // The reference comes from the same file with a correct tag, so a difference below is due
        // to the wrong size or the edit.
        const std::string audio = folder_.Run(decode);
        for (const char *size : {"60000", "9000", "100"}) {   // beyond the file, within the audio, too small
            // The file is made anew for each size, as the edits would have corrected the previous
            // one.
            folder_.Run("cp noise" + file.substr(1) + " " + file + "; " + write + file + " " + size);
            // The shell expands this to 60000 characters. Such a tag is far larger than the old
            // one, so the audio has to move. The edit after it starts from the file that this one
            // wrote.
            EXPECT_EQ(Edit(file, "-add0=lyrics=$(printf %60000s . | tr ' ' x)"), "") << file << size;
            EXPECT_EQ(Edit(file, "-add0=title=Tune"), "") << file << size;
            EXPECT_EQ(folder_.Run(decode), audio) << file << size;
            EXPECT_EQ(folder_.Run("/usr/bin/python3 -c \"import mutagen.id3 as i; print(i.ID3('" + file +
                                  "')['TIT2'])\""),
                      "Tune\n");
        }
    }
}

TEST_F(TagEditing, LeavesTheOldOrTheNewFileWhenKilled)
{
    if (!CanTrace())
        GTEST_SKIP() << "This system lets no process trace another.";
    // This file has an ID3v1 tag at its end besides the one at its start, so an edit must change
    // both places.
    folder_.Run("ffmpeg -v error -i a.wav -write_id3v1 1 both.mp3");
    // Each of these edits takes two calls.
    for (const std::string file : {"a.wv", "both.mp3", "a.wav"})
        EXPECT_EQ(FindUnsafeCalls(file, WorkerFolder::Command(file, "[ID Tag Update]", "-add0=title=Tune"),
                                  file, "pwrite64 ftruncate", "signal=KILL"),
                  "")
            << file;
}

TEST_F(TagEditing, ChangesFilesInPlaceIfPossible)
{
    folder_.Run(
        "sox -n -r 44100 -b 16 long.wav synth 5 sine 440; for e in flac mp3 wav wv; do ffmpeg -v error "
        "-i long.wav -metadata title=Song -metadata album=Album -write_id3v1 1 b.$e; done");
    for (const std::string file : {"b.flac", "b.mp3", "b.wav", "b.wv"}) {
        // The hard link follows the file only as long as the edits write into it. The old date is
        // set anew for each format.
        folder_.Run("ln -f " + file + " link; touch -d 2001-02-03 link");
        // Deleting a field that doesn't exist changes nothing, so the file must not be written.
        EXPECT_EQ(Edit(file, "-delsingle0=absent"), "");
        EXPECT_EQ(folder_.Run("date -r " + file + " +%F"), "2001-02-03\n");
        // The new title is as long as "Song" and the album goes, so the tags don't grow and can
        // stay where they are.
        EXPECT_EQ(Edit(file, "-delsingle0=album -add0=title=Tune"), "");
        // Reading through the link proves that the file was not replaced. A remaining album would
        // appear after the title.
        EXPECT_EQ(folder_.Run("ffprobe -v error -show_entries format_tags=title,album -of csv=p=0 link"),
                  "Tune\n")
            << file;
    }
    folder_.Run("ln -f b.flac link");
    // Here all old fields go first, and the file must still be changed in place.
    EXPECT_EQ(Edit("b.flac", "-delall0=1 -add0=title=Air"), "");
    EXPECT_THAT(folder_.Run("metaflac --show-tag=title link"), EndsWith("=Air\n"));
}

// Other programs ignore an ID3v1 tag if there is a tag of another kind.
TEST_F(TagEditing, KeepsTheFieldsOfAnID3v1TagVisible)
{
    folder_.Run("sox -n -r 44100 -c 2 -b 16 b.wav synth 0.5 sine 440; mpcenc --silent b.wav b.mpc;"
                "for e in mp3 wv tta aac; do ffmpeg -v error -i b.wav -id3v2_version 0 b.$e; done");
    // The first line shows what other programs see: the APE tag, or if there is none, the ID3v2
    // tag without help from ID3v1. The second shows the ID3v1 tag: of its 128 bytes at the end of
    // the file, the title and the artist take 60, from -125 to -65.
    const std::string read = R"(/usr/bin/python3 - <<'END'
import mutagen.apev2 as a, mutagen.id3 as i
try:
    tag = a.APEv2('FILE')
except a.APENoHeaderError:
    tag = i.ID3('FILE', load_v1=False)
print(*sorted(str(value) for name, value in tag.items() if name.lower() != 'encoder'))
print(open('FILE', 'rb').read()[-125:-65].decode().replace('\0', ''))
END)";
    for (const std::string file : {"b.mp3", "b.wv", "b.mpc", "b.tta", "b.aac"}) {
        const std::string readFile = std::regex_replace(read, std::regex("FILE"), file);
        // An ID3v1 tag becomes the only tag: 3 bytes for "TAG", three times 30 for title, artist
        // and album, 34 for year and comment, and 1 for the genre make 128.
        folder_.Run("/usr/bin/python3 -c \"import mutagen.apev2 as a; a.delete('" + file + "'); open('" +
                    file +
                    "', 'ab').write(b'TAG' + b'Song'.ljust(30, b'\\0') + b'Band'.ljust(30, b'\\0') + "
                    "b'Album'.ljust(30, b'\\0') + b'1999'.ljust(34, b'\\0') + b'\\xff')\"");
        // The new tag hides the old one from other programs, so it must also take over the title
        // and the artist. The year 1999 gives way to 2020, and the deleted album may not come
        // back.
        EXPECT_EQ(Edit(file, "-add0=composer=Me -add1=DATE=2020 -delsingle0=album"), "") << file;
        EXPECT_EQ(folder_.Run(readFile), "2020 Band Me Song\nSongBand\n") << file;
        EXPECT_EQ(Edit(file, "-add0=title=Tune"), "") << file;
        EXPECT_EQ(folder_.Run(readFile), "2020 Band Me Tune\nTuneBand\n") << file;
        // Both tags must go. Without a match, grep has a status of 1, which the empty command
        // after it hides.
        EXPECT_EQ(Edit(file, "-delall0"), "") << file;
        EXPECT_EQ(folder_.Run("grep -ac 'Band\\|Tune' " + file + " || :"), "0\n") << file;
    }
}

TEST_F(TagEditing, ReplacesAllTagsOfTTAAndMatroska)
{
    for (const std::string file : {"a.tta", "a.mka"}) {
        folder_.Run("ffmpeg -v error -i a.wav " + file);
        EXPECT_EQ(Edit(file, "-delall0=1 -add0=album=Tunes"), "") << file;
        // The two counts show that the old artist is gone from the bytes of the file and that the
        // new album is there.
        EXPECT_EQ(folder_.Run("grep -ac Чайф " + file + "; grep -ac Tunes " + file), "0\n1\n") << file;
    }
}

TEST_F(TagEditing, KeepsAWavPackFileIfItsCorrectionFileCannotBeReplaced)
{
    // A folder can't be replaced by a file, so the correction file of the new a.wv can't take its
    // place. The main file must then stay as well, as the two belong together.
    folder_.Run("cp a.wv before; mkdir a.wvc");
    EXPECT_THAT(folder_.Convert("in.wav", "WavPack", "", "a.wv"), EndsWith("failed"));
    // The only name that ends in "tmp" may be the folder itself, so no temporary file remains.
    EXPECT_EQ(folder_.Run("cmp a.wv before; ls -A | grep tmp$"), "tmp\n");
}

TEST_F(TagEditing, LeavesFilesUnchangedOnFailure)
{
    folder_.Run("sox -n -r 44100 -b 16 long.wav synth 3 sine 440; wavpack -q long.wav; printf damage | "
                "dd of=long.wv bs=1 seek=400 conv=notrunc status=none; cp long.wv before");
    // The test doesn't demand that the edit of a damaged file fails. It demands that a file
    // reported as failed has its old bytes, and one reported as done has new ones.
    const bool failed = Edit("long.wv", "-add0=title=Tune").ends_with("failed");
    EXPECT_EQ(folder_.Run("cmp -s long.wv before && printf same || printf changed"),
              failed ? "same" : "changed");
}
