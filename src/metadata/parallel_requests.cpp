/*
 * Passes results from request threads to the owner's thread: StartThread queues a completion for
 * each finished request, and HandleNext takes one and runs it.
 */
#include "metadata/parallel_requests.h"

#include "core/threads/waits.h"

void ParallelRequests::StartThread(const XStr &name, std::function<Completion()> request)
{
    KL::thread &thread =
        threads_.emplace_back("Lookup", KL::thread::Abortable | KL::thread::AbortWhenDestroyed);
    thread.start([this, name, request = std::move(request)] {
        Completion completion;
        try {
            completion = request();
        } catch (const std::exception &error) {
            // A failure is queued like a result, so OnFailure also runs on the owner's thread.
            completion = [this, name, reason = XStr::FromUTF8(error.what())] { OnFailure(name, reason); };
        }
        const std::lock_guard lock(mutex_);
        finished_.emplace_back(name, std::move(completion));
        anyFinished_.set();
    });
    running_.Add(name);
}

int ParallelRequests::PercentDone() const
{
    // New requests can lower this: one of two done is 50, but 33 once its handler has started a
    // third.
    return threads_.empty() ? 0
                            : static_cast<int>(100 * (threads_.size() - running_.Count()) / threads_.size());
}

void ParallelRequests::HandleNext()
{
    KL::waitFor(anyFinished_);
    std::unique_lock lock(mutex_);
    const auto [name, completion] = std::move(finished_.front());
    finished_.pop_front();
    // Reset under the lock, or a result that is queued just now could lose its signal.
    if (finished_.empty())
        anyFinished_.reset();
    lock.unlock();

    // Names can repeat, so only one entry is removed.
    if (size_t index = 0; running_.Find(name, false, &index))
        running_.RemoveAt(index);
    completion();
}
