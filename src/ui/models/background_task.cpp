/*
 * Each start gets a Run of its own, which the thread and its posted functions share, so its
 * aborter stays valid even after this object is gone.
 */
#include "ui/models/background_task.h"

#include "core/threads/abort.h"
#include "ui/models/main_thread.h"

struct BackgroundTask::Run {
    KL::aborter aborter;
};

void BackgroundTask::start(std::function<void(const Post &)> work)
{
    cancel();
    run_ = std::make_shared<Run>();
    const Post post = [this, run = run_,
                       toMainThread = MainThreadPoster(this)](std::function<void()> function) {
        toMainThread([this, run, function = std::move(function)] {
            // A function queued before cancel() can still get here, but run_ no longer matches by
            // then.
            if (run == run_)
                function();
        });
    };
    runInBackground([run = run_, work = std::move(work), post] {
        const KL::abortScope scope(run->aborter);
        work(post);
    });
}

void BackgroundTask::cancel()
{
    if (run_)
        std::exchange(run_, nullptr)->aborter.set();
}
