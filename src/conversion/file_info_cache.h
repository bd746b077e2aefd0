#pragma once

#include "conversion/file_info_columns.h"
#include "core/threads/threads.h"

// Reads the columns of many files in the background, in their order. The first 500 at once; the others only
// while somebody looks at them.
class QXFileInfoCache
{
public:
    // Told at most once a second, and in the end, how many are loaded: on the loader's thread.
    explicit QXFileInfoCache(XStrList files, std::function<void(size_t countLoaded)> onInfosLoaded);
    ~QXFileInfoCache();
    QXFileInfoCache(const QXFileInfoCache &) = delete;
    QXFileInfoCache &operator=(const QXFileInfoCache &) = delete;

    size_t count() const { return files_.Count(); }
    size_t countLoaded() const;
    const XStr &urlForIndex(size_t index) const { return files_[index]; }
    // Null until it is loaded; then it stays as long as the cache.
    const QXFileInfoColumns *infoForIndex(size_t index) const;
    void setWatched(bool watched);

private:
    void load();

    const XStrList files_;
    const std::function<void(size_t)> onInfosLoaded_;
    mutable std::mutex mutex_;   // guards what follows
    std::condition_variable changed_;
    std::vector<std::unique_ptr<QXFileInfoColumns>> content_;
    bool watched_ = false;
    bool quit_ = false;
    KL::thread loader_{"file information", KL::thread::Abortable};
};
