#include "ui/models/main_thread.h"

#include "core/threads/threads.h"

#include <QCoreApplication>
#include <QScopeGuard>

#include <atomic>
#include <list>

namespace
{

struct BackgroundThread {
    std::atomic<bool> isDone = false;
    KL::thread thread{"Background work", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};

std::mutex backgroundMutex;
std::list<BackgroundThread> backgroundThreads;   // guarded by the mutex

// Becomes a child of the receiver, so that the token expires when the receiver is destroyed.
struct Lifetime : QObject {
    using QObject::QObject;
    const std::shared_ptr<void> token = std::make_shared<char>();
};

}   // namespace

void RunOnMainThreadAsync(std::function<void()> function)
{
    if (QCoreApplication *const application = QCoreApplication::instance())
        QMetaObject::invokeMethod(application, std::move(function), Qt::QueuedConnection);
}

MainThreadPoster::MainThreadPoster(QObject *receiver)
{
    const QString name = "receiver lifetime";
    QObject *lifetime = receiver->findChild<QObject *>(name, Qt::FindDirectChildrenOnly);
    if (!lifetime) {
        lifetime = new Lifetime(receiver);
        lifetime->setObjectName(name);
    }
    receiverLifetime_ = static_cast<Lifetime *>(lifetime)->token;
}

void MainThreadPoster::operator()(std::function<void()> function) const
{
    RunOnMainThreadAsync([lifetime = receiverLifetime_, function = std::move(function)] {
        if (function && !lifetime.expired())
            function();
    });
}

void runInBackground(QObject *receiver, std::function<std::function<void()>()> work)
{
    runInBackground([post = MainThreadPoster(receiver), work = std::move(work)] { post(work()); });
}

void runInBackground(std::function<void()> work)
{
    const std::lock_guard lock(backgroundMutex);
    backgroundThreads.remove_if([](const BackgroundThread &other) { return other.isDone.load(); });
    BackgroundThread &entry = backgroundThreads.emplace_back();
    entry.thread.start([&entry, work = std::move(work)]() mutable {
        const auto markDone = qScopeGuard([&] { entry.isDone = true; });
        // What the task has captured may start another task when it is destroyed. That must happen before
        // this thread counts as done, because it is then joined while the mutex is locked.
        const auto own = std::exchange(work, {});
        own();
    });
}

void finishBackgroundWork()
{
    // A last notification or a shutdown request needs a moment to be sent.
    using namespace std::chrono_literals;
    const auto end = std::chrono::steady_clock::now() + 500ms;
    const auto takeAll = [] {
        const std::lock_guard lock(backgroundMutex);
        return std::exchange(backgroundThreads, {});
    };
    for (std::list<BackgroundThread> threads = takeAll(); !threads.empty(); threads = takeAll())
        for (BackgroundThread &entry : threads) {
            while (!entry.isDone && std::chrono::steady_clock::now() < end)
                std::this_thread::sleep_for(2ms);
            entry.thread.abort();
        }
}
