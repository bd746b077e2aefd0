#include "apps/converter/state/batch/meta_field_cache.h"

#include "core/threads/abort.h"
#include "core/threads/parallel.h"
#include "engine/queries/media_file_info.h"

FieldValues ZKTMetaFieldCache::fieldsForFolders(const XStrList &folders)
{
    FieldValues merged;
    for (const XStr &folder : folders)
        for (auto &[field, values] : fieldsForFolder(folder))
            merged[field].merge(values);
    return merged;
}

FieldValues ZKTMetaFieldCache::fieldsForFolder(const XStr &folder)
{
    KL::checkAbort();
    if (const std::lock_guard lock(mutex_); folderResults_.contains(folder))
        return folderResults_[folder];

    const FolderListing listing = reader_.list(folder);
    FieldValues fields = fieldsForFolders(listing.folders);
    std::mutex fieldsMutex;
    ForEachInParallel(listing.audioFiles.Count(), [&](size_t index) {
        const QXMediaFileInfo info = QXMediaFileInfo::infoForFile(listing.audioFiles[index]);
        KL::checkAbort();
        const std::lock_guard lock(fieldsMutex);
        for (const XStr &field : ZKTFileFilter::metaFieldNames())
            fields[field].merge(info.metaFilterValues(field));
    });
    const std::lock_guard lock(mutex_);
    return folderResults_[folder] = std::move(fields);
}
