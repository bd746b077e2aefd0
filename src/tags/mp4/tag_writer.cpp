#include "tags/mp4/tag_writer.h"

#include "core/files.h"
#include "tags/mp4/items.h"
#include "tags/mp4/moov_update.h"
#include "tags/mp4/mp4file.h"

using namespace lib4pm;

static MultiValues MultiValuesOf(const MP4TagOptions &options)
{
    return options.MultiTagHandling <= 2 ? static_cast<MultiValues>(options.MultiTagHandling)
                                         : MultiValues::SeparateItems;
}

static uint64_t PaddingOf(const MP4TagOptions &options)
{
    constexpr uint64_t Sizes[] = {2048, 0, 1024, 4096, 8192, 16384, 32768, 65536};   // 0: by the file's size
    return options.Padding < std::size(Sizes) ? Sizes[options.Padding] : Sizes[0];
}

static void UpdateUdta(XFile &file, ByteView udta, const MP4TagOptions &options)
{
    const auto inFront = [&] { UpdateUdtaWithRelocation(file, udta, PaddingOf(options)); };
    const auto behind = [&] { UpdateUdtaInPlace(file, udta); };
    try {
        options.FileOrder == 0 ? inFront() : behind();
        return;
    } catch (const exception_cannot_relocate &) {
        // The other way may suit this file.
    }
    try {
        options.FileOrder == 0 ? behind() : inFront();
    } catch (const exception_cannot_relocate &) {
        throw exception("Cannot tag this file");
    }
}

static void Rewrite(const NTag &tags, std::wstring_view path, const MP4TagOptions &options,
                    const STNStdReport &report, bool strip)
{
    XFile file;
    if (!file.OpenUpdateMedia(path))
        throw exception(FormatOpenFileError(path).ToUTF8());
    xfile_reader reader(file);
    const XMem udta = extract_udta(reader);
    const MultiValues multiValues = MultiValuesOf(options);
    ItemList old = ReadUdata(udta, multiValues, report);
    if (strip)
        old.Unknown.clear();
    else if (old.Damaged)
        throw exception("iTunes Tag is Corrupt");
    UpdateUdta(file, BuildUdta(tags, old, CollectOtherUdtaChildren(udta), multiValues), options);
}

bool ReadFileTags(NTag &tags, std::wstring_view path, const MP4TagOptions &options)
{
    try {
        XFile file;
        if (!file.OpenReadMedia(path))
            return false;
        xfile_reader reader(file);
        tags = ReadUdata(extract_udta(reader), MultiValuesOf(options)).Tags;
        return true;
    } catch (const std::exception &) {
        return false;
    }
}

bool WriteTheseTags(const NTag &tags, std::wstring_view path, const MP4TagOptions &options,
                    const STNStdReport &report, bool strip)
{
    StdReportDebug(L"Writing ID Tags to m4a:" + tags.ToDebugText(), report, "WriteTheseTags");
    try {
        Rewrite(tags, path, options, report, strip);
        return true;
    } catch (const std::exception &error) {
        StdReportError(L"Tag write failure: " + XStr::FromUTF8(error.what()), report, "WriteTheseTags");
        return false;
    }
}

// Pictures of an MP4 file have a number, but neither type nor description: a new one replaces the old one of
// its number.
static void NumberPictures(NTag &tags)
{
    constexpr std::wstring_view Prefix = L"_albumart_";
    for (STInternalTag &element : tags.Tags)
        if (element.Name.StartsWith(Prefix, true))
            element.Name = element.Name.Text().substr(0, element.Name.Text().find(L'_', Prefix.size()));
}

bool WriteTagBlob(std::wstring_view path, const XMem &blob, const MP4TagOptions &options,
                  const STNStdReport &report)
{
    if (path.empty() || blob.empty())
        return false;
    NTag changes, tags;
    changes.FromRaw(blob);
    changes.RemoveInternal(NTag::KeepAlbumArt);
    if (changes.Tags.empty())
        return true;
    if (!ReadFileTags(tags, path, options))
        return false;
    NumberPictures(changes);
    tags.MergeFrom(changes, true);
    return WriteTheseTags(tags, path, options, report);
}

bool DeleteATag(std::wstring_view path, const XStrList &names, const MP4TagOptions &options)
{
    NTag tags;
    if (!ReadFileTags(tags, path, options))
        return false;
    if (!names.IsEmpty()) {
        for (const XStr &name : names)
            tags.TakeValue(name);
        return WriteTheseTags(tags, path, options, {});
    }
    NTag kept;
    for (const wchar_t *name : {L"iTunSMPB", L"Encoding Tool"})
        if (const STInternalTag *element = tags.Find(name))
            kept.Tags.push_back(*element);
    return WriteTheseTags(kept, path, options, {}, true);
}
