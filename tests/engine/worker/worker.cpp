// Runs the worker as a process, and checks its output, files and exit status.

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/process/child_process.h"
#include "core/process/process_events.h"
#include "core/text/options.h"
#include "core/text/text_lines.h"
#include "engine/worker_command.h"
#include "support/folders.h"
#include "support/scratch_folder.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <csignal>

#include <sys/resource.h>

using testing::Contains;
using testing::HasSubstr;

namespace
{

// Starts the converter program in a scratch folder, in two ways. Convert runs it through the shell
// and returns the exit status, for tests that need only the printed text and the files. Start
// launches it as a child with a command file, pipes and named events, so that a test can pause it,
// tell it to quit or close its output while it works. Such tests read the status lines from the
// pipe and then wait for the exit status. Most checks of files ask that an old destination
// survives a failure and that no temporary file stays behind.
constexpr char Converter[] = PROGRAM_FOLDER "/vellumsong-converter";

class Worker : public testing::Test
{
protected:
    // The worker inherits both variables, so its settings and temporary files land in the scratch
    // folder, where Files can show leftovers. in.wav has 20 seconds of stereo noise and a title,
    // short.wav its first second. old.wav is the text "old": an existing destination whose loss is
    // easy to see, and a source that is no audio.
    Worker()
    {
        setenv("_APPDATA_OVERRIDE", (folder_ / "settings").c_str(), 1);
        setenv("TMPDIR", (folder_ / "").c_str(), 1);
        folder_.Run(
            "ffmpeg -v error -f lavfi -i 'anoisesrc=r=44100:d=20:a=0.3:s=1' -ac 2 -metadata title=Song "
            "in.wav && ffmpeg -v error -i in.wav -t 1 short.wav && echo old > old.wav");
    }

    // Otherwise TMPDIR would still name the folder of this test for whatever runs next in the same
    // process.
    ~Worker() override { unsetenv("TMPDIR"); }

    int Convert(const std::string &arguments, std::string *output = nullptr) const
    {
        const std::string printed =
            folder_.Run(std::string(Converter) + " -coreconverter " + arguments + "; printf 'status %d' $?");
        if (output)
            *output = printed;
        // The status is printed last, so the last space is the one before its number, whatever the
        // worker printed: "... status 1" gives 1.
        return atoi(printed.c_str() + printed.rfind(' '));
    }
    std::string MD5(const std::string &file) const
    {
        // Hashes the decoded audio instead of the file, so that different tags or headers don't
        // matter.
        return folder_.Run("ffmpeg -v error -i " + file + " -f md5 -");
    }
    std::string Files() const { return folder_.Run("ls -A"); }

    // Returns the options for a program that reads half of its input file, writes its process id and sleeps.
    XListElementValue SlowProgram() const
    {
        // Descriptor 3 is shared with head, so reading half of the file there also moves the
        // position that the script keeps open. The process id is written only after this, and exec
        // keeps both the id and the descriptor for sleep. The existence of "pid" thus means that
        // the program is half way through its input.
        const std::string script =
            "#!/bin/sh\nexec 3<\"$1\"\nhead -c $(($(stat -c %s \"$1\") / 2)) <&3 >/dev/null\n"
            "echo $$ >" +
            (folder_ / "pid") + "\nexec sleep 1000\n";
        folder_.Write("program", XMem(script.begin(), script.end()));
        folder_.Run("chmod +x program");
        XListElementValue options;
        options.Add(L"cli_encoder", PathFromOS(folder_ / "program"));
        options.AddCLIVal(L"[infile] [outfile]");
        return options;
    }
    // Returns "yes" when that program is running (S) or suspended (T).
    std::string WaitForProgramState(const std::string &state) const
    {
        // Tries 6000 times with pauses of 0.01 seconds, so it gives up after about a minute and
        // returns an empty string. Until "pid" exists, the path names no process and grep stays
        // quiet because of -s.
        return folder_.Run("for i in $(seq 6000); do grep -qs '^State:." + state +
                           "' /proc/$(cat pid 2>&-)/status && echo yes && break; sleep 0.01; done");
    }

    // Starts a worker as the windows do: with a command file, listening to its lines.
    void Start(XWorkerProcess &process, const char *source, const char *destination,
               const ZKTProcessEvents &events, const wchar_t *encoder = L"Wave",
               XListElementValue options = {})
    {
        options.Add(L"infile", PathFromOS(folder_ / source));
        options.Add(L"outfile", PathFromOS(folder_ / destination));
        options.Add(L"convert_to", encoder);
        // The quotes and the backslash at the end must survive the way through ToCommandLine, the
        // command file and the parser of the worker.
        options.Add(L"tag", L"Artist=A \"quoted\" one\\");
        options.Add(L"evtpause", events.pauseName());
        options.Add(L"evtquit", events.quitName());
        const XStr path = PathFromOS(folder_ / "command");
        // A failed assertion leaves only Start, not the test that called it.
        ASSERT_TRUE(WriteWideTextFile(path, options.ToCommandLine()));
        XStrList arguments;
        arguments.Add(PathFromOS(Converter));
        arguments.Add(L"-coreconverter");
        arguments.Add(L"-qxcmd=" + path);
        ASSERT_TRUE(process.Start(arguments, XWorkerProcess::OutputPipe | XWorkerProcess::ErrorPipe));
    }
    static XStrList ReadLines(int descriptor)
    {
        std::string text;
        char piece[4096];
        // Reads until the other end of the pipe is closed, which normally means until the worker
        // has ended. Call this before Wait: a worker that fills the pipe while nobody reads would
        // block and never exit.
        for (ssize_t count; (count = read(descriptor, piece, sizeof piece)) > 0;)
            text.append(piece, static_cast<size_t>(count));
        return TakePipeLines(text, true);
    }

    ScratchFolder folder_;
};

}   // namespace

TEST_F(Worker, ReportsProgressToItsParent)
{
    const ZKTProcessEvents events;
    XWorkerProcess process;
    Start(process, "in.wav", "out \"1\"\\.wav", events);
    const XStrList lines = ReadLines(process.m_StdOut.fd());
    int status = -1;
    ASSERT_TRUE(process.Wait(60000, &status));
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(lines.Find(L"MSGTO: zKT: msLen: 20000"));
    EXPECT_TRUE(lines.Find(L"MSGTO: zKT: Action: Encoding 'out \"1\"\\'"));
    EXPECT_GT(std::ranges::count_if(
                  lines, [](const XStr &line) { return line.StartsWith(L"MSGTO: zKT: PCDone: "); }),
              5);
    // The pattern gives the file a plain name, as MD5 puts names into the shell command without
    // quotes.
    folder_.Run("mv out* out.wav");
    EXPECT_EQ(MD5("out.wav"), MD5("in.wav"));
    EXPECT_THAT(folder_.Run("ffprobe -v error -show_entries format_tags out.wav"),
                testing::AllOf(HasSubstr("title=Song"), HasSubstr("artist=A \"quoted\" one\\")));
}

TEST_F(Worker, ReportsProgressBeforeAnEffectHasTheWholeAudio)
{
    const ZKTProcessEvents events;
    XWorkerProcess process;
    XListElementValue options;
    options.Add(L"dspeffect1", L"Reverse=");
    Start(process, "in.wav", "out.wav", events, L"Wave", options);
    std::vector<int64_t> before, after;
    bool hasWholeAudio = false;
    for (const XStr &line : ReadLines(process.m_StdOut.fd())) {
        // Stays true from the line that announces the effect, so percentages are sorted into those
        // of reading the source and those of running the effect. The second group must go on above
        // the first instead of starting again at 0.
        hasWholeAudio = hasWholeAudio || line.StartsWith(L"MSGTO: zKT: Action: Running DSP Effect Reverse");
        if (constexpr std::wstring_view percent = L"MSGTO: zKT: PCDone: "; line.StartsWith(percent))
            (hasWholeAudio ? after : before).push_back(line.Mid(percent.size() + 1).ToInt64());
    }
    ASSERT_TRUE(process.Wait(60000));
    EXPECT_GT(before.size(), 5);
    EXPECT_GT(after.size(), 5);
    EXPECT_LT(before.back(), after.front());
    EXPECT_GT(after.back(), 90);
}

TEST_F(Worker, TellsItsParentWhyASourceIsDamaged)
{
    const ZKTProcessEvents events;
    // The header still promises a full second, but almost all of its audio is gone. The intact
    // short.wav is the counterpart that must cause neither message.
    folder_.Run("head -c 3000 short.wav > cut.wav");
    const std::pair<const char *, size_t> sources[] = {{"short.wav", 0}, {"cut.wav", 1}};
    for (const auto &[source, damages] : sources) {
        XWorkerProcess process;
        Start(process, source, "out.wav", events);
        const XStrList lines = ReadLines(process.m_StdOut.fd());
        EXPECT_EQ(std::ranges::count_if(lines,
                                        [](const XStr &line) {
                                            return line.StartsWith(L"MSGTO: zKT: DamagedSource: ") &&
                                                   line.Contains(L"out of file");
                                        }),
                  damages)
            << lines.Join(L"\n").ToUTF8();
        EXPECT_EQ(lines.Find(L"MSGTO: zKT: IncompleteOutput: "), damages > 0);
    }
}

// Headers with implausible formats must be rejected before memory is allocated.
TEST_F(Worker, RejectsImplausibleFormats)
{
    constexpr std::pair<int, const char *> claims[] = {
        {22, "\\377\\177"}, {24, "\\007\\000"}, {24, "\\000\\000\\000\\360"}};   // channels, rates
    // Overwrites header fields in place; notrunc keeps the rest of the file. The bytes are
    // little-endian: 377 177 (octal) is 32767 channels, and 007 000 in the lower half of the rate
    // turns 44100 Hz into 7 Hz.
    for (const auto &[offset, bytes] : claims) {
        folder_.Run(std::string("cp short.wav claim.wav; printf '") + bytes +
                    "' | dd of=claim.wav bs=1 conv=notrunc status=none seek=" + std::to_string(offset));
        std::string output;
        EXPECT_NE(Convert("-infile=claim.wav -outfile=out.wav -convert_to=Wave", &output), 0);
        EXPECT_THAT(output, HasSubstr("beyond what any audio has"));
    }
}

TEST_F(Worker, FileNamesCannotForgeStatusLines)
{
    // If a worker crashes, its parent deletes the file named in the last "Writing:" line.
    const char forged[] = "x\r\nMSGTO: zKT: Writing: ";
    const auto convert = [&](const std::string &destination, const wchar_t *encoder,
                             const XListElementValue &options) {
        const ZKTProcessEvents events;
        XWorkerProcess process;
        Start(process, "short.wav", destination.c_str(), events, encoder, options);
        const XStrList lines = ReadLines(process.m_StdOut.fd());
        // Real lines of this kind name a temporary file. One without ".tmp" can only come from a
        // line break that was printed as part of a name.
        EXPECT_TRUE(std::ranges::none_of(lines, [&](const XStr &line) {
            return line.StartsWith(L"MSGTO: zKT: Writing: ") && !line.Contains(L".tmp");
        })) << lines.Join(L"\n").ToUTF8();
        return lines.Join(L"\n");
    };
    convert(std::string(forged) + "song.wav", L"Wave", {});

    // This time the line break is in the folder of the destination. The copy of short.wav in it
    // makes the task find an existing file, so its message has to print the name too.
    folder_.Run("mkdir \"$(printf '" + std::string(forged) + "')\" && cp short.wav x*/");
    XListElementValue arrange;
    arrange.Add(L"root", PathFromOS(folder_ / forged));
    arrange.Add(L"naming", L"[origfilename]");
    EXPECT_TRUE(convert("out.IGNORE", L"[Arrange Audio]", arrange).Contains(L"File Exists"));
}

TEST_F(Worker, CanBePausedAndCancelled)
{
    ZKTProcessEvents events;
    // Set before the start, so that the worker finds the event already set and cannot finish
    // before the test pauses it.
    events.setBPause(true);
    XWorkerProcess process;
    XListElementValue options;
    options.Add(L"dspeffect1", L"Move Destination File on Error=");
    Start(process, "in.wav", "old.wav", events, L"Wave", options);
    EXPECT_FALSE(process.Wait(700)) << "a paused worker continued";
    events.setBEvtQuit(true);
    int status = -1;
    ASSERT_TRUE(process.Wait(60000, &status)) << "a paused worker ignores the quit event";
    EXPECT_EQ(status, 1);
    EXPECT_EQ(folder_.Run("cat old.wav"), "old\n");
    // Quitting counts as status 1, but the effect for errors must not leave a file for it.
    EXPECT_THAT(Files(), testing::Not(testing::AnyOf(HasSubstr(".tmp"), HasSubstr("error"))));
}

// Such programs may need much longer than the decoder.
TEST_F(Worker, ShowsAndPausesProgramsThatEncodeAFile)
{
    ZKTProcessEvents events;
    XWorkerProcess process;
    Start(process, "in.wav", "out.m4a", events, L"Apple AAC", SlowProgram());
    std::string lines;
    char piece[4096];
    // ReadLines can't be used here, as it would wait for the end of a worker whose program sleeps
    // for 1000 seconds. The pieces are collected because a line may be split between two reads.
    while (lines.find("PCDone: 55 %") == lines.npos) {
        ASSERT_EQ(WaitReadable(process.m_StdOut.fd(), 60000), 1) << lines;
        const ssize_t count = read(process.m_StdOut.fd(), piece, sizeof piece);
        ASSERT_GT(count, 0) << lines;
        lines.append(piece, static_cast<size_t>(count));
    }
    EXPECT_THAT(lines, testing::Not(HasSubstr("PCDone: 100 %")));

    events.setBPause(true);
    EXPECT_EQ(WaitForProgramState("T"), "yes\n");
    events.setBPause(false);
    EXPECT_EQ(WaitForProgramState("S"), "yes\n");
    // Pausing again shows that resuming left the program controllable, and lets the quit event
    // arrive while it is suspended.
    events.setBPause(true);
    EXPECT_EQ(WaitForProgramState("T"), "yes\n");
    events.setBEvtQuit(true);
    int status = -1;
    ASSERT_TRUE(process.Wait(60000, &status)) << "a paused program keeps the worker from ending";
    EXPECT_EQ(status, 1);
    EXPECT_EQ(folder_.Run("test -e /proc/$(cat pid) || echo ended"), "ended\n");
}

TEST_F(Worker, PausesTheEncodersOfTasks)
{
    for (const wchar_t *task : {L"[Length Split]", L"[Channel Split]"}) {
        XListElementValue options;
        options.Add(L"encoder", L"Apple AAC");
        // These options are a whole command line inside the value of another option, so their
        // quotes are replaced to keep the two levels apart.
        options.Add(L"enc_settings", HideQuotes(SlowProgram().ToCommandLine(), L"{cqt}"));
        ZKTProcessEvents events;
        XWorkerProcess process;
        Start(process, "short.wav", "out.IGNORE", events, task, options);
        EXPECT_EQ(WaitForProgramState("S"), "yes\n");
        events.setBPause(true);
        EXPECT_EQ(WaitForProgramState("T"), "yes\n");
        events.setBEvtQuit(true);
        ASSERT_TRUE(process.Wait(60000)) << "a paused program keeps the worker from ending";
        // Without removing "pid", the next task would be checked against the process that has just
        // ended.
        EXPECT_EQ(folder_.Run("test -e /proc/$(cat pid) || echo ended; rm pid"), "ended\n");
    }
}

TEST_F(Worker, StopsAndCleansUpIfItsParentEnds)
{
    ZKTProcessEvents events;
    events.setBPause(true);
    XWorkerProcess process;
    Start(process, "in.wav", "old.wav", events);
    // Once the temporary file exists, the worker has begun its output and there is something to
    // clean up.
    while (Files().find("old.wav.tmp") == std::string::npos)
        usleep(1000);
    process.m_StdOut.close();   // as if the parent had ended
    int status = -1;
    ASSERT_TRUE(process.Wait(60000, &status));
    EXPECT_EQ(status, 1);
    EXPECT_EQ(folder_.Run("cat old.wav"), "old\n");
    EXPECT_THAT(Files(), testing::Not(HasSubstr(".tmp")));
}

TEST_F(Worker, KeepsTheOldFileIfTheDiskIsFull)
{
    // bash counts this limit in units of 1024 bytes, so writing fails after 1024000 of about 3.5
    // million bytes. The ignored signal stays ignored across exec, which turns the excess into a
    // write error that the worker can report.
    const std::string limited =
        "bash -c 'trap \"\" XFSZ; ulimit -f 1000; exec " + std::string(Converter) +
        " -coreconverter -infile=in.wav -outfile=old.wav -convert_to=Wave' || echo failed";
    EXPECT_THAT(folder_.Run(limited), testing::AllOf(HasSubstr("disk full?"), HasSubstr("failed")));
    EXPECT_EQ(folder_.Run("cat old.wav"), "old\n");
    EXPECT_THAT(Files(), testing::Not(HasSubstr(".tmp")));
}

TEST_F(Worker, ReportsAFullDiskForEveryEncoder)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a small disk.";
    // Takes up space beforehand, so that compressed output also has little room.
    folder_.Run("head -c 200K /dev/zero > " + disk.Path() + "other");
    for (const char *encoder : {"Wave", "mp3 (Lame)"}) {
        std::string output;
        EXPECT_NE(Convert("-infile=in.wav '-convert_to=" + std::string(encoder) +
                              "' '-outfile=" + disk.Path() + "out.x' 2>&1",
                          &output),
                  0);
        EXPECT_THAT(output, HasSubstr("The disk is full: '" + disk.Path())) << encoder;
    }
}

TEST_F(Worker, ConvertsRawAudioAndAppliesEffects)
{
    // 1003 frames and half of one, which must be discarded.
    folder_.Run("ffmpeg -v error -i in.wav -f s16le - | head -c 4014 > raw; head -c 4012 raw > whole; "
                "ffmpeg -v error -f s16le -ar 44100 -ac 2 -i whole expected.wav");
    folder_.Run("cat raw | " + std::string(Converter) +
                " -coreconverter -silent -infile=- -outfile=raw.wav "
                "-convert_to=Wave -sourcefreq=44100 -sourcechannels=2 -sourcebits=16");
    EXPECT_EQ(MD5("raw.wav"), MD5("expected.wav"));

    // The option is followed by a Windows line end and a line of other text, which must not
    // disturb it.
    folder_.Run("printf ' -dspeffect1=\"Resample=-frequency={qt}48000{qt}\"\\r\\nnotes' > preset");
    EXPECT_EQ(Convert("-silent -infile=short.wav -outfile=48.wav -convert_to=Wave -dsppreset=preset"), 0);
    // One second at 48000 Hz has 48000 frames; without the effect there would be 44100.
    EXPECT_EQ(folder_.Run("ffprobe -v error -show_entries stream=sample_rate,duration_ts -of csv=p=0 48.wav"),
              "48000,48000\n");
}

TEST_F(Worker, ReportsErrors)
{
    const struct {
        const char *Arguments;
        const char *Message;
    } cases[] = {
        {"-convert_to=Wave", "Error no input file specified"},
        {"-convert_to=Wave -infile=in.wav", "Error no ouput file specified"},
        {"-infile=in.wav -outfile=x.wav", "Error no encoder specified."},
        {"-infile=in.xyz -outfile=x.wav -convert_to=Wave", "Error: Missing decoder for file type '.xyz'."},
        {"-infile=in.wav -outfile=x.wav -convert_to=Nothing", "Error: Unable to load encoder 'Nothing'."},
        {"-infile=no.wav -outfile=x.wav -convert_to=Wave", "Error opening file '"},
        {"-infile=in.wav -outfile=x.wav -convert_to=Wave -dspeffect1=Nothing=",
         "Error: Unable to load DSP Effect 'Nothing'."},
        {"-infile=- -outfile=x.wav -convert_to=Wave -sourcefreq=44100 -sourcechannels=2 -sourcebits=16 "
         "-idtags=missing < in.wav",
         "Error opening file 'missing'."},
        {"-infile=in.wav -outfile=/proc/x/x.wav -convert_to=Wave",
         "Error: Unable to create output folder '/proc/x/'"},
        {"-infile=old.wav -outfile=x.wav -convert_to=Wave", "Error: File too small for RIFF."},
        {"-infile=old.wav -outfile=x.wav -convert_to=Wave", "/old.wav'."},
        {"-infile=in.wav -outfile=x.wav -convert_to=Wave -dsppreset=missing",
         "Error opening file 'missing'."},
        {"-infile=in.wav -outfile=x.wav -convert_to=Wave -evtafterconvseterror=no/folder",
         "Error opening the event of the caller: No such file or directory"},
        {"-infile=pipe.wav -outfile=x.wav -convert_to=Wave", "Error opening file '"},
        {"-infile=cut.wav -outfile=x.flac -convert_to=FLAC", "No audio received from '"},
        {"-infile=cut.wav -outfile=x.flac -convert_to=FLAC '-dspeffect1=Minimum Length=-lengthms=2000'",
         "No audio received from '"},
        {"-infile=empty.flac -outfile=new/x.flac -convert_to=FLAC -copiessource", "/empty.flac' is empty."},
        {"-infile=short.wav -outfile=short.wav -convert_to=Wave -dspeffect1=Trim=-lengthms=2000",
         "The effects leave no audio of '"},
        {"-infile=short.wav -outfile=short.wav -convert_to=Wave -dspeffect1=Reverse= "
         "-dspeffect2=Trim=-lengthms=2000",
         "The effects leave no audio of '"},
    };
    // Without tags and with bitexact, the header of whole.wav takes 44 bytes, so cut.wav is a
    // valid header without any audio. Opening pipe.wav for reading could block forever, as nothing
    // writes to it.
    folder_.Run("mkfifo pipe.wav; touch empty.flac; ffmpeg -v error -i short.wav -map_metadata -1 -fflags "
                "+bitexact whole.wav; "
                "head -c 44 "
                "whole.wav > cut.wav");
    for (const auto &test : cases) {
        std::string output;
        EXPECT_EQ(Convert(test.Arguments, &output), 1) << test.Arguments;
        EXPECT_THAT(output, HasSubstr(test.Message));
    }
    EXPECT_THAT(Files(), testing::Not(testing::AnyOf(HasSubstr("x.wav"), HasSubstr("x.flac"))));
    // Two cases use short.wav as source and destination at once. Trimming 2000 ms from its single
    // second leaves nothing, and this must not replace the source.
    EXPECT_EQ(folder_.Run("soxi -D short.wav"), "1.000000\n");
}

TEST_F(Worker, ExplainsWrongExtensions)
{
    // ffmpeg chooses the format by the extension, so files are made under their proper names and
    // then renamed. noise.wav lacks the first 9 bytes of the header, so nothing identifies it.
    folder_.Run(
        "ffmpeg -v error -i short.wav a.mp3 && mv a.mp3 mp3.wav; ffmpeg -v error -i short.wav a.m4a && "
        "mv a.m4a m4a.mp3; flac -s short.wav -o flac.ogg; cp short.wav wave.flac; "
        "echo '<!DOCTYPE html><p>Not found' > page.mp3; "
        "head -c 99 short.wav | tail -c 90 > noise.wav; printf '\\377\\373\\0\\0' > frame.wav");
    // The advice keeps the name and changes only the extension. For noise.wav and frame.wav the
    // bracket must follow the name directly, which leaves no place for a guess about the contents.
    const std::pair<const char *, const char *> cases[] = {
        {"mp3.wav", "Rename it to 'mp3.mp3'"},    {"m4a.mp3", "Rename it to 'm4a.m4a'"},
        {"flac.ogg", "Rename it to 'flac.flac'"}, {"wave.flac", "Rename it to 'wave.wav'"},
        {"page.mp3", "It contains text"},         {"noise.wav", "/noise.wav'.  ["},
        {"frame.wav", "/frame.wav'.  ["},
    };
    for (const auto &[source, message] : cases) {
        std::string output;
        EXPECT_EQ(Convert("-convert_to=Wave -outfile=x.wav -infile=" + std::string(source), &output), 1);
        EXPECT_THAT(output, HasSubstr(message));
    }
}

TEST_F(Worker, TagsFilesWithUnknownExtensions)
{
    // The encoder is chosen by -convert_to, so an extension that names no audio format must not
    // keep the tag from being written.
    EXPECT_EQ(Convert("-infile=short.wav -outfile=song.bak -convert_to=FLAC -tag=title=Song"), 0);
    EXPECT_EQ(folder_.Run("ffprobe -v error -show_entries format_tags=title -of csv=p=0 song.bak"), "Song\n");
}

TEST_F(Worker, TasksIgnoreTheNameOfTheDestination)
{
    EXPECT_EQ(Convert("-infile=short.wav -outfile=x.wav '-convert_to=[Length Split]' -encoder=FLAC"), 0);
    EXPECT_EQ(Convert("-infile=short.wav -outfile=x.wav '-convert_to=Test Conversion'"), 0);
    // One second gives a single piece, named by the task with the extension of its encoder.
    // Neither command may create x.wav itself.
    EXPECT_EQ(folder_.Run("ls x*"), "x-001.flac\n");
}
