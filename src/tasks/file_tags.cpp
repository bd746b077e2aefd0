/*
 * Writes tags to audio files and works out how two sets of tags differ. A full replacement edits a
 * temporary copy beside the file, then either patches the changed bytes into the original or puts
 * the copy in its place. A partial change goes straight to the decoder of the format as a list of
 * written and removed fields, which CompareTags can produce. The full replacement falls back to
 * this partial way if the new copy has lost its pictures.
 */
#include "tasks/file_tags.h"

#include "core/files/file.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement.h"
#include "engine/lost_fields.h"
#include "engine/module_lookup.h"
#include "tags/replace_bytes.h"

#include <algorithm>

// Returns the changes that turn the file into its edited copy, or nothing if they are large. Small changes
// mean that the audio has not moved, so the tags can be changed in place.
static std::optional<std::vector<ByteReplacement>> FindInPlaceChanges(XFile &file, const XStr &copyPath)
{
    // Up to four differing pieces, 262144 bytes in all, are patched in place. The fifth ends the
    // comparison.
    constexpr int64_t pieceSize = 65536;
    constexpr size_t maxChangedPieces = 4;
    const int64_t size = file.GetSize();
    XFile copy;
    // Offsets in the two files only correspond if the sizes are equal.
    if (!copy.OpenReadMedia(copyPath) || copy.GetSize() != size)
        return {};
    std::vector<ByteReplacement> changes;
    for (int64_t at = 0; at < size; at += pieceSize) {
        // The last piece can be shorter: 100000 bytes are compared as 65536 and 34464.
        XMem old(std::min(pieceSize, size - at)), edited(old.size());
        if (!file.ReadAt(at, old.data(), old.size()) || !copy.ReadAt(at, edited.data(), edited.size()))
            return {};
        if (old != edited)
            changes.push_back({at, std::ssize(old), std::move(edited)});
        if (changes.size() > maxChangedPieces)
            return {};
    }
    // Identical files give an empty list, which still counts as a result and differs from the
    // "nothing" returned above.
    return changes;
}

static NTag PicturesOf(const NTag &tags)
{
    NTag pictures = tags;
    std::erase_if(pictures.Tags, [](const STInternalTag &element) { return !IsAlbumArtName(element.Name); });
    return pictures;
}

bool ReplaceFileTags(const XStr &path, const NTag &tags, const STNStdReport &report)
{
    const auto fail = [&](const XStr &message) {
        StdReportError(message, report, "ReplaceFileTags");
        return false;
    };
    ReplaceableFiles old;
    old.Add(path);   // so that it is not replaced if another program changes it meanwhile
    clQxDecoder format;
    XFile file, output;
    if (!LoadDecoderForFile(path, format, report) || !file.OpenUpdateMedia(path))
        return fail(FormatOpenFileError(path));
    XTempFileNoCreate copy(CreateFileBeside(path));
    // The copy is closed here because the decoder opens it by its path next.
    if (copy.IsEmpty() || !output.OpenAlways(copy) || !CopyBytes(file, output) || !output.Close())
        return fail(L"Error copying file '" + path + L"' : " + GetLastErrorText());
    format.Set(Property::TemporaryFile, path);
    // The old tags are deleted first, so that fields missing from the new ones don't survive. Both
    // steps touch only the copy.
    if (!format.DeleteATag(copy, {}) || !format.WriteTags(copy, tags))
        return false;
    // Speex files can keep the pictures that they have, but this program writes none to them.
    const NTag before = PicturesOf(tags).Tags.empty() ? NTag() : format.ReadTags(path).value_or(NTag());
    // The copy is given up if pictures were wanted and present before, but none can be read from
    // it. The differences then go to the original, which must be closed first since the decoder
    // opens it by path.
    if (!PicturesOf(before).Tags.empty() && PicturesOf(format.ReadTags(copy).value_or(NTag())).Tags.empty())
        return file.Close() && ChangeFileTags(path, CompareTags(before, tags), report);
    const auto changes = FindInPlaceChanges(file, copy);
    // The handle opened at the start serves for patching. Its Close is checked too, so a failure
    // there counts as a failed write.
    if (!(changes ? ReplaceBytes(file, *changes) && file.Close() : PlaceFile(copy, path, old)))
        return fail(L"Error overwriting file '" + path + L"' : " + GetLastErrorText());
    // Once placed, the copy is the file itself, so the temporary object must let go of it.
    if (!changes)
        copy.Keep();
    return true;
}

// A field with a new value is only listed as written, and a field is removed only if its name is
// gone. From artist A and year 1999 to artist B, this gives artist B as written and year as
// removed.
TagChanges CompareTags(const NTag &before, const NTag &after)
{
    // Pictures are identified by numbers, which can change when one picture is added or removed. So all
    // pictures are replaced together.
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

// Extra fields in the first set don't matter, and an empty second set gives true.
bool HasFields(const NTag &tags, const NTag &fields)
{
    return std::ranges::all_of(fields.Tags, [&](const STInternalTag &field) {
        const STInternalTag *const present = tags.Find(field.Name);
        return present && present->Value == field.Value && present->Data == field.Data;
    });
}

bool ChangeFileTags(const XStr &path, const TagChanges &changes, const STNStdReport &report)
{
    // Without changes, the file isn't even opened.
    if (changes.IsEmpty())
        return true;
    STModuleValue value;
    value.Text1 = path;
    // The decoder gets a pointer to the caller's object, not a copy. The cast is needed because
    // Data isn't a pointer to const.
    value.Data = const_cast<TagChanges *>(&changes);
    clQxDecoder format;
    if (LoadDecoderForFile(path, format, report))
        return format.Set(Property::ChangeIDTags, value);
    StdReportError(FormatOpenFileError(path), report, "ChangeFileTags");
    return false;
}

// Reads the file again, so it must be called after writing. If the tags can't be read back, no
// warning appears.
void ReportLostFields(const XStr &path, const NTag &written, const STNStdReport &report)
{
    const std::optional<NTag> stored = ReadFileTags(path);
    const XStrList lost = stored ? FindLostFields(written, *stored) : XStrList();
    if (!lost.IsEmpty())
        StdReportInfo(L"Warning: this file format cannot hold these fields as given: " + lost.Join(L", "),
                      report);
}

bool CheckTagsAreWritable(const XStr &path, const STNStdReport &report)
{
    clQxDecoder format;
    STModuleValue value;
    value.Text1 = path;
    // Only a clear answer of 0 counts as unsupported. If no decoder loads or it doesn't answer,
    // the result is true, and the write itself has to show whether it works.
    if (!LoadDecoderForFile(path, format, report) || !format.Get(Property::CanWriteIDTags, value) ||
        value.Number != 0)
        return true;
    StdReportError(L"Tag writing is not supported for this file format", report);
    return false;
}
