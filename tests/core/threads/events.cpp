/*
 * Checks events that one holder sets and another waits for, the pause and cancel controls of a
 * run, and reports that are written to descriptors. An event is opened without a name, by a name
 * that several objects share, or around the read end of a pipe. The named ones depend on the
 * temporary folder: if its location doesn't exist, a run has empty names and can't be paused.
 */
#include "core/threads/events.h"
#include "core/files/folders.h"
#include "core/process/process_events.h"
#include "core/report.h"
#include "core/threads/pipe_pair.h"
#include "support/environment.h"

#include <gtest/gtest.h>

#include <thread>

namespace
{

using namespace std::chrono_literals;

TEST(Events, StaySetUntilReset)
{
    XEvent event;
    EXPECT_FALSE(event.IsSet());
    EXPECT_FALSE(event.Wait());   // closed: it can never be set
    ASSERT_TRUE(event.Open());
    EXPECT_FALSE(event.Wait(20));
    event.Set();
    event.Set();
    EXPECT_TRUE(event.IsSet());
    EXPECT_TRUE(event.Wait());
    event.Reset();
    EXPECT_FALSE(event.IsSet());
    std::thread other([&] { event.Set(); });
    EXPECT_TRUE(event.Wait());
    other.join();
}

TEST(Events, AreSharedByName)
{
    const XTempFolderScope scope(L"events-test", true);
    XEvent first, second, third;
    ASSERT_TRUE(first.Open(L"shared"));
    ASSERT_TRUE(second.Open(L"shared"));
    EXPECT_FALSE(first.ExistsBefore);
    EXPECT_TRUE(second.ExistsBefore);
    EXPECT_FALSE(third.CreateNew(L"shared"));
    EXPECT_FALSE(third.IsOpen());
    EXPECT_TRUE(third.CreateNew(L"another"));

    first.Set();
    EXPECT_TRUE(second.IsSet());
    second.Reset();
    EXPECT_FALSE(first.IsSet());

    // The result is 0 after a timeout, otherwise the position of the event that is set. At the end
    // both are set, and the first one wins.
    EXPECT_EQ(WaitForEvents(first, third, 0), 0);
    third.Set();
    EXPECT_EQ(WaitForEvents(first, third, WaitForever), 2);
    first.Set();
    EXPECT_EQ(WaitForEvents(first, third, WaitForever), 1);
}

// A worker holds only the read end of its parent's event. It must notice when the parent ends.
TEST(Events, AreSetWhenTheLastWriterEnds)
{
    clPipe pipe = clPipe::newPipe();
    XEvent event;
    // The event gets the read end alone. The pipe keeps the last write end, and closing that makes
    // the descriptor readable, which counts as set.
    event.Attach({pipe.detachRead(), clFD()});
    ASSERT_TRUE(event.IsOpen());
    EXPECT_FALSE(event.IsSet());
    pipe.closeWrite();
    EXPECT_TRUE(event.Wait());
}

TEST(ProcessEvents, PauseAndCancelARun)
{
    const XTempFolderScope scope(L"events-test", true);
    ZKTProcessEvents run;
    XEvent worker;
    ASSERT_TRUE(worker.Open(run.pauseName()));
    EXPECT_TRUE(worker.ExistsBefore);
    EXPECT_FALSE(run.bPause() || run.bEvtQuit());
    run.waitWhilePaused();

    run.setBPause(true);
    // The shared event is set while the run may go on, so a pause resets it.
    EXPECT_FALSE(worker.IsSet());
    std::thread user([&] {
        std::this_thread::sleep_for(10ms);
        run.setBEvtQuit(true);
    });
    // The pause is still on when this returns: the request to quit ends the wait, too.
    run.waitWhilePaused();
    EXPECT_TRUE(run.bPause() && run.bEvtQuit());
    user.join();
    run.setBPause(false);
    EXPECT_TRUE(worker.IsSet());
}

TEST(ProcessEvents, AreOptional)
{
    const EnvironmentChange folder("XTempFolderScope_Location", "/no/such/folder");
    ZKTProcessEvents run;
    EXPECT_TRUE(run.quitName().IsEmpty() && run.pauseName().IsEmpty());
    run.setBPause(true);
    run.waitWhilePaused();
    EXPECT_FALSE(run.bPause());
}

TEST(Reports, WriteWholeLines)
{
    XPipePair errors, debug;
    ASSERT_TRUE(errors.Create() && debug.Create());
    // With -1 there is no stream for information, so "Quiet" reaches the debug stream alone.
    const STNStdReport report = {errors.WriteFd(), -1, debug.WriteFd()};
    StdReportError(L"No ümlaut \xDCFC", report, "Open");   // file names may contain invalid UTF-8
    StdReportInfo(L"Quiet", report);
    StdReportDebug(L"half", report, "unused", false);
    EXPECT_EQ(errors.ReadAvailable(), "No \xC3\xBCmlaut \xFC  [Open]\r\n");
    EXPECT_EQ(debug.ReadAvailable(),
              "*** Error: No \xC3\xBCmlaut \xFC  [Open]\r\n*** Information: Quiet\r\nhalf");
}

}   // namespace
