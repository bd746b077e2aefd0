// What an edit or a conversion must leave of a file and its tags, also when a system call fails.

#include "support/worker_folder.h"

#include <gmock/gmock.h>

using testing::EndsWith;
using testing::HasSubstr;

namespace
{

class SafeEdits : public testing::Test
{
protected:
    // All files come from one tagged a.wav of 0.2 seconds, so each format starts with the same
    // title, artist and date. The artist is not ASCII, so that a wrong charset shows.
    SafeEdits()
    {
        folder_.Run(
            "sox -n -r 8000 -b 16 -c 1 in.wav synth 0.2 sine 440; ffmpeg -v error -i in.wav -metadata "
            "'title=A long title' -metadata artist=Чайф -metadata date=2017-11-21 a.wav;"
            "for e in wv flac m4a mp3; do ffmpeg -v error -i a.wav a.$e; done");
    }
    std::string Edit(const std::string &file, const std::string &rules) const
    {
        return folder_.Convert(file, "[ID Tag Update]", rules);
    }
    // The error output is merged into the result and a failure adds a word, so only a silent
    // success of strace counts as permission.
    bool CanTrace() const { return folder_.Run("strace -o trace true 2>&1 || echo refused").empty(); }
    // Runs the command with a fault at each of its calls on the file in turn. Names those after which the
    // result is neither the new one with success, nor the old one with failure, nor either after a kill.
    std::string FindUnsafeCalls(const std::string &file, const std::string &command,
                                const std::string &result, const std::string &calls,
                                const std::string &fault) const
    {
        // An empty result means that each fault was handled. The first run has no fault and gives
        // the checksums of the old and the new state. Then n selects the call that fails: if the
        // command makes three such calls on the file, runs 1 to 3 get a fault, and the trace of
        // the fourth shows none, which ends the loop. Status 137 is 128 plus 9, the number of
        // SIGKILL. The texts "no change" and "no fault" keep a test from passing when it has
        // tested nothing.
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

    const WorkerFolder folder_;
};

}   // namespace

TEST_F(SafeEdits, OtherFieldsKeepTheirValues)
{
    EXPECT_EQ(Edit("a.wav", "-add0=title=Tune"), "");
    EXPECT_EQ(folder_.Convert("a.wav", "FLAC", "", "out.flac"), "");
    EXPECT_THAT(folder_.Run("metaflac --no-utf8-convert --export-tags-to=- out.flac"),
                testing::AllOf(HasSubstr("=Tune\n"), HasSubstr("=2017-11-21\n"), HasSubstr("=Чайф\n")));
    EXPECT_EQ(folder_.Run("grep -ac Чайф a.wav"), "1\n");

    // The quote stays open, as each use appends its statements and closes it. A tempo of 70000 is
    // above 65535, so it would not survive being rewritten as a 16-bit number.
    const std::string open = "/usr/bin/python3 -c \"from mutagen.mp4 import MP4; f = MP4('a.m4a');";
    folder_.Run(open + "f['tmpo'] = [70000]; f.save()\"");
    EXPECT_EQ(Edit("a.m4a", "-add0=title=Tune"), "");
    EXPECT_EQ(folder_.Run(open + "print(f['tmpo'])\""), "[70000]\n");
}

TEST_F(SafeEdits, AFailedReadIsNotTakenForMissingTags)
{
    if (!CanTrace())
        GTEST_SKIP() << "This system lets no process trace another.";
    EXPECT_EQ(FindUnsafeCalls("a.wv", WorkerFolder::Command("a.wv", "FLAC", "", "out.flac"), "out.flac",
                              "pread64", "error=EIO"),
              "");
    EXPECT_EQ(FindUnsafeCalls("a.mp3", WorkerFolder::Command("a.mp3", "[ID Tag Update]", "-add0=title=Tune"),
                              "a.mp3", "pread64", "error=EIO"),
              "");
}

TEST_F(SafeEdits, ASourceWithUnknownTagsIsNotReplaced)
{
    // Octal 11 is 9, and offset 3 holds the major version of an ID3v2 tag. The file thus has a tag
    // of version 2.9, while its size and audio stay as they were.
    folder_.Run("printf '\\011' | dd of=a.mp3 bs=1 seek=3 conv=notrunc status=none; cp a.mp3 before");
    EXPECT_THAT(folder_.Convert("a.mp3", "mp3 (Lame)", "", "a.mp3"), HasSubstr("is not replaced"));
    EXPECT_EQ(folder_.Run("cmp a.mp3 before"), "");
}

TEST_F(SafeEdits, AKillLeavesTheOldOrTheNewFile)
{
    if (!CanTrace())
        GTEST_SKIP() << "This system lets no process trace another.";
    // After a kill, both states are accepted, but no mixture. One of the two calls is enough for
    // the test, as "no fault" is printed only if neither occurs.
    for (const std::string file : {"a.wv", "a.mp3"})
        EXPECT_EQ(FindUnsafeCalls(
                      file,
                      WorkerFolder::Command(file, "[ID Tag Update]", "-add0=title=" + std::string(200, 'x')),
                      file, "pwrite64 ftruncate", "signal=KILL"),
                  "")
            << file;
}

TEST_F(SafeEdits, WhatFitsIsChangedInPlace)
{
    // A hard link keeps the old content if a.flac is replaced by another file, so it shows whether
    // the edit wrote into the file itself. The old date shows whether it wrote at all.
    folder_.Run("ln a.flac link; touch -d 2001-02-03 a.flac");
    EXPECT_EQ(Edit("a.flac", "-delsingle0=absent"), "");
    EXPECT_EQ(folder_.Run("date -r a.flac +%F"), "2001-02-03\n");
    EXPECT_EQ(Edit("a.flac", "-add0=title=Tune"), "");
    EXPECT_THAT(folder_.Run("metaflac --show-tag=title link"), EndsWith("=Tune\n"));
}

TEST_F(SafeEdits, FailureMeansUnchanged)
{
    folder_.Run("sox -n -r 44100 -b 16 long.wav synth 3 sine 440; wavpack -q long.wav; printf damage | "
                "dd of=long.wv bs=1 seek=400 conv=notrunc status=none; cp long.wv before");
    // Either outcome is accepted for the damaged file, but the report must agree with what
    // happened to the bytes.
    const bool failed = Edit("long.wv", "-add0=title=Tune").ends_with("failed");
    EXPECT_EQ(folder_.Run("cmp -s long.wv before && printf same || printf changed"),
              failed ? "same" : "changed");
}
