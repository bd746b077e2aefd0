/*
 * Writes pending tag edits file by file and gathers what went wrong. writeEditedFiles first
 * collects the edited states, then hands them one at a time to writeFile, which opens a session,
 * writes the tags, reads them back and stores the result in the state. A returned error or a
 * std::exception becomes a failure of that path, and the loop goes on with the next file.
 */
#include "ui/tageditor/state/writer.h"

#include "artwork/tag_artwork.h"
#include "engine/lost_fields.h"
#include "ui/tageditor/state/delegate.h"

#include <algorithm>
#include <optional>

// Returns the reasons if writing failed.
static std::optional<XStrList> writeFile(ZKTEditTagsIntermediate &file, ZKTEditTagsDelegate &delegate)
{
    const std::unique_ptr<ZKTEditTagsSession> session = delegate.beginUpdate(file.url);
    if (!session || !session->canWriteTags())
        return XStrList{L"Tag writing is not supported for this file format"};
    // The file's present pictures have to be merged in before changes() is called, so that the
    // changes are computed from the merged list. If everything is replaced, this is not needed.
    if (!file.didDeleteAll && file.artwork != file.artworkInFile)
        if (const std::optional<QXTag> current = session->readBack())
            file.mergeArtwork(artWorkElems(*current));
    const TagChanges changes = file.changes();
    if (!(file.didDeleteAll ? session->replaceAllTags(file.editedTag())
                            : changes.IsEmpty() || session->changeTags(changes)))
        return session->getErrors();
    // If the tags can't be read back, the edited tag counts as stored and no field is reported as
    // lost.
    const std::optional<QXTag> stored = session->readBack();
    file.setTagInFile(stored ? NTag(*stored) : file.editedTag());
    const XStrList lost = stored ? FindLostFields(changes.Written, *stored) : XStrList();
    if (lost.IsEmpty())
        return std::nullopt;
    XStrList errors;
    errors.Add(L"This file format cannot hold these fields as typed: " + lost.Join(L", ") +
               L"; the other changes were written");
    return errors;
}

TagWriteResult writeEditedFiles(EditStates files, ZKTEditTagsDelegate &delegate, const KillSwitch &killSwitch,
                                TagWriteProgress &progress)
{
    std::vector<ZKTEditTagsIntermediate *> edited;
    for (ZKTEditTagsIntermediate &file : files)
        if (file.isEdited())
            edited.push_back(&file);
    progress.files = edited.size();

    TagWriteResult result;
    result.files = edited.size();
    for (ZKTEditTagsIntermediate *const file : edited) {
        // Tested only between files, so a file that was begun is finished.
        result.wasCancelled = killSwitch.die();
        if (result.wasCancelled)
            break;
        try {
            if (std::optional<XStrList> errors = writeFile(*file, delegate))
                result.failures.push_back({file->url, std::move(*errors)});
        } catch (const std::exception &error) {
            result.failures.push_back({file->url, {XStr::FromUTF8(error.what()).c_str()}});
        }
        ++progress.done;
    }
    // Counted from the states, not from the failures. If 5 files were edited and the switch is set
    // before the third, the last 3 still have their edits and the count is at most 2.
    result.changed = std::ranges::count_if(edited, [](const auto *file) { return !file->isEdited(); });
    return result;
}

XStr TagWriteResult::describeFailures() const
{
    XStrList lines;
    for (const Failure &failure : failures) {
        lines.Add(failure.path);
        for (const XStr &error : failure.errors)
            lines.Add(L" " + error);
    }
    return lines.Join(L"\n");
}
