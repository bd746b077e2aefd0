/*
 * Scans from a simulated SANE device and checks the picture, the error texts and stopping.
 * SimulatedScanner must exist before the scan starts, as its argument sets how the device behaves.
 * Scans that should end by themselves go through Scan, which repeats those that hang; the stop
 * test calls ScanPicture directly because it sets the event itself.
 */
#include "artwork/scanner.h"
#include "support/print_text.h"
#include "support/simulated_scanner.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <thread>

using namespace std::chrono_literals;

// The driver of the simulated scanner sometimes hangs while it reports an error, so such scans are repeated.
static XMem Scan(const XStr &device)
{
    for (;;) {
        XEvent stop;
        stop.Open();
        // Leaving the scope, also by an exception from ScanPicture, requests the thread to stop
        // and joins it. The timer is declared after the event, so it has ended before the event is
        // destroyed.
        const std::jthread timer([&](const std::stop_token &scanEnded) {
            std::mutex mutex;
            std::unique_lock lock(mutex);
            // The condition is never true, so just the 20 seconds or the stop request end the
            // wait.
            std::condition_variable_any().wait_for(lock, scanEnded, 20s, [] { return false; });
            if (!scanEnded.stop_requested())
                stop.Set();
        });
        const XMem picture = ScanPicture(device, stop, [](int) {});
        // A set event means that the timer interrupted the scan, so its result is dropped and the
        // scan starts again.
        if (!stop.IsSet())
            return picture;
    }
}

TEST(Scanner, ScansItsWholeAreaInColour)
{
    const SimulatedScanner simulation;
    const std::vector<Scanner> scanners = FindScanners();
    ASSERT_EQ(scanners.size(), 1u);
    EXPECT_EQ(scanners[0].Name, L"Noname frontend-tester");
    const XMem picture = Scan(scanners[0].Device);
    const std::string header = "P6\n# SANE data follows\n2362 2362\n255\n";   // 200 mm at 300 dpi
    ASSERT_EQ(picture.size(), header.size() + 2362 * 2362 * 3);
    EXPECT_TRUE(std::equal(header.begin(), header.end(), picture.begin()));
}

TEST(Scanner, ReportsWhyItFailed)
{
    const SimulatedScanner simulation("read-status-code \"SANE_STATUS_JAMMED\"");
    for (const auto &[device, reason] :
         {std::pair(L"test:0", "Document feeder jammed"), {L"; touch x", "Invalid argument"}})
        try {
            Scan(device);
            ADD_FAILURE() << reason;
        } catch (const std::runtime_error &error) {
            EXPECT_STREQ(error.what(), reason);
        }
}

TEST(Scanner, CanBeStopped)
{
    const SimulatedScanner simulation("read-delay true\nread-delay-duration 200000");
    XEvent stop;
    stop.Open();
    // The delayed reads leave time to stop the scan at its first progress report. A stopped scan
    // returns an empty picture and does not throw.
    EXPECT_TRUE(ScanPicture(L"test:0", stop, [&](int percent) {
                    EXPECT_LT(percent, 50);
                    stop.Set();
                }).empty());
    EXPECT_TRUE(stop.IsSet());
}
