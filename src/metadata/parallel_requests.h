#pragma once

#include "core/text/string_list.h"
#include "core/threads/threads.h"

#include <deque>
#include <list>

// Runs requests in parallel, each on its own thread. Their results are handled one after the other on the
// owner's thread. The destructor aborts requests that are still running.
class ParallelRequests
{
public:
    // Called when a request has thrown an exception.
    std::function<void(const XStr &name, const XStr &reason)> OnFailure;

    // `handle` receives the result of `request`, and may start further requests.
    template <class Request, class Handler>
    void Start(const XStr &name, Request request, Handler handle)
    {
        StartThread(name, [request, handle]() -> Completion {
            return [handle, result = request()]() mutable { handle(std::move(result)); };
        });
    }

    const XStrList &Running() const { return running_; }   // the names of requests not handled yet
    int PercentDone() const;
    // Waits until a request is finished and handles its result. Throws user_abort when the
    // owner's thread is aborted.
    void HandleNext();

private:
    using Completion = std::function<void()>;

    void StartThread(const XStr &name, std::function<Completion()> request);

    XStrList running_;
    std::mutex mutex_;   // guards finished_
    std::deque<std::pair<XStr, Completion>> finished_;
    KL::waitable anyFinished_;
    std::list<KL::thread> threads_;
};
