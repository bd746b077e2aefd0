#pragma once

#include "core/threads/threads.h"
#include "engine/queries/media_file_info.h"

#include <list>

// Reads the tags and audio properties of many files in the background, in their order and without pictures.
// The first 500 files are always read, the others only while there is an observer. All functions are
// thread-safe.
class QXFileInfoCache
{
public:
    // Reports the number of loaded files a few times a second and at the end. The function is called on the
    // loader's thread and must not call the cache. Destroy the observer before the cache.
    class Observer
    {
    public:
        Observer(QXFileInfoCache &cache, std::function<void(size_t countLoaded)> onInfosLoaded);
        ~Observer();
        Observer(const Observer &) = delete;
        Observer &operator=(const Observer &) = delete;

    private:
        friend class QXFileInfoCache;
        QXFileInfoCache &cache_;
        const std::function<void(size_t)> onInfosLoaded_;
    };

    // The information of an earlier cache is used for files that haven't changed since. Its files must have
    // the same order, but some may be missing there.
    explicit QXFileInfoCache(XStrList files, std::shared_ptr<const QXFileInfoCache> earlier = {});
    ~QXFileInfoCache();
    QXFileInfoCache(const QXFileInfoCache &) = delete;
    QXFileInfoCache &operator=(const QXFileInfoCache &) = delete;

    size_t count() const { return files_.Count(); }
    size_t countLoaded() const;
    const XStr &urlForIndex(size_t index) const { return files_[index]; }
    // Null until the file is loaded. Then the pointer is valid as long as the cache exists.
    const QXMediaFileInfo *infoForIndex(size_t index) const;

private:
    void load();

    using Info = std::shared_ptr<const QXMediaFileInfo>;
    Info findCurrent(size_t index) const;   // empty if the file has changed

    const XStrList files_;
    std::shared_ptr<const QXFileInfoCache> earlier_;   // until the loader has finished
    mutable std::mutex mutex_;                         // guards the members below
    std::condition_variable changed_;
    std::vector<Info> infos_;
    std::list<const Observer *> observers_;
    bool quit_ = false;
    KL::thread loader_{"file information", KL::thread::Abortable};
};
