#include "tasks/file_tags.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/module_lookup.h"

#include <algorithm>
#include <functional>

static bool ChangeInCopy(const XStr &path, const STNStdReport &report,
                         const std::function<bool(clQxDecoder &format, const XStr &copy)> &change)
{
    const auto fail = [&](const XStr &message) {
        StdReportError(message, report, "ChangeInCopy");
        return false;
    };
    clQxDecoder format;
    XFile file, output;
    if (!LoadDecoderForFile(path, format, report) || !file.OpenUpdateMedia(path))
        return fail(FormatOpenFileError(path));
    XTempFileNoCreate copy(CreateFileBeside(path));
    if (copy.IsEmpty() || !output.OpenAlways(copy) || !CopyBytes(file, output) || !output.Close())
        return fail(L"Error copying file '" + path + L"' : " + GetLastErrorText());
    format.Set(Property::TemporaryFile);
    if (!change(format, copy))
        return false;
    if (!PutInPlace(copy, path))
        return fail(L"Error overwriting file '" + path + L"' : " + GetLastErrorText());
    copy.Clear();
    return true;
}

bool ReplaceFileTags(const XStr &path, const NTag &tags, const STNStdReport &report)
{
    return ChangeInCopy(path, report, [&tags](clQxDecoder &format, const XStr &copy) {
        return format.DeleteATag(copy, {}) && format.WriteTags(copy, tags);
    });
}

static NTag PicturesOf(const NTag &tags)
{
    NTag pictures = tags;
    std::erase_if(pictures.Tags, [](const STInternalTag &element) { return !IsAlbumArtName(element.Name); });
    return pictures;
}

TagChanges CompareTags(const NTag &before, const NTag &after)
{
    // Pictures are told apart by numbers that change with any of them, so they go together.
    const bool samePictures = PicturesOf(before).Tags == PicturesOf(after).Tags;
    NTag changed;
    XStrList removed;
    for (const STInternalTag &element : after.Tags)
        if (IsAlbumArtName(element.Name) ? !samePictures
                                         : std::ranges::find(before.Tags, element) == before.Tags.end())
            changed.Tags.push_back(element);
    for (const STInternalTag &element : before.Tags)
        if (IsAlbumArtName(element.Name) ? !samePictures : !after.Contains(element.Name))
            removed.Add(element.Name);
    return {std::move(changed), std::move(removed)};
}

bool ChangeFileTags(const XStr &path, const TagChanges &changes, const STNStdReport &report)
{
    if (changes.IsEmpty())
        return true;
    const auto change = [&](clQxDecoder &format, const XStr &file) {
        return (changes.Removed.IsEmpty() || format.DeleteATag(file, changes.Removed)) &&
               (changes.Written.Tags.empty() || format.WriteTags(file, changes.Written));
    };
    // A format makes one step wholly or not at all. Two need a copy.
    if (!changes.Removed.IsEmpty() && !changes.Written.Tags.empty())
        return ChangeInCopy(path, report, change);
    clQxDecoder format;
    if (LoadDecoderForFile(path, format, report))
        return change(format, path);
    StdReportError(FormatOpenFileError(path), report, "ChangeFileTags");
    return false;
}

bool EditFileTags(const XStr &path, const NTag &before, const NTag &after, const STNStdReport &report)
{
    return ChangeFileTags(path, CompareTags(before, after), report);
}
