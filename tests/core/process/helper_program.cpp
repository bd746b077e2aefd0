/*
 * Runs helper programs with their input, output and error text connected in various ways and
 * checks that none of these can block the others. Data goes in through Write or an input file,
 * comes out through Read and TakeOutput, and Finish then tells whether the program succeeded. The
 * other tests cover the failure texts, stopping by an event or a thread's abort, timeouts and the
 * search for the program's file. Commands are chosen so that they write or ignore more data than a
 * pipe holds.
 */
#include "core/process/helper_program.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/process/executable.h"
#include "core/threads/threads.h"
#include "core/threads/waits.h"

#include "support/child_command.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

#include <numeric>

#include <sys/wait.h>
#include <unistd.h>

namespace
{

// Asks every millisecond and has no time limit, so the program must really write that many lines.
XStrList WaitForErrorLines(HelperProgram &program, size_t count)
{
    XStrList lines;
    for (; lines.Count() < count; usleep(1000))
        lines.Append(program.TakeErrorLines());
    return lines;
}

// Transfers more data in both directions than a pipe can hold, and error text at the same time.
TEST(HelperProgram, NeverBlocksOnUnreadOutput)
{
    XMem sent(20 << 20);
    // The bytes count up from 7 and wrap after 255, so a shifted byte shows in the comparison.
    std::iota(sent.begin(), sent.end(), uint8_t{7});
    HelperProgram program;
    // cat starts only after head has written all its error text. If nobody read that text during
    // Write, both sides would wait for each other.
    ASSERT_TRUE(program.Start(Shell(L"head -c 1000000 /dev/zero >&2; cat"),
                              {.FeedInput = true, .CatchOutput = true}));
    ASSERT_TRUE(program.Write(sent.data(), sent.size()));
    XMem received(1 << 20);
    // Takes only the first part. Finish must collect the rest while it waits, and TakeOutput
    // returns it afterwards.
    received.resize(program.Read(received.data(), received.size()));
    EXPECT_TRUE(program.Finish(60000)) << program.GetFailureText().ToUTF8();
    const XMem rest = program.TakeOutput();
    received.insert(received.end(), rest.begin(), rest.end());
    EXPECT_TRUE(received == sent);
}

TEST(HelperProgram, ReadsAFile)
{
    ScratchFolder folder;
    folder.Write("in", XMem(3000000, 'x'));
    HelperProgram program;
    ASSERT_TRUE(program.Start({L"wc", L"-c"}, {.InputFile = PathFromOS(folder / "in"), .CatchOutput = true}));
    // The zeros and the smaller count below keep the text terminated.
    char text[20] = {};
    program.Read(text, sizeof text - 1);
    EXPECT_STREQ(text, "3000000\n");
    EXPECT_TRUE(program.Finish());
    HelperProgram without;
    EXPECT_FALSE(without.Start({L"wc"}, {.InputFile = PathFromOS(folder / "missing")}));
}

TEST(HelperProgram, ReportsWhyItFailed)
{
    // Only the last three error lines are quoted, including one without a line end. Progress text
    // that a carriage return would overwrite is dropped, so only "lost" remains of the third case.
    const std::pair<XStrList, XStr> cases[] = {
        {{L"no-such-program"}, L"Could not start 'no-such-program': No such file or directory (errno:2)"},
        {Shell(L"for i in 1 2 3 4; do echo line $i >&2; done; printf end >&2; exit 2"),
         L"'/bin/sh' ended with status 2; line 3; line 4; end"},
        {Shell(L"printf '10%%\\r20%%\\r   \\rlost\\n' >&2; exit 3"), L"'/bin/sh' ended with status 3; lost"},
        {Shell(L"kill -9 $$"), L"'/bin/sh' was ended by signal 9"},
    };
    for (const auto &[arguments, text] : cases) {
        HelperProgram program;
        EXPECT_FALSE(program.Start(arguments) && program.Finish());
        EXPECT_EQ(program.GetFailureText(), text);
    }
    HelperProgram endless;
    ASSERT_TRUE(endless.Start(Shell(L"echo busy >&2; exec sleep 1000")));
    // Waiting for the line first makes sure that it is in the failure text after the short
    // timeout.
    EXPECT_EQ(WaitForErrorLines(endless, 1).Join(L"|"), L"busy");
    EXPECT_FALSE(endless.Finish(50));
    EXPECT_EQ(endless.GetFailureText(), L"'/bin/sh' did not end in time; busy");
}

TEST(HelperProgram, StopsWhenCancelled)
{
    XEvent quit;
    quit.Open();
    const XMem block(4 << 20);   // more than a pipe can hold
    // The first round stops the program by the event, the second by aborting the thread, with no
    // event passed at all.
    for (const bool byEvent : {true, false}) {
        bool stopped = false;
        KL::waitable started;
        KL::thread thread("helper", KL::thread::Abortable);
        thread.start([&] {
            HelperProgram program;
            program.Start({L"sleep", L"1000"},
                          {.FeedInput = true, .QuitDescriptor = byEvent ? quit.Descriptor() : -1});
            // The stop must come after the start, or Write would not be tested.
            started.set();
            // sleep never reads its input, so Write fills the pipe and can return only because of
            // the stop.
            stopped = !program.Write(block.data(), block.size()) && !program.Finish() && program.WasStopped();
        });
        KL::waitFor(started);
        if (byEvent)
            quit.Set();
        else
            thread.abort();
        thread.join();
        EXPECT_TRUE(stopped);
    }
}

TEST(HelperProgram, LetsAStoppedProgramEndByItself)
{
    XEvent quit;
    quit.Open();
    HelperProgram program;
    // When asked to end, the script still writes 4,000,000 bytes. Finish must keep reading them,
    // or the script would block and never reach its exit status 7.
    ASSERT_TRUE(program.Start(
        {L"sh", L"-c", L"trap 'head -c 4000000 /dev/zero; exit 7' TERM; echo; while :; do sleep 0.01; done"},
        {.CatchOutput = true, .QuitDescriptor = quit.Descriptor(), .StopTimeMs = 60'000}));
    char newLine;
    // The empty line is printed after the trap was set, so the stop can't come too early.
    EXPECT_EQ(program.Read(&newLine, 1), 1u);
    quit.Set();
    // A stopped program counts as failed even if it ended in its own way.
    EXPECT_FALSE(program.Finish());
    EXPECT_TRUE(program.WasStopped());
    EXPECT_EQ(program.ExitCode(), 7);
}

TEST(HelperProgram, FailsAfterTheInputTimeout)
{
    const XMem block(4 << 20);
    HelperProgram program;
    ASSERT_TRUE(program.Start({L"sleep", L"1000"}, {.FeedInput = true, .InputTimeoutMs = 100}));
    EXPECT_FALSE(program.Write(block.data(), block.size()));
    EXPECT_TRUE(program.WasTooSlow());
    EXPECT_FALSE(program.Finish());
    EXPECT_EQ(program.GetFailureText(), L"'sleep' did not end in time");
}

// Decoders, for example, describe their input in error lines before their output is read.
TEST(HelperProgram, ReturnsErrorLinesWhileRunning)
{
    HelperProgram program;
    // "c" has no line end, so it is held back until "d" completes it after the output. The empty
    // line is dropped.
    ASSERT_TRUE(program.Start(Shell(L"printf 'a\\r\\n\\nb\\nc' >&2; head -c 9000000 /dev/zero; echo d >&2"),
                              {.CatchOutput = true}));
    EXPECT_EQ(WaitForErrorLines(program, 2).Join(L"|"), L"a|b");
    EXPECT_TRUE(program.TakeErrorLines().IsEmpty());
    // One byte more than is sent, so Read has to notice the end of the output.
    XMem output(9000001);
    EXPECT_EQ(program.Read(output.data(), output.size()), 9000000u);
    EXPECT_TRUE(program.Finish());
    EXPECT_EQ(program.TakeErrorLines().Join(L"|"), L"cd");
}

TEST(HelperProgram, IsSearchedBesideThisProgramFirst)
{
    EXPECT_EQ(FindHelperProgram(GetFileName(GetExecutablePath())), GetExecutablePath());
    // A name with a slash is taken as a path and not searched for.
    EXPECT_EQ(FindHelperProgram(L"some/path"), L"some/path");
    EXPECT_TRUE(FindHelperProgram(L"sh").EndsWith(L"/bin/sh"));
    // If nothing is found, the path beside this program is returned.
    EXPECT_EQ(FindHelperProgram(L"no-such-program"), GetExecutableFolder() + L"no-such-program");
}

TEST(RunShellCommand, ReturnsTheStatusAndUsesNoShell)
{
    EXPECT_EQ(RunShellCommand({L"test", L"$(id) ; `id`", L"=", L"$(id) ; `id`"}), 0);
    // The result is a wait status as from system(), where an exit status of 1 is stored as 256.
    EXPECT_EQ(WEXITSTATUS(RunShellCommand({L"test", L"a", L"=", L"b"})), 1);
    EXPECT_NE(RunShellCommand({L"no-such-program"}), 0);
}

}   // namespace
