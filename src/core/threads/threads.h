#pragma once

#include "core/threads/abort.h"
#include "platform/process.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

// Classes for threads. A thread inherits the priority of the one that starts it. They run their functions
// with RunGuarded.

// Runs a function whose exceptions must not spread. AlertUser reports each of them, except that of an abort.
// Whoever waits for a result needs an answer then, too. Returns whether the function has completed.
bool RunGuarded(const std::function<void()> &function);

using XMutex = std::recursive_mutex;
using XMutexLock = std::lock_guard<XMutex>;

// A thread that can be stopped through an event, which its function has to check.
class XThread
{
public:
    XThread() = default;
    ~XThread() { Shutdown(); }
    XThread(const XThread &) = delete;
    XThread &operator=(const XThread &) = delete;

    // Stops a previous run first. Returns false if the system can't create a thread.
    bool Start(std::function<void(XEvent &stop)> function);
    void Stop(bool join);
    void Shutdown() { Stop(true); }
    bool IsFinished() const { return WaitFinished(0); }   // also true if it was never started
    bool WaitFinished(uint32_t timeoutMs) const;

private:
    std::thread thread_;
    XEvent stop_;
    mutable std::mutex mutex_;
    mutable std::condition_variable changed_;
    bool finished_ = true;
};

namespace KL
{

// A named thread whose waits can be aborted.
class thread
{
public:
    enum flags : uint32_t {
        Abortable = 1,
        AbortWhenDestroyed = 2,   // if it is abortable; otherwise the destructor waits until it has ended
    };

    explicit thread(std::string description = {}, uint32_t flags = 0);
    ~thread();
    thread(const thread &) = delete;
    thread &operator=(const thread &) = delete;

    // Stops a previous run first. Throws bug_check if the system can't create a thread.
    void start(std::function<void()> function);
    void abort();   // doesn't wait for the thread to end
    void join();
    void abortAndJoin();

private:
    std::string description_;
    uint32_t flags_;
    std::optional<aborter> aborter_;
    std::thread thread_;
};

}   // namespace KL

// Runs a function in a thread that nobody waits for. Returns false if the system can't create a thread.
bool RunInDetachedThread(std::function<void()> function);
