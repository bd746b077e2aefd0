#include "tags/id3/id3v2.h"

#include "core/files/read_errors.h"
#include "tags/artist_names.h"
#include "tags/id3/field_table.h"

#include <algorithm>
#include <ranges>
#include <set>

using namespace id3parser;

namespace
{

constexpr uint32_t PictureId = frameId("APIC"), CDTOCId = frameId("MCDI");

int PictureType(const XStr &typeText)
{
    return typeText.IsEmpty() || typeText.Equals(L"Undefined", true) ? 0 : AlbumArtTypeFromName(typeText);
}

// Where the container's name of a field is not that of the tag.
XStr FieldName(const XStr &elementName)
{
    if (elementName.Equals(L"content group description", true))
        return L"Style";
    if (elementName.Equals(L"iTunNORM", true))
        return L"Comment iTunNORM";
    return elementName;
}

// The values as the container has them: in one text.
XStr ToElementValue(const XStr &field, const std::vector<XStr> &values)
{
    XStr text = id3fields::Join(values, L"\r");
    if (field.StartsWith(L"artist", true) || field.StartsWith(L"album artist", true))
        RestoreSlashNames(text);
    return text;
}

void ReadPictures(const tag &parsed, NTag &tag)
{
    int number = 0;
    for (const frame &frame : parsed.frames) {
        const auto picture = frame.id == PictureId ? pictureInfo(frame) : std::nullopt;
        if (!picture)
            continue;
        const XStr type = picture->type == 0 ? XStr(L"Undefined") : AlbumArtTypeSuffix(picture->type).Mid(2);
        tag.AddBytes(MakeAlbumArtName(++number, type, picture->description), picture->data.data(),
                     picture->data.size());
    }
}

void MergePictures(tag &parsed, const NTag &tag)
{
    std::set<int> types;
    std::vector<frame> pictures;
    for (const STInternalTag &element : tag.Tags) {
        if (!IsAlbumArtName(element.Name))
            continue;
        XStr typeText, description;
        SplitAlbumArtName(element.Name, typeText, description);
        const int type = PictureType(typeText);
        types.insert(type);
        if (!element.Data.empty())
            pictures.push_back(makePicture({type, description, element.Data}));
    }
    std::erase_if(parsed.frames, [&types](const frame &frame) {
        const auto picture = frame.id == PictureId ? pictureInfo(frame) : std::nullopt;
        return picture && types.contains(picture->type);
    });
    std::ranges::move(pictures, std::back_inserter(parsed.frames));
}

void MergeCDTOC(tag &parsed, const NTag &tag)
{
    const STInternalTag *cdtoc = tag.Find(L"_cdtoc");
    if (!cdtoc)
        return;
    removeFrames(parsed, CDTOCId);
    if (!cdtoc->Data.empty())
        parsed.frames.push_back({CDTOCId, cdtoc->Data});
}

// Answers whether there was one.
bool RemovePicture(tag &parsed, const XStr &name)
{
    XStr typeText, description;
    SplitAlbumArtName(name, typeText, description);
    return std::erase_if(parsed.frames, [&](const frame &frame) {
               const auto picture = frame.id == PictureId ? pictureInfo(frame) : std::nullopt;
               return picture && picture->type == PictureType(typeText) &&
                      (description.IsEmpty() || picture->description == description);
           }) > 0;
}

}   // namespace

void TagID3v2::SetOption(std::wstring_view name)
{
    if (name == L"ID3v2EncodeUni")
        fieldOptions_.Encoding = textEncoding::UTF16;
    else if (name == L"ID3v2EncodeUTF8")
        fieldOptions_.Encoding = textEncoding::UTF8;
    else if (name == L"ID3v2WriteV24")
        writeV24_ = true;
    else if (name == L"WriteFullDateInYearTag")
        fullDate_ = true;
    else if (name == L"WriteStrictYearDate")
        fieldOptions_.StrictYear = true;
    else if (name == L"TPE2Orchestra")
        fieldOptions_.OrchestraInTPE2 = true;
    else if (name == L"TIT1Style")
        fieldOptions_.StyleInTIT1 = true;
}

int64_t TagID3v2::GetTagSize()
{
    uint8_t header[10];
    if (!ReadAt(position_, header, sizeof header))
        return 0;
    const auto size = static_cast<int64_t>(tagSize(header));
    return size <= FileSize() - position_ ? size : 0;
}

bool TagID3v2::LoadTag(XMem &bytes)
{
    const int64_t behind = FileSize() - position_;
    if (behind < 0)
        return false;
    const ReadErrorWatch watch;
    int64_t size = GetTagSize();
    if (watch.SawError())
        return false;
    if (Alignment == 2 && size % 2 == 1 && size < behind)
        size++;
    // To move hours of audio for a few kilobytes takes longer than they are worth.
    mostFree_ = static_cast<size_t>(behind - size) / 100;
    bytes.resize(size);
    return ReadAt(position_, bytes.data(), bytes.size());
}

bool TagID3v2::Read(NTag &tag, bool addTagVersion)
{
    XMem bytes;
    const bool readable = LoadTag(bytes);
    return ReadFrom(bytes, tag, addTagVersion) && readable;
}

bool TagID3v2::Change(const NTag &tag, const XStrList &removed)
{
    XMem bytes;
    if (!LoadTag(bytes))
        return false;
    const int64_t oldSize = std::ssize(bytes);
    return ChangeIn(bytes, tag, removed) && Replace(position_, oldSize, bytes);
}

bool TagID3v2::Remove()
{
    XMem bytes;
    return LoadTag(bytes) && Replace(position_, std::ssize(bytes), {});
}

bool TagID3v2::ReadFrom(std::span<const uint8_t> bytes, NTag &tag, bool addTagVersion) const
{
    tag.Tags.clear();
    if (tagSize(bytes) == 0)
        return true;
    id3parser::tag parsed;
    try {
        parsed = parseTag(bytes);
    } catch (const parseError &) {
        return false;
    }
    if (addTagVersion)
        tag.Add(L"TagVersion", L"ID3v2." + XStr::FromInt64(parsed.version));
    for (const auto &[name, values] : ReadFields(parsed.frames, parsed.version, fieldOptions_))
        if (!name.StartsWith(L"_"))
            tag.Add(name, ToElementValue(name, values));
    ReadPictures(parsed, tag);
    const auto cdtoc = std::ranges::find(parsed.frames, CDTOCId, &frame::id);
    if (cdtoc != parsed.frames.end())
        tag.AddData(L"_cdtoc", cdtoc->data);
    return true;
}

bool TagID3v2::ChangeIn(XMem &bytes, const NTag &tag, const XStrList &removed) const
try {
    id3parser::tag parsed;
    parsed.version = writeV24_ ? 4 : 3;
    if (tagSize(bytes) != 0)
        parsed = parseTag(bytes);
    // Padding that the tag has already is no reason to move the audio, either.
    const size_t oldPadding =
        std::ranges::find_if(bytes | std::views::reverse, std::identity()) - bytes.rbegin();
    if (!RemoveFieldsFrom(parsed, removed) && tag.Tags.empty())
        return true;
    MergeFields(parsed, tag);
    MergePictures(parsed, tag);
    MergeCDTOC(parsed, tag);
    sortPictures(parsed);
    const space room = {bytes.size(), oldPadding + std::max(mostFree_, MaxPadding), MaxPadding, Alignment};
    bytes = parsed.frames.empty() && parsed.rest.empty() ? XMem() : writeTag(parsed, room);
    return true;
} catch (const parseError &) {   // a version that nobody knows is not overwritten
    return false;
} catch (const writeError &) {
    return false;
}

std::vector<XStr> TagID3v2::ToFieldValues(const STInternalTag &element) const
{
    const int64_t year = element.Value.ToInt64();
    if (element.Name.Equals(L"Year", true) && !fullDate_ && !fieldOptions_.StrictYear && year != 0)
        return {XStr::FromInt64(year)};
    if (IsSingleValueTagField(element.Name))
        return {element.Value};
    const XStrList values(element.Value, L"\r");
    return {values.begin(), values.end()};
}

void TagID3v2::MergeFields(tag &parsed, const NTag &tag) const
{
    ID3FieldMap fields = ReadFields(parsed.frames, parsed.version, fieldOptions_);
    for (const STInternalTag &element : tag.Tags) {
        if (element.Name.StartsWith(L"_"))
            continue;
        const XStr name = FieldName(element.Name);
        const auto stored = fields.find(name);
        if (stored != fields.end() && ToElementValue(name, stored->second) == element.Value)
            continue;   // a full date stays one, whatever the options say of new ones
        if (element.Value.IsEmpty())
            fields.erase(name);
        else
            fields[name] = ToFieldValues(element);
    }
    if (tag.Contains(L"Comments") && fields.contains(L"Comments")) {
        const auto comments = fields.extract(XStr(L"Comments"));
        std::vector<XStr> &own = fields[L"Comment"];
        for (const XStr &comment : comments.mapped())
            if (std::ranges::find(own, comment) == own.end())
                own.push_back(comment);
    }
    WriteFields(parsed, fields, fieldOptions_);
}

bool TagID3v2::RemoveFieldsFrom(tag &parsed, const XStrList &names) const
{
    bool removed = false;
    ID3FieldMap fields = ReadFields(parsed.frames, parsed.version, fieldOptions_);
    for (const XStr &name : names) {
        if (IsAlbumArtName(name))
            removed |= RemovePicture(parsed, name);
        else if (name.Equals(L"_cdtoc", true))
            removed |= removeFrames(parsed, CDTOCId);
        else
            removed |= fields.erase(FieldName(name)) > 0;
    }
    if (removed)
        WriteFields(parsed, fields, fieldOptions_);
    return removed;
}

bool ID3v2OptionOverrides::Set(std::wstring_view name, int64_t value)
{
    const Mode mode = value < 1 ? Off : On;
    if (name == L"TPE2OptionOverride")
        TPE2 = mode;
    else if (name == L"TIT1OptionOverride")
        TIT1 = mode;
    else
        return false;
    return true;
}

void ID3v2OptionOverrides::Apply(TagID3v2 &tag) const
{
    if (TPE2 == On)
        tag.SetOption(L"TPE2Orchestra");
    if (TIT1 == On)
        tag.SetOption(L"TIT1Style");
}
