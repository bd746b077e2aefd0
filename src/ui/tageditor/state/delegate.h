#pragma once

#include "engine/queries/media_file_info.h"
#include "engine/queries/media_format_filter.h"
#include "tasks/file_tags.h"

#include <memory>
#include <optional>

// Writes the tags of one file. If a change fails, the file stays as it was.
class ZKTEditTagsSession
{
public:
    virtual ~ZKTEditTagsSession() = default;

    virtual bool canWriteTags() = 0;
    virtual bool changeTags(const TagChanges &changes) = 0;
    virtual bool replaceAllTags(const NTag &tags) = 0;
    virtual std::optional<QXTag> readBack() = 0;
    virtual XStrList getErrors() = 0;
};

// Decides which files a tag editor accepts, and how they are written. Its functions are called on any thread.
class ZKTEditTagsDelegate
{
public:
    virtual ~ZKTEditTagsDelegate() = default;

    virtual std::optional<QXMediaFileInfo> getInfo(const XStr &path) = 0;
    virtual bool canWriteTags(const XStr &path) = 0;
    virtual std::unique_ptr<ZKTEditTagsSession> beginUpdate(const XStr &path) = 0;
    virtual bool albumArtOnly() const { return false; }
    virtual bool synchronousTagUpdate() const { return false; }   // write on the main thread
};

// Accepts every file that a decoder can read, and writes tags with that decoder.
class ZKTEditTagsDelegateStd : public ZKTEditTagsDelegate
{
public:
    std::optional<QXMediaFileInfo> getInfo(const XStr &path) override;
    bool canWriteTags(const XStr &path) override;
    std::unique_ptr<ZKTEditTagsSession> beginUpdate(const XStr &path) override;

private:
    const QXMediaFormatFilter filter_;
};
