#pragma once

#include <QObject>

#include <functional>
#include <memory>

// Queues the function for the event loop of the main thread. It can be called on any thread; functions run in
// the order in which they were queued.
void RunOnMainThreadAsync(std::function<void()> function);

// Queues functions for the main thread on behalf of a receiver, which may be destroyed before they run: then
// they are discarded. Create it on the main thread; it can be copied and called on any thread.
class MainThreadPoster
{
public:
    explicit MainThreadPoster(QObject *receiver);
    void operator()(std::function<void()> function) const;

private:
    std::weak_ptr<void> receiverLifetime_;
};

// Runs a short task on a thread of its own, and then the function that it returned on the main thread, unless
// the receiver has been destroyed by then. A task can run until the application ends, when it is aborted and
// joined. So it may use only copies; the receiver is for the returned function.
void runInBackground(QObject *receiver, std::function<std::function<void()>()> work);   // on the main thread
void runInBackground(std::function<void()> work);                                       // on any thread
// Gives all such tasks a moment to finish, then aborts and joins the rest.
void finishBackgroundWork();

// Creates an object that is destroyed in the background, because its destructor waits for a thread that may
// be reading from a slow disk.
template <class Object, class... Arguments>
std::shared_ptr<Object> makeDestroyedInBackground(Arguments &&...arguments)
{
    return {new Object(std::forward<Arguments>(arguments)...),
            [](Object *object) { runInBackground([object] { delete object; }); }};
}
