/*
 * Checks starting, waiting for and ending child processes, mostly with short shell scripts whose
 * output or exit status shows what the child experienced. Several tests would hang instead of
 * failing if a pipe stayed open or a child survived, because they read to the end or wait without
 * a limit. The last test covers the splitting of pipe output into lines.
 */
#include "core/process/child_process.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text_lines.h"
#include "core/threads/threads.h"

#include "support/child_command.h"
#include "support/print_text.h"

#include <gtest/gtest.h>

#include <csignal>

#include <sys/resource.h>
#include <unistd.h>

namespace
{

// Returns only when each process that holds the writing end has closed it, or on an error.
std::string ReadAll(int descriptor)
{
    std::string text;
    char piece[4096];
    for (ssize_t count; (count = read(descriptor, piece, sizeof piece)) > 0;)
        text.append(piece, static_cast<size_t>(count));
    return text;
}

TEST(ChildProcess, GetsArgumentsAndEnvironmentUnchanged)
{
    // Quotes, command substitutions, a line break and bytes that aren't valid UTF-8 must all
    // arrive unchanged.
    const char *const odd = "a \"b\" \\ $(id) `id` \n \xFF\xFE' *";
    XWorkerProcess process;
    process.m_env = {{"PATH", "/nowhere"}, {"ADDED", odd}};
    XStrList arguments = Shell(L"printf '%s|%s|%s' \"$1\" \"$PATH\" \"$ADDED\"");
    // The first argument after the script becomes $0, so the odd text is $1.
    arguments.Add(L"sh");
    arguments.Add(PathFromOS(odd));
    ASSERT_TRUE(process.Start(arguments, XWorkerProcess::OutputPipe));
    EXPECT_EQ(ReadAll(process.m_StdOut.fd()), std::string(odd) + "|/nowhere|" + odd);
}

TEST(ChildProcess, ReportsItsExitStatus)
{
    const std::pair<const wchar_t *, int> cases[] = {{L"true", 0}, {L"exit 3", 3}, {L"kill -11 $$", -1}};
    for (const auto &[script, expected] : cases) {
        XWorkerProcess process;
        ASSERT_TRUE(process.Start(Shell(script), 0));
        // No case expects -2, so a status that was never stored is noticed.
        int code = -2;
        EXPECT_TRUE(process.Wait(WaitForever, &code));
        EXPECT_EQ(code, expected);
        EXPECT_TRUE(process.HasExited());
    }
    XWorkerProcess missing;
    EXPECT_FALSE(missing.Start({L"/no/such/program"}, 7));
    EXPECT_EQ(errno, ENOENT);
    EXPECT_FALSE(missing.Start({}, 0));
    EXPECT_EQ(errno, EINVAL);
}

TEST(ChildProcess, IsKilledAfterTheTimeout)
{
    XWorkerProcess process;
    // An ignored signal stays ignored after exec, so sleep can't be ended by SIGTERM and only
    // SIGKILL helps.
    ASSERT_TRUE(process.Start(Shell(L"trap '' TERM; exec sleep 1000"), XWorkerProcess::InputPipe));
    EXPECT_FALSE(process.Wait(50));
    int code = 0;
    process.Close(50, &code);
    EXPECT_EQ(code, -1);
    EXPECT_EQ(process.m_Process, 0);
}

TEST(ChildProcess, NoticesTheEndOfItsInput)
{
    XWorkerProcess process;
    ASSERT_TRUE(process.Start({L"/bin/cat"}, XWorkerProcess::InputPipe));
    int code = -1;
    // cat ends only at the end of its input and nothing here closes the pipe, so Wait has to do
    // it.
    EXPECT_TRUE(process.Wait(WaitForever, &code));
    EXPECT_EQ(code, 0);
}

TEST(ChildProcess, InheritsNoDescriptors)
{
    const clPipe pipe = clPipe::newPipe();
    ASSERT_TRUE(pipe.isOpen());
    XEvent event;
    ASSERT_TRUE(event.Open());
    // Prints each of the given descriptor numbers that is open in the child. Empty output means
    // that none was inherited.
    XStrList arguments = Shell(L"for n; do [ -e /proc/$$/fd/$n ] && echo $n; done");
    arguments.Add(L"sh");
    for (const int descriptor : {pipe.fdRead(), pipe.fdWrite(), event.Descriptor()})
        arguments.Add(XStr::FromInt64(descriptor));
    XWorkerProcess process;
    ASSERT_TRUE(process.Start(arguments, XWorkerProcess::OutputPipe));
    EXPECT_EQ(ReadAll(process.m_StdOut.fd()), "");
}

TEST(ChildProcess, FailsToStartWhenDescriptorsRunOut)
{
    // dup returns the lowest free number, which is where the next descriptor would go.
    const int next = dup(0);
    close(next);
    rlimit old;
    getrlimit(RLIMIT_NOFILE, &old);
    bool started = false;
    // Each round allows one descriptor more, starting with none, so that starting fails at a later
    // step each time until it succeeds.
    for (rlim_t room = 0; !started; ++room) {
        XWorkerProcess process;
        const rlimit few = {static_cast<rlim_t>(next) + room, old.rlim_max};
        setrlimit(RLIMIT_NOFILE, &few);
        started = process.Start({L"/bin/true"}, 7);
        // Kept before the limit is restored, as that call could change errno.
        const int error = errno;
        setrlimit(RLIMIT_NOFILE, &old);
        ASSERT_LT(room, 20u);
        if (started) {
            EXPECT_TRUE(process.Wait(WaitForever));
            EXPECT_EQ(process.ExitCode(), 0);
            continue;
        }
        EXPECT_EQ(error, EMFILE);
        const int after = dup(0);
        close(after);
        EXPECT_EQ(after, next);   // no descriptor was leaked
    }
}

TEST(ChildProcess, OutlivesTheThreadThatStartedIt)
{
    XWorkerProcess process;
    // On Linux, a signal requested for the parent's death is sent when the thread that created the
    // child ends. A child killed that way would give -1 instead of 0.
    std::thread([&] { process.Start(Shell(L"cat; sleep 0.05"), XWorkerProcess::InputPipe); }).join();
    int status = -1;
    // It exits at the end of its input, unless it was killed.
    EXPECT_TRUE(process.Wait(WaitForever, &status));
    EXPECT_EQ(status, 0);
}

CHILD_PROCESS(Parent)
{
    XWorkerProcess process;
    // The grandchild writes to this process's own standard output, so it keeps the pipe of the
    // test open as long as it lives.
    ASSERT_TRUE(process.StartWithDescriptors(Shell(L"echo ready; exec sleep 1000"), -1, 1, -1));
    process.Wait(WaitForever);
}

TEST(ChildProcess, IsKilledWhenItsParentEnds)
{
    XWorkerProcess parent;
    ASSERT_TRUE(parent.Start(ChildProcessCommand(L"Parent"), XWorkerProcess::OutputPipe));
    std::string text;
    // Waits until the grandchild is certainly running before its parent is killed.
    for (char c; text.find("ready") == text.npos && read(parent.m_StdOut.fd(), &c, 1) == 1;)
        text += c;
    ASSERT_NE(text.find("ready"), text.npos);
    kill(parent.m_Process, SIGKILL);
    // The pipe ends when the last process closes it.
    EXPECT_EQ(WaitReadable(parent.m_StdOut.fd(), WaitForever), 1);
    // This would last until sleep ends by itself if the grandchild survived.
    ReadAll(parent.m_StdOut.fd());
}

TEST(PipeLines, AreJoinedFromSeveralReads)
{
    XStrList lines;
    std::string text;
    // The pieces split a word and a "\r\n" pair. Empty lines are dropped, a lone "\r" ends a line
    // too, and the incomplete rest stays in the text for the next call.
    for (const char *piece : {"one\r\ntw", "o\r", "\n\nthree\rfo", "\xFF"})
        lines.Append(TakePipeLines(text.append(piece), false));
    EXPECT_EQ(lines.Join(L"|"), L"one|two|three");
    // At the end the rest counts as a line. The invalid byte FF is kept as the lone surrogate
    // DCFF.
    EXPECT_EQ(TakePipeLines(text, true).Join(L"|"), L"fo\xDCFF");
    EXPECT_TRUE(TakePipeLines(text, true).IsEmpty());
}

}   // namespace
