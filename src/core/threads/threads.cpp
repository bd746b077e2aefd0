/*
 * Runs functions in threads so that an abort or a standard exception ends the function but not the
 * program. StartThread wraps each function in RunGuarded and returns false if the system refuses a
 * thread, which its callers pass on or turn into bug_check. Both thread classes join an earlier
 * run before they start another, because assigning to a std::thread that is still joinable
 * terminates the program.
 */
#include "core/threads/threads.h"

#include "core/application.h"

#include <new>
#include <system_error>

bool RunGuarded(const std::function<void()> &function)
{
    try {
        function();
        return true;
    } catch (const KL::user_abort &) {
    } catch (const std::bad_alloc &) {
        AlertUser(L"There is not enough memory.");
    } catch (const std::exception &error) {
        AlertUser(L"An unexpected error has occurred: " + PathFromOS(error.what()));
    }
    return false;
}

static bool StartThread(std::thread &thread, std::function<void()> function)
{
    try {
        thread = std::thread([function = std::move(function)] { RunGuarded(function); });
        return true;
    } catch (const std::system_error &) {
        return false;
    }
}

bool XThread::Start(std::function<void(XEvent &stop)> function)
{
    Shutdown();
    if (!stop_.Open())
        return false;
    // Cleared before the thread exists: a short function could otherwise end first, and its true
    // would be overwritten, so that WaitFinished might wait forever.
    finished_ = false;
    const bool started = StartThread(thread_, [this, function = std::move(function)] {
        RunGuarded([&] { function(stop_); });
        // The lock keeps the change from falling between a waiter's test of finished_ and its
        // sleep, where the notification would be lost.
        const std::lock_guard lock(mutex_);
        finished_ = true;
        changed_.notify_all();
    });
    if (!started)
        finished_ = true;
    return started;
}

void XThread::Stop(bool join)
{
    if (!thread_.joinable())
        return;
    // Without join, the thread stays joinable, so a later Shutdown still waits for it.
    stop_.Set();
    if (join)
        thread_.join();
}

bool XThread::WaitFinished(uint32_t timeoutMs) const
{
    std::unique_lock lock(mutex_);
    const auto finished = [this] { return finished_; };
    if (timeoutMs != WaitForever)
        return changed_.wait_for(lock, std::chrono::milliseconds(timeoutMs), finished);
    changed_.wait(lock, finished);
    return true;
}

namespace KL
{

thread::thread(std::string description, uint32_t flags) : description_(std::move(description)), flags_(flags)
{
}

thread::~thread()
{
    if (flags_ & AbortWhenDestroyed)
        abort();
    join();
}

void thread::start(std::function<void()> function)
{
    abortAndJoin();
    // abortAndJoin has just set an existing aborter, so it is reset, or the abort would carry over
    // into the new run.
    if (aborter_)
        aborter_->reset();
    else if (flags_ & Abortable)
        aborter_.emplace();
    const bool started = StartThread(thread_, [this, function = std::move(function)] {
        if (!description_.empty())
            SetCurrentThreadName(description_);
        std::optional<abortScope> scope;
        if (aborter_)
            scope.emplace(*aborter_);
        function();
    });
    if (!started)
        throw bug_check();
}

void thread::abort()
{
    if (aborter_)
        aborter_->set();
}

void thread::join()
{
    if (thread_.joinable())
        thread_.join();
}

void thread::abortAndJoin()
{
    abort();
    join();
}

}   // namespace KL

bool RunInDetachedThread(std::function<void()> function)
{
    std::thread thread;
    if (!StartThread(thread, std::move(function)))
        return false;
    // Destroying a std::thread that is still joinable would terminate the program.
    thread.detach();
    return true;
}
