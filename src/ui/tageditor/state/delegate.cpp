#include "ui/tageditor/state/delegate.h"

#include "engine/queries/report_recorder.h"
#include "engine/queries/tag_update.h"

namespace
{

class ZKTEditTagsSessionStd : public ZKTEditTagsSession
{
public:
    explicit ZKTEditTagsSessionStd(const XStr &path) : path_(path), update_(path) {}

    bool canWriteTags() override { return update_.canWriteTags(); }
    std::optional<QXTag> readBack() override { return update_.readBack(); }

    // One step is safe in place. Two are made in a copy: deleting first loses the old tags when the writing
    // fails, and deleting last takes new pictures along, as most formats know no names for them.
    bool changeTags(const TagChanges &changes) override
    {
        if (changes.Removed.IsEmpty())
            return update_.writeTags(changes.Written);
        if (changes.Written.Tags.empty())
            return update_.deleteTags(changes.Removed);
        return ChangeFileTags(path_, changes, recorder_.Report());
    }

    bool replaceAllTags(const NTag &tags) override
    {
        return tags.Tags.empty() ? update_.deleteAllTags() : ReplaceFileTags(path_, tags, recorder_.Report());
    }

    XStrList getErrors() override
    {
        XStrList errors = update_.getErrors();
        errors.Append(recorder_.GetErrors());
        return errors;
    }

private:
    XStr path_;
    QXTagUpdate update_;
    StdReportRecorder recorder_;
};

}   // namespace

std::optional<QXMediaFileInfo> ZKTEditTagsDelegateStd::getInfo(const XStr &path)
{
    if (!filter_.isMediaFile(path))
        return std::nullopt;
    return QXMediaFileInfo::infoForFile(path);
}

std::unique_ptr<ZKTEditTagsSession> ZKTEditTagsDelegateStd::beginUpdate(const XStr &path)
{
    return std::make_unique<ZKTEditTagsSessionStd>(path);
}
