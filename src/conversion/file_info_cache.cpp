#include "conversion/file_info_cache.h"

#include "core/freed_memory.h"

#include <chrono>

QXFileInfoCache::QXFileInfoCache(XStrList files, std::function<void(size_t)> onInfosLoaded)
    : files_(std::move(files)), onInfosLoaded_(std::move(onInfosLoaded))
{
    loader_.start([this] { load(); });
}

QXFileInfoCache::~QXFileInfoCache()
{
    {
        const std::lock_guard lock(mutex_);
        quit_ = true;
    }
    changed_.notify_all();
    loader_.abortAndJoin();   // a file may be busy for a minute
}

size_t QXFileInfoCache::countLoaded() const
{
    const std::lock_guard lock(mutex_);
    return content_.size();
}

const QXFileInfoColumns *QXFileInfoCache::infoForIndex(size_t index) const
{
    const std::lock_guard lock(mutex_);
    return index < content_.size() ? content_[index].get() : nullptr;
}

void QXFileInfoCache::setWatched(bool watched)
{
    {
        const std::lock_guard lock(mutex_);
        watched_ = watched;
    }
    changed_.notify_all();
}

void QXFileInfoCache::load()
{
    using clock = std::chrono::steady_clock;
    constexpr size_t readAtOnce = 500;
    constexpr auto pause = std::chrono::seconds(1);
    clock::time_point told = clock::now();
    KeepFreedMemory();   // of the pictures
    for (size_t index = 0; index < files_.Count(); ++index) {
        {
            std::unique_lock lock(mutex_);
            changed_.wait(lock, [&] { return quit_ || watched_ || index < readAtOnce; });
            if (quit_)
                return;
        }
        auto columns = std::make_unique<QXFileInfoColumns>(QXMediaFileInfo::infoForFile(files_[index]));
        {
            const std::lock_guard lock(mutex_);
            content_.push_back(std::move(columns));
        }
        if (clock::now() - told >= pause || index + 1 == files_.Count()) {
            told = clock::now();
            onInfosLoaded_(index + 1);
        }
    }
}
