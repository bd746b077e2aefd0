#pragma once

#include <QObject>

#include <functional>
#include <memory>

// From any thread: runs the function in a later turn of the main event loop, in the order of posting.
void RunOnMainThreadAsync(std::function<void()> function);

// The way back to an object of the main thread, for threads that may outlive it. Make it on the main thread;
// copy and call it on any. What is posted after the receiver's end is dropped.
class MainThreadPoster
{
public:
    explicit MainThreadPoster(QObject *receiver);
    void operator()(std::function<void()> function) const;

private:
    std::weak_ptr<void> receiverLives_;
};

// From the main thread: runs short work on a thread of its own, and then on the main thread what it returned,
// unless the receiver is gone by then. The work is aborted and waited for when the application ends, so it
// must use copies only.
void runInBackground(QObject *receiver, std::function<std::function<void()>()> work);
void runInBackground(std::function<void()> work);
// Waits for all such work; after the grace period it is aborted.
void finishBackgroundWork();
