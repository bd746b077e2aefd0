#include "tags/matroska/matroska_tags.h"

#include "core/files/files.h"
#include "tags/matroska/pictures.h"
#include "tags/matroska/tag_record.h"

#include <algorithm>

using namespace Matroska;

namespace
{

// The engine has "3/12" where the file has two tags.
struct NumberTag {
    const wchar_t *Name;
    const wchar_t *Number;
    const wchar_t *Total;
};
constexpr NumberTag NumberTagTriples[] = {{L"track", L"TRACK_NUMBER", L"TOTAL_TRACKS"},
                                          {L"disc", L"DISC_NUMBER", L"TOTAL_DISCS"}};

// Every other internal name is the engine's in upper case.
constexpr std::pair<const wchar_t *, const wchar_t *> SpecialNamePairs[] = {
    {L"date", L"DATE_RECORDED"}, {L"release date", L"DATE_RELEASED"}, {L"album artist", L"ALBUM_ARTIST"}};

const NumberTag *FindNumberTag(const XStr &name)
{
    const auto found = std::ranges::find_if(
        NumberTagTriples, [&](const NumberTag &row) { return name.Equals(row.Name, true); });
    return found == std::end(NumberTagTriples) ? nullptr : found;
}

XStr InternalName(const XStr &name)
{
    for (const auto &[engineName, internalName] : SpecialNamePairs)
        if (name.Equals(engineName, true))
            return internalName;
    return name.Upper();
}

XStr EngineName(const XStr &name)
{
    for (const auto &[engineName, internalName] : SpecialNamePairs)
        if (name == internalName)
            return engineName;
    return name;
}

XStrList ValuesOf(const TagRecord &record, const XStr &internalName)
{
    XStrList values;
    if (const auto found = record.GlobalTags.find(internalName); found != record.GlobalTags.end())
        for (const SimpleTagRecord &simpleTag : found->second)
            values.Add(simpleTag.Value);
    return values;
}

void AddFields(TagRecord record, NTag &tag)
{
    for (const NumberTag &row : NumberTagTriples) {
        const XStrList numbers = ValuesOf(record, row.Number), totals = ValuesOf(record, row.Total);
        if (!numbers.IsEmpty())
            tag.Add(row.Name, totals.IsEmpty() ? numbers[0] : numbers[0] + L"/" + totals[0]);
        record.GlobalTags.erase(row.Number);
        record.GlobalTags.erase(row.Total);
    }
    for (const auto &[name, simpleTags] : record.GlobalTags) {
        XStrList values = ValuesOf(record, name);
        values.RemoveAll(L"");
        if (!name.IsEmpty() && !values.IsEmpty())
            tag.Add(EngineName(name), values.Join(L"\r"));
    }
}

// SimpleTags whose values stay keep their languages and whatever else they hold.
void SetValues(TagRecord &record, const XStr &internalName, const XStrList &values)
{
    if (ValuesOf(record, internalName) == values)
        return;
    record.GlobalTags.erase(internalName);
    for (const XStr &value : values)
        record.GlobalTags[internalName].push_back(MakeSimpleTagRecord(internalName, value));
}

// Other programs write a field under its plain name, DATE for DATE_RECORDED. Left there, it would hide the
// new value.
void SetField(TagRecord &record, const XStr &name, const XStr &value)
{
    const XStrList values = value.IsEmpty() ? XStrList() : XStrList(value, L"\r");
    if (!values.IsEmpty() && ValuesOf(record, name.Upper()) == values)
        return;
    record.GlobalTags.erase(name.Upper());
    if (const NumberTag *const row = FindNumberTag(name)) {
        const size_t slash = value.Text().find(L'/');
        const XStr number = value.Text().substr(0, slash);
        const XStr total = slash == std::wstring::npos ? L"" : value.Text().substr(slash + 1);
        SetValues(record, row->Number, value.IsEmpty() ? XStrList() : XStrList{number.c_str()});
        SetValues(record, row->Total, total.IsEmpty() ? XStrList() : XStrList{total.c_str()});
    } else {
        SetValues(record, InternalName(name), values);
    }
}

bool writeTagsInternal(const XStr &path, const STNStdReport &report,
                       const std::function<void(const Segment &, TagRecord &, Replacements &)> &update)
try {
    XFile file;
    if (!file.OpenUpdateMedia(path)) {
        StdReportError(L"Couldn't write tags to file: " + GetLastErrorText(), report, "writeTagsInternal");
        return false;
    }
    const Segment segment(file, Segment::Purpose::Update);
    const TagRecord old = ReadTagRecord(segment);
    TagRecord record = old;
    Replacements replacements;
    update(segment, record, replacements);
    if (record != old)
        replacements[Id::Tags] = SerializeTagRecord(record);
    UpdateSegment(file, segment, replacements);
    return true;
} catch (const std::exception &error) {
    StdReportError(L"Couldn't update Matroska tags: " + XStr::FromUTF8(error.what()), report,
                   "writeTagsInternal");
    return false;
}

}   // namespace

bool MatroskaTags::Read(const XStr &path, NTag &tag, const STNStdReport &report)
try {
    tag = {};
    XFile file;
    if (!file.OpenReadMedia(path)) {
        StdReportError(L"Couldn't read tags from file: " + GetLastErrorText(), report, "Read");
        return false;
    }
    const Segment segment(file, Segment::Purpose::Read);
    AddFields(ReadTagRecord(segment), tag);
    ReadPictures(segment, tag);
    return true;
} catch (const std::exception &error) {
    StdReportError(L"Couldn't parse Matroska tags: " + XStr::FromUTF8(error.what()), report, "Read");
    return false;
}

bool MatroskaTags::Write(const XStr &path, const NTag &tag, const STNStdReport &report,
                         const XStrList &removed)
{
    return writeTagsInternal(
        path, report, [&](const Segment &segment, TagRecord &record, Replacements &replacements) {
            for (const XStr &name : removed)
                SetField(record, name, {});
            for (const STInternalTag &field : tag.Tags) {
                const bool isEmptyNumber = field.Value.IsEmpty() && FindNumberTag(field.Name);
                if (!field.Name.IsEmpty() && !field.Name.StartsWith(L"_") && !isEmptyNumber)
                    SetField(record, field.Name, field.Value);
            }
            if (tag.FindAlbumArt(1))
                ReplacePictures(segment, tag, removed, replacements);
            else if (!removed.IsEmpty())
                RemovePictures(segment, removed, replacements);
        });
}

bool MatroskaTags::Delete(const XStr &path, const XStrList &names, const STNStdReport &report)
{
    return writeTagsInternal(path, report,
                             [&names](const Segment &segment, TagRecord &record, Replacements &replacements) {
                                 if (names.IsEmpty())
                                     record.GlobalTags.clear();
                                 for (const XStr &name : names)
                                     SetField(record, name, {});
                                 RemovePictures(segment, names, replacements);
                             });
}
