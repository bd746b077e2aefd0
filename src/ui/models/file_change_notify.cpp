#include "ui/models/file_change_notify.h"

#include "core/files/folders.h"
#include "core/threads/waits.h"
#include "platform/folder_watch.h"

#include <atomic>
#include <chrono>
#include <semaphore>

namespace
{

// Skips folders that are already watched, so that symbolic links to a parent folder cause no endless
// recursion.
void watchSubfolders(FolderWatch &watch, const XStr &folder)
{
    KL::checkAbort();
    for (XFindFile entry(L"*.*", folder); entry.FindNext();)
        if (entry.IsDirectory() && watch.Add(PathToOS(entry)))
            watchSubfolders(watch, entry);
}

// Waits for a change, and then for those that follow it within the latency.
void waitForChanges(FolderWatch &watch, double latency, bool recursive)
{
    const KL::waitable changes(watch.Descriptor());
    KL::waitFor(changes);
    const KL::stopwatch sinceFirst;
    do {
        for (const std::string &folder : watch.TakeChanges())
            if (recursive && watch.Add(folder))
                watchSubfolders(watch, PathFromOS(folder));
    } while (sinceFirst.elapsed() < latency &&
             KL::waitFor(changes, std::max(0.0, latency - sinceFirst.elapsed())));
}

}   // namespace

void ZKTFileChangeNotify::setWatchedFolders(XStrList folders)
{
    folders_ = std::move(folders);
    restart();
}

void ZKTFileChangeNotify::setWatchedFolder(const XStr &folder)
{
    setWatchedFolders(folder.IsEmpty() ? XStrList() : XStrList{folder.c_str()});
}

void ZKTFileChangeNotify::setLatency(double seconds)
{
    latency_ = seconds;
    restart();
}

void ZKTFileChangeNotify::setRecursive(bool recursive)
{
    recursive_ = recursive;
    restart();
}

// The folders themselves are watched before this returns, so that a caller who lists them afterwards misses
// no change. If a disk is too slow for that, a change is reported as soon as they are watched.
void ZKTFileChangeNotify::restart()
{
    if (folders_.IsEmpty())
        return watcher_.cancel();
    constexpr auto patience = std::chrono::milliseconds(100);
    const auto isWatching = std::make_shared<std::binary_semaphore>(0);
    const auto isLate = std::make_shared<std::atomic<bool>>(false);
    watcher_.start([=, this, folders = folders_, latency = latency_,
                    recursive = recursive_](const BackgroundTask::Post &post) {
        const auto report = [&] { post([this] { Q_EMIT changed(); }); };
        FolderWatch watch;
        XStrList watched;
        for (const XStr &folder : folders)
            if (watch.Add(PathToOS(folder)))
                watched.Add(folder);
        isWatching->release();
        if (watched.IsEmpty())
            return;
        if (isLate->load())
            report();
        if (recursive)
            for (const XStr &folder : watched)
                watchSubfolders(watch, folder);
        for (;;) {
            waitForChanges(watch, latency, recursive);
            report();
        }
    });
    isLate->store(!isWatching->try_acquire_for(patience));
}
