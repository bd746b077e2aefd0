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

    // A single step is safe in the file itself. If tags are both deleted and written, this works on a copy:
    // deleting first would lose the old tags if writing then fails, and deleting last would also delete new
    // pictures, since most formats don't store names for them.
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

bool ZKTEditTagsDelegateStd::canWriteTags(const XStr &path)
{
    return QXTagUpdate(path).canWriteTags();
}

std::unique_ptr<ZKTEditTagsSession> ZKTEditTagsDelegateStd::beginUpdate(const XStr &path)
{
    return std::make_unique<ZKTEditTagsSessionStd>(path);
}
