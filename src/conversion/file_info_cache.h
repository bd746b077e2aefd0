#pragma once

#include "core/threads/threads.h"
#include "engine/queries/media_file_info.h"

#include <list>

// Reads the information of many files in the background, in their order and without their pictures. The first
// 500 at once; the others only while there is an observer. Every thread may ask it.
class QXFileInfoCache
{
public:
    // While it lives it is told how many are loaded, a few times a second and in the end: on the loader's
    // thread, where it must not call the cache. It goes before the cache.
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

    explicit QXFileInfoCache(XStrList files);
    ~QXFileInfoCache();
    QXFileInfoCache(const QXFileInfoCache &) = delete;
    QXFileInfoCache &operator=(const QXFileInfoCache &) = delete;

    size_t count() const { return files_.Count(); }
    size_t countLoaded() const;
    const XStr &urlForIndex(size_t index) const { return files_[index]; }
    // Null until it is loaded; then it stays as long as the cache.
    const QXMediaFileInfo *infoForIndex(size_t index) const;

private:
    void load();

    const XStrList files_;
    mutable std::mutex mutex_;   // guards what follows
    std::condition_variable changed_;
    std::vector<std::unique_ptr<const QXMediaFileInfo>> content_;
    std::list<const Observer *> observers_;
    bool quit_ = false;
    KL::thread loader_{"file information", KL::thread::Abortable};
};
