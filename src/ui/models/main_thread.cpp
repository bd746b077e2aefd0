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

// Only the main thread accesses this list.
std::list<BackgroundThread> backgroundThreads;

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
    backgroundThreads.remove_if([](const BackgroundThread &other) { return other.isDone.load(); });
    BackgroundThread &entry = backgroundThreads.emplace_back();
    entry.thread.start([&entry, work = std::move(work)] {
        const auto markDone = qScopeGuard([&] { entry.isDone = true; });
        work();
    });
}

void finishBackgroundWork()
{
    // A last notification or a shutdown request needs a moment to be sent.
    using namespace std::chrono_literals;
    const auto end = std::chrono::steady_clock::now() + 500ms;
    for (BackgroundThread &entry : backgroundThreads) {
        while (!entry.isDone && std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(2ms);
        entry.thread.abort();
    }
    backgroundThreads.clear();
}
