/*
 * Reads the tags of an MP4 file and applies edits by rebuilding the boxes that hold them. Edits go
 * through ChangeTags, which gathers the old tags from three places, lets a callback compute the
 * new ones, collects the boxes that must survive and passes everything to UpdateUdta. The
 * functions for callers differ in that callback and in whether they strip the rest. Merging
 * handles pictures apart from the other fields, because it matches them by content and number.
 * Exceptions inside ChangeTags become a report and a false result, whereas ReadTags lets them
 * through.
 */
#include "tags/mp4/tag_writer.h"

#include "core/files/files.h"
#include "tags/artwork.h"
#include "tags/common_names.h"
#include "tags/mp4/items.h"
#include "tags/mp4/moov_update.h"
#include "tags/mp4/mp4file.h"

#include <algorithm>
#include <iterator>
#include <optional>

using namespace lib4pm;

static MultiValues MultiValuesOf(const MP4TagOptions &options)
{
    // Numbers above 2 are treated as SeparateItems, so a setting out of range never reaches the
    // cast.
    return options.MultiTagHandling <= 2 ? static_cast<MultiValues>(options.MultiTagHandling)
                                         : MultiValues::SeparateItems;
}

static uint64_t PaddingOf(const MP4TagOptions &options)
{
    // 0 chooses a size that suits the file.
    constexpr uint64_t sizes[] = {2048, 0, 1024, 4096, 8192, 16384, 32768, 65536};
    // Index 0 gives 2048, index 1 the automatic size and index 4 gives 8192. An index of 8 or more
    // falls back to 2048.
    return options.Padding < std::size(sizes) ? sizes[options.Padding] : sizes[0];
}

static void UpdateUdta(XFile &file, ByteView udta, ByteView movieMeta, ByteView trackUdta,
                       const MP4TagOptions &options)
{
    const auto writeBeforeMedia = [&] {
        UpdateUdtaWithRelocation(file, udta, movieMeta, trackUdta, PaddingOf(options));
    };
    const auto writeAfterMedia = [&] { UpdateUdtaInPlace(file, udta, movieMeta, trackUdta); };
    try {
        options.FileOrder == 0 ? writeBeforeMedia() : writeAfterMedia();
        return;
    } catch (const exception_cannot_relocate &) {
        // Try the other way.
    }
    // Only exception_cannot_relocate leads here. Other errors leave the function at once and end
    // the edit in ChangeTags.
    try {
        options.FileOrder == 0 ? writeAfterMedia() : writeBeforeMedia();
    } catch (const exception_cannot_relocate &) {
        throw exception("Cannot tag this file");
    }
}

// Other boxes with this name, for example those with an ID3 tag, stay as they are.
static bool HasItemList(ByteView movieMeta)
{
    memory_reader reader(movieMeta);
    Box meta;
    return BoxWalker(reader, 0, movieMeta.size()).Next(meta) &&
           !FindChild(ChildrenOfMeta(movieMeta, meta), "ilst"_box).empty();
}

static ItemList ReadAllTags(ByteView udta, ByteView movieMeta, ByteView trackUdta,
                            const MP4TagOptions &options, const STNStdReport &report)
{
    // The order decides which value wins: a field found in udta hides the same one in movieMeta,
    // and that one hides the one in trackUdta.
    ItemList items = ReadUdata(udta, MultiValuesOf(options), report);
    for (const ByteView boxes : {movieMeta, trackUdta}) {
        ItemList further = ReadUdata(boxes, MultiValuesOf(options), report);
        items.Tags.MergeMoveFrom(further.Tags, false);
        items.Unknown.insert(items.Unknown.end(), further.Unknown.begin(), further.Unknown.end());
        items.UnknownTexts.Append(further.UnknownTexts);
        // Damage in one place marks the whole result, so ChangeTags refuses the edit unless it
        // strips everything.
        items.Damaged |= further.Damaged;
    }
    return items;
}

// Reads the tags, calls makeTags to change them, and writes them to the file.
template <class MakeTags>
static bool ChangeTags(std::wstring_view path, const MP4TagOptions &options, const STNStdReport &report,
                       bool strip, MakeTags makeTags)
{
    try {
        XFile file;
        if (!file.OpenUpdateMedia(path))
            throw exception(FormatOpenFileError(path).ToUTF8());
        xfile_reader reader(file);
        XMem movieMeta, trackUdta;
        const XMem udta = extract_udta(reader, &movieMeta, &trackUdta);
        ItemList old = ReadAllTags(udta, movieMeta, trackUdta, options, report);
        if (strip)
            old.Unknown.clear();
        else if (old.Damaged)
            throw exception("iTunes Tag is Corrupt");
        NTag tags = makeTags(old.Tags);
        StdReportDebug(L"Writing ID Tags to m4a:" + tags.ToDebugText(), report, "WriteTheseTags");
        // The edit holds references, so a later change to tags also changes what Keeps returns.
        const TagEdit edit{old.Tags, tags};
        const XMem others = CollectOtherUdtaChildren(udta, !strip, edit);
        if (HasItemList(movieMeta))
            movieMeta = CollectOtherUdtaChildren(movieMeta, !strip, edit);
        trackUdta = CollectOtherUdtaChildren(trackUdta, !strip, edit);
        // These fields stay in their own boxes, so they are taken out of the tags to be written,
        // or they would be stored twice. This must follow the calls of CollectOtherUdtaChildren:
        // once a field is removed here, Keeps reports it as changed, and its box would be dropped.
        for (const XStr &field : old.FieldsInPlace)
            if (edit.Keeps(field))
                tags.RemoveByName(field);
        const XMem changed = BuildUdta(tags, old, others, MultiValuesOf(options));
        tags = {};   // pictures can need much memory
        UpdateUdta(file, changed, movieMeta, trackUdta, options);
        return true;
    } catch (const std::exception &error) {
        StdReportError(L"Tag write failure: " + XStr::FromUTF8(error.what()), report, "WriteTheseTags");
        return false;
    }
}

NTag ReadTags(file_reader &reader, const MP4TagOptions &options, const STNStdReport &report,
              XStrList *unknownTexts)
{
    XMem movieMeta, trackUdta;
    const XMem udta = extract_udta(reader, &movieMeta, &trackUdta);
    ItemList items = ReadAllTags(udta, movieMeta, trackUdta, options, report);
    if (unknownTexts)
        *unknownTexts = std::move(items.UnknownTexts);
    return std::move(items.Tags);
}

bool WriteTheseTags(const NTag &tags, std::wstring_view path, const MP4TagOptions &options,
                    const STNStdReport &report)
{
    // The old tags are ignored here, but ChangeTags still uses them to find the texts that are
    // replaced.
    return ChangeTags(path, options, report, false, [&](const NTag &) { return tags; });
}

static NTag TakePictures(NTag &tags)
{
    // The partition is stable, so fields and pictures each keep their order. The moved elements
    // are left behind as empty shells until the erase.
    const auto others = std::ranges::stable_partition(
        tags.Tags, [](const STInternalTag &element) { return !IsAlbumArtName(element.Name); });
    NTag pictures;
    std::ranges::move(others, std::back_inserter(pictures.Tags));
    tags.Tags.erase(others.begin(), others.end());
    return pictures;
}

// Another program may have added pictures since the user's program read the file. Then the removed numbers
// are no longer right, so pictures that stay are recognised by their contents.
static NTag MergePictures(const NTag &old, NTag changed, const XStrList &removed)
{
    XStrList replaced;
    for (const XStr &name : removed)
        if (IsAlbumArtName(name))
            replaced.Add(NumberedAlbumArtName(name));
    const auto stays = [&changed](const STInternalTag &picture) {
        return std::ranges::find(changed.Tags, picture.Data, &STInternalTag::Data) != changed.Tags.end();
    };
    // Counts how many old pictures may still go. Example: the file has A, X and B, where X was
    // added meanwhile, and the user replaces numbers 1 and 2 by A and B. Then left is 2 - 2 = 0,
    // so X stays although it now has number 2.
    int64_t left = static_cast<int64_t>(replaced.Count()) - std::ranges::count_if(old.Tags, stays);
    XStr type, description;
    if (!changed.Tags.empty())
        SplitAlbumArtName(changed.Tags[0].Name, type, description);
    // This looks at the first picture only, so it relies on PutCoverFirst having run in
    // MergeFileTags.
    if (replaced.IsEmpty() && !changed.Tags.empty() && CoverPriority(type) > 0) {
        replaced.Add(L"_albumart_1");   // a new cover replaces the old one
        left = 1;
    }
    NTag merged;
    std::optional<ptrdiff_t> place;
    for (const STInternalTag &picture : old.Tags) {
        const bool goes = !stays(picture) && left > 0 && replaced.Find(picture.Name);
        left -= goes;
        // A picture that goes or comes again in changed is left out here, and the first such
        // picture sets the place of the new ones. With old pictures A and B and a new cover C, A
        // goes, place is 0 and the result is C, B. If nothing is left out, the new pictures follow
        // the old ones.
        if (!goes && !stays(picture))
            merged.Tags.push_back(picture);
        else if (!place)
            place = std::ssize(merged.Tags);
    }
    merged.Tags.insert(merged.Tags.begin() + place.value_or(std::ssize(merged.Tags)),
                       std::move_iterator(changed.Tags.begin()), std::move_iterator(changed.Tags.end()));
    return merged;
}

bool MergeFileTags(std::wstring_view path, NTag changes, const MP4TagOptions &options,
                   const STNStdReport &report, const XStrList &removed)
{
    changes.RemoveInternal(NTag::KeepAlbumArt);
    NTag pictures = TakePictures(changes);
    PutCoverFirst(pictures);
    for (STInternalTag &element : changes.Tags)
        element.Name = FieldOfCommonName(element.Name, CommonNames::Synonyms);
    // Without any change the file isn't even opened, and that counts as success.
    if (changes.Tags.empty() && pictures.Tags.empty() && removed.IsEmpty())
        return true;
    // The callback gets a copy of the tags, because ChangeTags still compares the old ones with
    // the result. It moves from pictures and changes, so it can run only once.
    return ChangeTags(path, options, report, false, [&](NTag tags) {
        NTag merged = MergePictures(TakePictures(tags), std::move(pictures), removed);
        for (const XStr &name : removed)
            tags.TakeValue(FieldOfCommonName(name, CommonNames::Synonyms));
        // Merging after the removal lets a field that is both removed and changed end up with its
        // new value.
        tags.MergeMoveFrom(changes, true);
        std::ranges::move(merged.Tags, std::back_inserter(tags.Tags));
        return tags;
    });
}

static NTag TagsForPlaying(const NTag &tags)
{
    NTag kept;
    for (const wchar_t *name : {L"iTunSMPB", L"Encoding Tool"})
        if (const STInternalTag *element = tags.Find(name))
            kept.Tags.push_back(*element);
    return kept;
}

bool DeleteATag(std::wstring_view path, const XStrList &names, const MP4TagOptions &options,
                const STNStdReport &report)
{
    // Stripping also works on damaged tags and drops unknown items, whereas deleting by name fails
    // if the tags are damaged.
    if (names.IsEmpty())
        return ChangeTags(path, options, report, true, TagsForPlaying);
    return MergeFileTags(path, {}, options, report, names);
}
