#pragma once

#include "core/threads/abort.h"
#include "platform/process.h"

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

// Threads of the engine. A thread works at the priority of the one that started it. An exception never leaves
// a thread: it ends it.

using XMutex = std::recursive_mutex;
using XMutexLock = std::lock_guard<XMutex>;

// A thread that is asked to end through an event, which its function has to watch.
class XThread
{
public:
    XThread() = default;
    ~XThread() { Shutdown(); }
    XThread(const XThread &) = delete;
    XThread &operator=(const XThread &) = delete;

    // Ends a previous run first. False when there is no thread to be had.
    bool Start(std::function<void(XEvent &stop)> function);
    void Stop(bool join);
    void Shutdown() { Stop(true); }
    bool IsFinished() const { return WaitFinished(0); }   // also when it never started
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

// A thread with a name, whose waits can be ended from outside.
class thread
{
public:
    enum flags : uint32_t {
        Abortable = 1,
        AbortWhenDestroyed = 2,   // otherwise the destructor waits until the function is done
    };

    explicit thread(std::string description = {}, uint32_t flags = 0);
    ~thread();
    thread(const thread &) = delete;
    thread &operator=(const thread &) = delete;

    // Ends a previous run first. Throws bug_check when there is no thread to be had.
    void start(std::function<void()> function);
    void abort();   // does not wait
    void join();
    void abortAndJoin();

private:
    std::string description_;
    uint32_t flags_;
    std::optional<aborter> aborter_;
    std::thread thread_;
};

}   // namespace KL

// Nobody waits for this one. False when there is no thread to be had.
bool RunInDetachedThread(std::function<void()> function);
