#include "ui/tageditor/state/writer.h"

#include "ui/tageditor/state/delegate.h"

#include <algorithm>
#include <optional>

// Nothing, or the reasons of the failure.
static std::optional<XStrList> writeFile(ZKTEditTagsIntermediate &file, ZKTEditTagsDelegate &delegate)
{
    const TagChanges changes = file.changes();
    if (changes.IsEmpty() && !file.didDeleteAll)
        return std::nullopt;
    const std::unique_ptr<ZKTEditTagsSession> session = delegate.beginUpdate(file.url);
    if (!session || !session->canWriteTags())
        return XStrList{L"Tag writing is not supported for this file format"};
    if (!(file.didDeleteAll ? session->replaceAllTags(file.editedTag()) : session->changeTags(changes)))
        return session->getErrors();
    const bool wroteArtwork = std::ranges::any_of(
        changes.Written.Tags, [](const STInternalTag &element) { return IsAlbumArtName(element.Name); });
    if (const std::optional<QXTag> stored = session->readBack())
        file.setTagInFile(*stored);
    else
        file.setTagInFile(file.editedTag());
    // Formats that have no place for pictures pass over them.
    if (wroteArtwork && file.artworkInFile.empty())
        return XStrList{L"This file format cannot hold pictures; the other changes were written"};
    return std::nullopt;
}

TagWriteResult writeEditedFiles(EditStates files, ZKTEditTagsDelegate &delegate,
                                const std::atomic<bool> &cancelled)
{
    TagWriteResult result;
    for (ZKTEditTagsIntermediate &file : files) {
        result.wasCancelled = cancelled;
        if (result.wasCancelled)
            break;
        try {
            if (std::optional<XStrList> errors = writeFile(file, delegate))
                result.failures.push_back({file.url, std::move(*errors)});
        } catch (const std::exception &error) {
            result.failures.push_back({file.url, {XStr::FromUTF8(error.what()).c_str()}});
        }
    }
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
