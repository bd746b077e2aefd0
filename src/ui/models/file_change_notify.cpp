#include "ui/models/file_change_notify.h"

#include "core/files/folders.h"
#include "core/threads/waits.h"
#include "platform/folder_watch.h"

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
// no change.
void ZKTFileChangeNotify::restart()
{
    watcher_.abortAndJoin();
    const auto watch = std::make_shared<FolderWatch>();
    XStrList watched;
    for (const XStr &folder : folders_)
        if (watch->Add(PathToOS(folder)))
            watched.Add(folder);
    if (watched.IsEmpty())
        return;
    watcher_.start([this, watch, watched, latency = latency_, recursive = recursive_] {
        if (recursive)
            for (const XStr &folder : watched)
                watchSubfolders(*watch, folder);
        for (;;) {
            waitForChanges(*watch, latency, recursive);
            QMetaObject::invokeMethod(this, &ZKTFileChangeNotify::changed, Qt::QueuedConnection);
        }
    });
}
