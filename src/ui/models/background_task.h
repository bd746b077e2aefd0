#pragma once

#include <QObject>

#include <functional>
#include <memory>

// Runs work on a background thread. Only the latest work counts: starting new work, cancelling and destroying
// the object abort the previous thread without waiting for it, and discard the functions that it has posted.
// A disk that does not respond thus never blocks the window. The thread may outlive the object, so the work
// must use copies of all data.
class BackgroundTask : public QObject
{
public:
    using Post = std::function<void(std::function<void()>)>;   // runs the function on the main thread

    ~BackgroundTask() override { cancel(); }

    void start(std::function<void(const Post &)> work);
    void cancel();

private:
    struct Run;
    std::shared_ptr<Run> run_;
};
