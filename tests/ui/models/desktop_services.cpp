/*
 * Checks desktop requests with and without a message bus, and the background task helpers.
 * Requests are answered asynchronously, so the tests poll a mock's call log or wait for a
 * callback. The task tests depend on the order in which objects are released and events are set.
 */
#include "ui/models/desktop_services.h"
#include "core/threads/events.h"
#include "support/mock_desktop.h"
#include "support/windows.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

// Turns the asynchronous answer into a return value. If no answer arrives in time, the expectation
// fails and the result is false.
static bool request(PowerAction action)
{
    QObject receiver;
    std::optional<bool> result;
    requestPowerAction(action, &receiver, [&](bool done) { result = done; });
    EXPECT_TRUE(waitUntil([&] { return result.has_value(); }));
    return result.value_or(false);
}

TEST(DesktopServices, SendRequestsToTheMessageBus)
{
    const MockDesktop desktop;
    const auto hasCalled = [&](const char *text) {
        return waitUntil([&] { return desktop.Calls().find(text) != std::string::npos; });
    };
    // The path holds a byte that is not valid UTF-8 as well as markup, which must arrive escaped.
    postNotification("Done", toQ(PathFromOS("caf\xE9 <b>")));
    EXPECT_TRUE(hasCalled("&lt;b&gt;")) << desktop.Calls();
    const ZKTPreventSleep awake;
    EXPECT_TRUE(hasCalled("Inhibit \"idle:sleep:shutdown\""));
    EXPECT_TRUE(request(PowerAction::ShutDown));
    EXPECT_THAT(desktop.Calls(), HasSubstr("PowerOff True"));
    finishBackgroundWork();
}

TEST(DesktopServices, FailWithoutAMessageBus)
{
    KLDockProgress().showProgress(0.5);
    postNotification("Done", "There is no bus");
    EXPECT_FALSE(request(PowerAction::Sleep));
}

TEST(RunInBackground, SkipsTheCallbackIfTheReceiverWasDestroyed)
{
    QObject remaining;
    auto destroyed = std::make_unique<QObject>();
    int callbacks = 0;
    for (QObject *receiver : {destroyed.get(), &remaining})
        runInBackground(receiver, [&]() -> std::function<void()> { return [&] { ++callbacks; }; });
    // Must happen before the callbacks are delivered: both tasks run, but only the one with a
    // living receiver may count.
    destroyed.reset();
    closeAllWindows();
    EXPECT_EQ(callbacks, 1);
}

TEST(RunInBackground, DestroysObjectsThatWaitForTheirThreads)
{
    // Its destructor blocks until the event is set. Run on the test's own thread, it would hang,
    // since Set() comes only after both releases.
    struct Waiting {
        XEvent &mayEnd;
        ~Waiting() { mayEnd.Wait(); }
    };
    XEvent mayEnd;
    ASSERT_TRUE(mayEnd.Open());
    // The last reference can also be released by another background task.
    auto first = makeDestroyedInBackground<Waiting>(mayEnd),
         second = makeDestroyedInBackground<Waiting>(mayEnd);
    runInBackground([first = std::move(first)] {});
    second.reset();   // must not wait
    mayEnd.Set();
    // Both objects refer to the local event, so their destruction has to end before it goes out of
    // scope.
    finishBackgroundWork();
}
