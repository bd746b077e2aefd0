/*
 * Walks folder trees recursively and merges the tag values of their audio files. Each folder has
 * its own cache entry, which covers just the files directly in it, so requests for overlapping
 * trees share their reads.
 */
#include "apps/converter/state/batch/meta_field_cache.h"

#include "core/threads/abort.h"
#include "core/threads/parallel.h"
#include "engine/queries/media_file_info.h"

FieldValues ZKTMetaFieldCache::fieldsForFolders(const XStrList &folders)
{
    FieldValues merged;
    const auto merge = [&](FieldValues values) {
        for (auto &[field, more] : values)
            merged[field].merge(more);
    };
    for (const XStr &path : folders) {
        Folder folder = readFolder(path);
        merge(std::move(folder.fields));
        merge(fieldsForFolders(folder.subfolders));
    }
    return merged;
}

ZKTMetaFieldCache::Folder ZKTMetaFieldCache::readFolder(const XStr &path)
{
    KL::checkAbort();
    // The lock ends with this statement, so the slow reading below doesn't block other threads.
    // Two of them may read the same folder; the later result then replaces the earlier.
    if (const std::lock_guard lock(mutex_); folders_.contains(path))
        return folders_[path];

    const FolderListing listing = reader_.list(path);
    if (listing.error)
        return {};   // it may be readable next time
    Folder folder{listing.folders, {}};
    std::mutex fieldsMutex;
    ForEachInParallel(listing.audioFiles.Count(), [&](size_t index) {
        const QXMediaFileInfo info = QXMediaFileInfo::infoForFile(listing.audioFiles[index]);
        KL::checkAbort();
        ++readFiles_;
        const std::lock_guard lock(fieldsMutex);
        for (const XStr &field : ZKTFileFilter::metaFieldNames())
            folder.fields[field].merge(info.metaFilterValues(field));
    });
    const std::lock_guard lock(mutex_);
    // The caller gets a copy, so moving the fields out of it doesn't empty the cache.
    return folders_[path] = std::move(folder);
}

void ZKTMetaFieldCache::clear()
{
    const std::lock_guard lock(mutex_);
    folders_.clear();
}
