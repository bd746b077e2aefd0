#include "tags/mp4/tag_writer.h"

#include "core/files/files.h"
#include "tags/artwork.h"
#include "tags/common_names.h"
#include "tags/mp4/items.h"
#include "tags/mp4/moov_update.h"
#include "tags/mp4/mp4file.h"

#include <utility>

using namespace lib4pm;

static MultiValues MultiValuesOf(const MP4TagOptions &options)
{
    return options.MultiTagHandling <= 2 ? static_cast<MultiValues>(options.MultiTagHandling)
                                         : MultiValues::SeparateItems;
}

static uint64_t PaddingOf(const MP4TagOptions &options)
{
    // 0 chooses a size that suits the file.
    constexpr uint64_t sizes[] = {2048, 0, 1024, 4096, 8192, 16384, 32768, 65536};
    return options.Padding < std::size(sizes) ? sizes[options.Padding] : sizes[0];
}

static void UpdateUdta(XFile &file, ByteView udta, const MP4TagOptions &options)
{
    const auto writeBeforeMedia = [&] { UpdateUdtaWithRelocation(file, udta, PaddingOf(options)); };
    const auto writeAfterMedia = [&] { UpdateUdtaInPlace(file, udta); };
    try {
        options.FileOrder == 0 ? writeBeforeMedia() : writeAfterMedia();
        return;
    } catch (const exception_cannot_relocate &) {
        // Try the other way.
    }
    try {
        options.FileOrder == 0 ? writeAfterMedia() : writeBeforeMedia();
    } catch (const exception_cannot_relocate &) {
        throw exception("Cannot tag this file");
    }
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
        const XMem udta = extract_udta(reader);
        ItemList old = ReadUdata(udta, MultiValuesOf(options), report);
        if (strip)
            old.Unknown.clear();
        else if (old.Damaged)
            throw exception("iTunes Tag is Corrupt");
        NTag tags = makeTags(old.Tags);
        StdReportDebug(L"Writing ID Tags to m4a:" + tags.ToDebugText(), report, "WriteTheseTags");
        const TagEdit edit{old.Tags, tags};
        const XMem others = CollectOtherUdtaChildren(udta, !strip, edit);
        for (const XStr &field : old.FieldsInPlace)
            if (edit.Keeps(field))
                tags.RemoveByName(field);
        UpdateUdta(file, BuildUdta(tags, old, others, MultiValuesOf(options)), options);
        return true;
    } catch (const std::exception &error) {
        StdReportError(L"Tag write failure: " + XStr::FromUTF8(error.what()), report, "WriteTheseTags");
        return false;
    }
}

NTag ReadTags(file_reader &reader, const MP4TagOptions &options, const STNStdReport &report,
              XStrList *unknownTexts)
{
    ItemList items = ReadUdata(extract_udta(reader), MultiValuesOf(options), report);
    if (unknownTexts)
        *unknownTexts = std::move(items.UnknownTexts);
    return std::move(items.Tags);
}

bool WriteTheseTags(const NTag &tags, std::wstring_view path, const MP4TagOptions &options,
                    const STNStdReport &report)
{
    return ChangeTags(path, options, report, false, [&](const NTag &) { return tags; });
}

// The pictures of MP4 files have a number but no type or description. A new picture replaces the old one with
// the same number. Players show the first one, so the cover takes its place.
static void NumberPictures(NTag &tags)
{
    const STInternalTag *const cover = FindCover(tags);
    for (auto element = tags.Tags.begin(); cover && &*element != cover; ++element)
        if (IsAlbumArtName(element->Name))
            std::swap(element->Data, tags.Tags[cover - tags.Tags.data()].Data);
    for (STInternalTag &element : tags.Tags)
        if (IsAlbumArtName(element.Name))
            element.Name = NumberedAlbumArtName(element.Name);
}

bool MergeFileTags(std::wstring_view path, NTag changes, const MP4TagOptions &options,
                   const STNStdReport &report, const XStrList &removed)
{
    changes.RemoveInternal(NTag::KeepAlbumArt);
    NumberPictures(changes);
    for (STInternalTag &element : changes.Tags)
        element.Name = FieldOfCommonName(element.Name, CommonNames::Synonyms);
    if (changes.Tags.empty() && removed.IsEmpty())
        return true;
    return ChangeTags(path, options, report, false, [&](NTag tags) {
        for (const XStr &name : removed)
            tags.TakeValue(FieldOfCommonName(name, CommonNames::Synonyms));
        tags.MergeMoveFrom(changes, true);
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
    if (names.IsEmpty())
        return ChangeTags(path, options, report, true, TagsForPlaying);
    return MergeFileTags(path, {}, options, report, names);
}
