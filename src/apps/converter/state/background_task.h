#pragma once

#include <QObject>

#include <functional>
#include <memory>

// Work on a thread of its own, of which only the newest counts. Starting anew, cancelling and the end of the
// object abort the thread without waiting for it, and drop what it has posted: a disk that does not answer
// never holds up the window. So the work must use copies only.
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
