#include "tasks/file_tags.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "engine/module_lookup.h"
#include "tags/qx_tag.h"
#include "tags/replace_bytes.h"

#include <algorithm>
#include <cmath>

// Returns the changes that turn the file into its edited copy, or nothing if they are large. Small changes
// mean that the audio has not moved, so the tags can be changed in place.
static std::optional<std::vector<ByteReplacement>> FindInPlaceChanges(XFile &file, const XStr &copyPath)
{
    constexpr int64_t pieceSize = 65536;
    constexpr size_t maxChangedPieces = 4;
    const int64_t size = file.GetSize();
    XFile copy;
    if (!copy.OpenReadMedia(copyPath) || copy.GetSize() != size)
        return {};
    std::vector<ByteReplacement> changes;
    for (int64_t at = 0; at < size; at += pieceSize) {
        XMem old(std::min(pieceSize, size - at)), edited(old.size());
        if (!file.ReadAt(at, old.data(), old.size()) || !copy.ReadAt(at, edited.data(), edited.size()))
            return {};
        if (old != edited)
            changes.push_back({at, std::ssize(old), std::move(edited)});
        if (changes.size() > maxChangedPieces)
            return {};
    }
    return changes;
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
    if (copy.IsEmpty() || !output.OpenAlways(copy) || !CopyBytes(file, output) || !output.Close())
        return fail(L"Error copying file '" + path + L"' : " + GetLastErrorText());
    format.Set(Property::TemporaryFile, path);
    if (!format.DeleteATag(copy, {}) || !format.WriteTags(copy, tags))
        return false;
    const auto changes = FindInPlaceChanges(file, copy);
    if (!(changes ? ReplaceBytes(file, *changes) && file.Close() : PlaceFile(copy, path, old)))
        return fail(L"Error overwriting file '" + path + L"' : " + GetLastErrorText());
    if (!changes)
        copy.Keep();
    return true;
}

static NTag PicturesOf(const NTag &tags)
{
    NTag pictures = tags;
    std::erase_if(pictures.Tags, [](const STInternalTag &element) { return !IsAlbumArtName(element.Name); });
    return pictures;
}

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

// Formats have different separators for values and lines, and different ways to write numbers.
static bool HaveSameMeaning(const XStr &name, const XStr &written, const XStr &stored)
{
    if (name.StartsWith(L"replaygain_", true))
        return std::abs(ParseDouble(written) - ParseDouble(stored)) <= 0.05;
    if (name.Equals(L"Track", true) || name.Equals(L"Disc", true)) {
        int64_t number, total, storedNumber, storedTotal;
        ParseNumberAndTotal(written, number, total);
        ParseNumberAndTotal(stored, storedNumber, storedTotal);
        if (number != 0)
            return number == storedNumber && total == storedTotal;
    }
    if (IsTempoField(name) && written.ToInt64() != 0)
        return written.ToInt64() == stored.ToInt64();
    XStr a = QXTag::multiValToDisplay(written), b = QXTag::multiValToDisplay(stored);
    a.Trim();
    b.Trim();
    return a.Equals(b, true);
}

XStrList FindLostFields(const NTag &written, const NTag &stored)
{
    XStrList lost;
    for (const STInternalTag &element : written.Tags) {
        const auto found = std::ranges::find_if(stored.Tags, [&element](const STInternalTag &other) {
            return other.Name.Equals(element.Name, true) ||
                   (IsTempoField(element.Name) && IsTempoField(other.Name));
        });
        const bool isLost = IsAlbumArtName(element.Name)
                                ? PicturesOf(stored).Tags.empty()
                                : !element.Value.IsEmpty() && !element.Name.StartsWith(L"_") &&
                                      !(found != stored.Tags.end() &&
                                        HaveSameMeaning(element.Name, element.Value, found->Value));
        const XStr name = TagElementDisplayName(element.Name);
        if (isLost && !lost.Find(name))
            lost.Add(name);
    }
    return lost;
}

bool ChangeFileTags(const XStr &path, const TagChanges &changes, const STNStdReport &report)
{
    if (changes.IsEmpty())
        return true;
    STModuleValue value;
    value.Text1 = path;
    value.Data = const_cast<TagChanges *>(&changes);
    clQxDecoder format;
    if (LoadDecoderForFile(path, format, report))
        return format.Set(Property::ChangeIDTags, value);
    StdReportError(FormatOpenFileError(path), report, "ChangeFileTags");
    return false;
}

void ReportLostFields(const XStr &path, const NTag &written, const STNStdReport &report)
{
    clQxDecoder format;
    STDecoderOpenRequest request;
    request.FileName = path;
    request.Flags = STDecoderOpenRequest::IDTags;
    if (!LoadDecoderForFile(path, format, {}) || !format.Open(request))
        return;   // the tags were written, but can't be compared
    format.Close();
    NTag stored;
    stored.FromRaw(request.TagData);
    const XStrList lost = FindLostFields(written, stored);
    if (!lost.IsEmpty())
        StdReportInfo(L"Warning: this file format cannot hold these fields as given: " + lost.Join(L", "),
                      report);
}

bool CheckTagsAreWritable(const XStr &path, const STNStdReport &report)
{
    clQxDecoder format;
    STModuleValue value;
    value.Text1 = path;
    if (!LoadDecoderForFile(path, format, report) || !format.Get(Property::CanWriteIDTags, value) ||
        value.Number != 0)
        return true;
    StdReportError(L"Tag writing is not supported for this file format", report);
    return false;
}
