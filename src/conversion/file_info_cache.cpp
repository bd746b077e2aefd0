/*
 * One loader thread walks the list of files in order and appends an entry for each to infos_, so
 * the size of that vector is also the number of the next file. Callers read finished entries under
 * the mutex, while the loader does the slow reading without it. A new observer wakes the loader if
 * it waits after the first 500 files. An earlier cache supplies the entries of files that are
 * still current.
 */
#include "conversion/file_info_cache.h"

#include "core/freed_memory.h"

#include <chrono>

QXFileInfoCache::Observer::Observer(QXFileInfoCache &cache, std::function<void(size_t)> onInfosLoaded)
    : cache_(cache), onInfosLoaded_(std::move(onInfosLoaded))
{
    const std::lock_guard lock(cache_.mutex_);
    cache_.observers_.push_back(this);
    cache_.changed_.notify_all();
}

QXFileInfoCache::Observer::~Observer()
{
    // The loader calls the observers while it holds this mutex. So once the destructor has it, no
    // call is running, and none can follow.
    const std::lock_guard lock(cache_.mutex_);
    cache_.observers_.remove(this);
}

QXFileInfoCache::QXFileInfoCache(XStrList files, std::shared_ptr<const QXFileInfoCache> earlier)
    : files_(std::move(files)), earlier_(std::move(earlier))
{
    loader_.start([this] { load(); });
}

QXFileInfoCache::~QXFileInfoCache()
{
    {
        const std::lock_guard lock(mutex_);
        // Set under the mutex, so that the loader can't miss it between testing its condition and
        // starting to wait.
        quit_ = true;
    }
    changed_.notify_all();
    loader_.abortAndJoin();   // reading a file may take a minute
}

size_t QXFileInfoCache::countLoaded() const
{
    const std::lock_guard lock(mutex_);
    return infos_.size();
}

const QXMediaFileInfo *QXFileInfoCache::infoForIndex(size_t index) const
{
    const std::lock_guard lock(mutex_);
    // Growing the vector moves only the shared pointers, not the objects, so a returned pointer
    // stays valid while files are added.
    return index < infos_.size() ? infos_[index].get() : nullptr;
}

QXFileInfoCache::Info QXFileInfoCache::findCurrent(size_t index) const
{
    std::unique_lock lock(mutex_);
    const Info info = index < infos_.size() ? infos_[index] : Info();
    lock.unlock();
    return info && info->isCurrent() ? info : Info();
}

void QXFileInfoCache::load()
{
    using clock = std::chrono::steady_clock;
    constexpr size_t alwaysLoaded = 500;
    constexpr auto reportInterval = std::chrono::milliseconds(250);
    clock::time_point lastReport = clock::now();
    KeepFreedMemory();   // the memory of pictures is used again
    size_t earlierIndex = 0;
    for (size_t index = 0; index < files_.Count(); ++index) {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return quit_ || !observers_.empty() || index < alwaysLoaded; });
        if (quit_)
            return;
        lock.unlock();
        Info info;
        // The earlier list is followed with its own index, which advances only on a match. With A,
        // C there and A, B, C here, B is compared with C and read from disk, and C then matches.
        if (earlier_ && earlierIndex < earlier_->count() &&
            earlier_->urlForIndex(earlierIndex) == files_[index])
            info = earlier_->findCurrent(earlierIndex++);
        if (!info) {
            auto read = std::make_shared<QXMediaFileInfo>(QXMediaFileInfo::infoForFile(files_[index]));
            read->IDTags.RemoveDataElements();
            info = std::move(read);
        }
        lock.lock();
        infos_.push_back(std::move(info));
        if (clock::now() - lastReport >= reportInterval || index + 1 == files_.Count()) {
            lastReport = clock::now();
            for (const Observer *observer : observers_)
                observer->onInfosLoaded_(index + 1);
        }
    }
    earlier_.reset();
}
