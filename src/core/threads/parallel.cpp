#include "core/threads/parallel.h"

#include "core/threads/abort.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <mutex>
#include <optional>
#include <system_error>
#include <thread>
#include <vector>

void ForEachInParallel(size_t count, const std::function<void(size_t index)> &function)
{
    std::atomic<size_t> next = 0;
    std::mutex mutex;
    std::exception_ptr failure;   // guarded by the mutex
    const auto work = [&, aborter = KL::currentAborter()] {
        try {
            std::optional<KL::abortScope> scope;
            if (aborter)
                scope.emplace(*aborter);
            for (size_t index = next++; index < count; index = next++) {
                KL::checkAbort();
                function(index);
            }
        } catch (...) {
            next = count;
            const std::lock_guard lock(mutex);
            if (!failure)
                failure = std::current_exception();
        }
    };
    {
        std::vector<std::jthread> others;   // joined at the end of this block
        const size_t threads = std::min<size_t>(count, std::max(std::thread::hardware_concurrency(), 1u));
        try {
            while (others.size() + 1 < threads)
                others.emplace_back(work);
        } catch (const std::system_error &) {   // no more threads; those that run do all the work
        }
        work();
    }
    if (failure)
        std::rethrow_exception(failure);
}
