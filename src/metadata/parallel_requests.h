#pragma once

#include "core/text/string_list.h"
#include "core/threads/threads.h"

#include <deque>
#include <list>

// Requests that run side by side, each on a thread of its own, while their results are handled one by one on
// the owner's thread. Those still running are aborted when the object is destroyed.
class ParallelRequests
{
public:
    // Gets the name of a request that threw, and why.
    std::function<void(const XStr &name, const XStr &reason)> OnFailure;

    // `handle` gets what `request` returns, and may start further requests.
    template <class Request, class Handler>
    void Start(const XStr &name, Request request, Handler handle)
    {
        StartThread(name, [request, handle]() -> Completion {
            return [handle, result = request()]() mutable { handle(std::move(result)); };
        });
    }

    const XStrList &Running() const { return running_; }   // the names of those not handled yet
    int PercentDone() const;
    // Waits for a request to end and handles it. Throws user_abort when the owner's thread is aborted.
    void HandleNext();

private:
    using Completion = std::function<void()>;

    void StartThread(const XStr &name, std::function<Completion()> request);

    XStrList running_;
    std::mutex mutex_;   // for finished_
    std::deque<std::pair<XStr, Completion>> finished_;
    KL::waitable anyFinished_;
    std::list<KL::thread> threads_;
};
