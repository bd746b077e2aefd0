/*
 * Checks threads that are stopped through an event, kill switches, parallel loops and waits that
 * can be aborted. Exceptions of a thread end in the global AlertUser, which one test replaces and
 * restores. Aborting works through an aborter that a scope makes current for its thread: waits and
 * checks then throw user_abort, unless a noAbortScope is active.
 */
#include "core/threads/threads.h"
#include "core/application.h"
#include "core/threads/kill_switch.h"
#include "core/threads/parallel.h"
#include "core/threads/waits.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <utility>

#include <unistd.h>

namespace
{

TEST(Threads, ReportExceptionsAndFinish)
{
    std::vector<XStr> alerts;
    const auto before = std::exchange(AlertUser, [&](std::wstring_view text) { alerts.emplace_back(text); });
    XThread thread;
    EXPECT_TRUE(thread.IsFinished());
    ASSERT_TRUE(thread.Start([](XEvent &stop) {
        stop.Wait();
        throw std::runtime_error("disk on fire");
    }));
    EXPECT_FALSE(thread.WaitFinished(20));
    // Asks the thread to stop without waiting for it. Its exception must be reported before it
    // counts as finished, since the list of alerts is read without a lock.
    thread.Stop(false);
    EXPECT_TRUE(thread.WaitFinished(WaitForever));
    EXPECT_FALSE(RunGuarded([] { throw std::bad_alloc(); }));
    EXPECT_FALSE(RunGuarded([] { throw KL::user_abort(); }));   // whoever aborted it knows
    EXPECT_TRUE(RunGuarded([] {}));
    AlertUser = before;
    EXPECT_EQ(alerts, (std::vector<XStr>{L"An unexpected error has occurred: disk on fire",
                                         L"There is not enough memory."}));
}

TEST(KillSwitches, AreSetByTheEndOfTheirHolder)
{
    std::optional<KillSwitchHolder> holder(std::in_place);
    const auto first = holder->killSwitch();
    EXPECT_FALSE(first->die());
    // Replacing the holder destroys the first one, which sets its switch. The switch itself
    // outlives the holder, because "first" shares it.
    const auto second = holder.emplace().killSwitch();
    EXPECT_TRUE(first->die());
    EXPECT_FALSE(second->die());
    holder.reset();
    EXPECT_TRUE(second->die());
}

TEST(Threads, StopThePreviousRunBeforeTheNext)
{
    int runs = 0;   // not atomic on purpose: the runs must not overlap
    XThread thread;
    for (int i = 0; i < 3; ++i) {
        // From the second round on, Start has to stop the previous run and wait for its end.
        // Shutdown does so for the third.
        ASSERT_TRUE(thread.Start([&](XEvent &stop) {
            stop.Wait();
            ++runs;
        }));
    }
    thread.Shutdown();
    EXPECT_EQ(runs, 3);
}

TEST(ForEachInParallel, HandlesEveryIndexOnceAndRethrows)
{
    std::vector<std::atomic<int>> calls(1000);
    ForEachInParallel(calls.size(), [&](size_t index) { ++calls[index]; });
    EXPECT_TRUE(std::ranges::all_of(calls, [](int count) { return count == 1; }));
    ForEachInParallel(0, [](size_t) { FAIL(); });

    KL::aborter aborter;
    const KL::abortScope scope(aborter);
    // The abort is requested before the loop starts, so no index may be handled at all.
    aborter.set();
    EXPECT_THROW(ForEachInParallel(2, [](size_t) { FAIL(); }), KL::user_abort);
}

TEST(Aborts, InterruptEveryWaitOfTheThread)
{
    const clPipe silent = clPipe::newPipe();
    ASSERT_TRUE(silent.isOpen());
    KL::waitable never;
    const std::function<void()> waits[] = {
        [] { KL::abortableSleep(-1); },
        [&] { KL::waitFor(never); },
        [&] {
            KL::fdSelect select;
            select.Read.insert(silent.fdRead());
            select.wait(-1);
        },
        [] {
            for (;;)
                KL::checkAbort();
        },
    };
    for (const auto &wait : waits) {
        KL::waitable waiting;
        bool aborted = false;
        KL::thread thread("waits", KL::thread::Abortable);
        thread.start([&] {
            // Tells the test that the thread runs. Without it, the abort could come before the
            // function has started, and "aborted" would stay false.
            waiting.set();
            try {
                wait();
            } catch (const KL::user_abort &) {
                aborted = true;
                // The exception is passed on, so that the thread ends as it would without this
                // handler.
                throw;
            }
        });
        KL::waitFor(waiting);
        thread.abortAndJoin();
        EXPECT_TRUE(aborted);
    }
}

TEST(Aborts, AreIgnoredInsideANoAbortScope)
{
    KL::aborter aborter;
    const KL::abortScope outer(aborter);
    aborter.set();
    {
        const KL::noAbortScope scope;
        KL::checkAbort();
        EXPECT_EQ(KL::waitForAny({}, 0.01), -1);
    }
    EXPECT_THROW(KL::checkAbort(), KL::user_abort);
    KL::aborter other;
    other.set();
    // A scope for an aborter that is already set throws from its constructor. The outer aborter
    // must be current again afterwards.
    EXPECT_THROW(KL::abortScope{other}, KL::user_abort);
    EXPECT_EQ(KL::currentAborter(), &aborter);
}

TEST(Waits, ReturnTheFirstOneInTheListThatIsSet)
{
    KL::waitable a, b;
    EXPECT_EQ(KL::waitForAny({&a, &b}, 0.01), -1);
    b.set();
    EXPECT_EQ(KL::waitForAny({&a, &b}, -1), 1);
    a.set();
    // Both are set now, and the position in the list decides, not the order in which they were
    // set.
    EXPECT_EQ(KL::waitForAny({&a, &b}, -1), 0);
    KL::stopwatch watch;
    // Even a wait for nothing that is shorter than a millisecond must last its full time, and not
    // be rounded down to zero.
    EXPECT_EQ(KL::waitForAny({}, 0.0004), -1);
    EXPECT_GE(watch.elapsed(), 0.0004);
}

}   // namespace
