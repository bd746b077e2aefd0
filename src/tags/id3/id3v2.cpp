#include "tags/id3/id3v2.h"

#include "core/files/read_errors.h"
#include "core/text/text_tools.h"
#include "tags/artwork.h"
#include "tags/common_names.h"
#include "tags/id3/field_table.h"
#include "tags/id3/further_frames.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <functional>
#include <set>
#include <stdexcept>

using namespace id3parser;

namespace
{

constexpr size_t FooterSize = 10;
constexpr uint8_t HasFooter = 0x10;   // flag in the header
constexpr uint32_t PictureId = frameId("APIC"), CDTOCId = frameId("MCDI");

// The volume adjustment of a popular player, which other formats store as a field.
constexpr wchar_t VolumeElement[] = L"iTunNORM", VolumeField[] = L"Comment iTunNORM";

XStr FieldName(const XStr &elementName)
{
    return elementName.Equals(VolumeElement, true) ? VolumeField
                                                   : FieldOfCommonName(elementName, CommonNames::Synonyms);
}

// ID3v2 has frames for the publisher and the medium, which are read as other fields. In a new tag, an author
// is the artist.
XStr RelatedField(const XStr &name, bool isNewTag)
{
    return name.Equals(L"Publisher", true) ? L"Label"
           : name.Equals(L"Media", true)   ? L"Source"
           : isNewTag                      ? FieldOfCommonName(name)
                                           : name;
}

// Removes a field, and its total if that has a frame of its own. Returns whether there was one.
bool EraseField(ID3FieldMap &fields, const XStr &name)
{
    return std::erase_if(fields, [&name](const auto &field) {
               return field.first.Equals(name, true) || FieldWithTotal(field.first).Equals(name, true);
           }) > 0;
}

// Joins the values into one text, as NTag stores them.
XStr ToElementValue(std::vector<XStr> values)
{
    if (values.size() > 1)
        std::ranges::for_each(values, UseLineFeeds);
    return id3fields::Join(values, L"\r");
}

void ReadPictures(const tag &parsed, NTag &result)
{
    int number = 0;
    for (const frame &item : parsed.frames) {
        const auto info = item.id == PictureId ? pictureInfo(item) : std::nullopt;
        if (!info)
            continue;
        const XStr type =
            info->type == 0 ? XStr(UndefinedPictureType) : AlbumArtTypeSuffix(info->type).Mid(2);
        result.AddBytes(MakeAlbumArtName(++number, type, info->description), info->data.data(),
                        info->data.size());
    }
}

// oldFrames are the frames before the edit. They may contain picture properties that NTag doesn't store.
void MergePictures(tag &parsed, const NTag &changes, std::span<const frame> oldFrames)
{
    const auto toFrame = [oldFrames](const picture &given) {
        const auto old = std::ranges::find_if(oldFrames, [&given](const frame &item) {
            const auto info = item.id == PictureId ? pictureInfo(item) : std::nullopt;
            return info && info->type == given.type && info->description == given.description &&
                   std::ranges::equal(info->data, given.data);
        });
        return old == oldFrames.end() ? makePicture(given) : *old;
    };
    std::set<int> types;
    std::vector<frame> pictures;
    for (const STInternalTag &element : changes.Tags) {
        if (!IsAlbumArtName(element.Name))
            continue;
        XStr typeText, description;
        SplitAlbumArtName(element.Name, typeText, description);
        const int type = PictureTypeNumber(typeText);
        types.insert(type);
        if (!element.Data.empty())
            pictures.push_back(toFrame({type, description, element.Data}));
    }
    std::erase_if(parsed.frames, [&types](const frame &item) {
        const auto info = item.id == PictureId ? pictureInfo(item) : std::nullopt;
        return info && types.contains(info->type);
    });
    std::ranges::move(pictures, std::back_inserter(parsed.frames));
}

void MergeCDTOC(tag &parsed, const NTag &changes)
{
    const STInternalTag *cdtoc = changes.Find(L"_cdtoc");
    if (!cdtoc)
        return;
    removeFrames(parsed, CDTOCId);
    if (!cdtoc->Data.empty())
        parsed.frames.push_back({CDTOCId, cdtoc->Data});
}

// Returns whether there was one.
bool RemovePicture(tag &parsed, const XStr &name)
{
    XStr typeText, description;
    SplitAlbumArtName(name, typeText, description);
    return std::erase_if(parsed.frames, [&](const frame &item) {
               const auto info = item.id == PictureId ? pictureInfo(item) : std::nullopt;
               return info && info->type == PictureTypeNumber(typeText) &&
                      (description.IsEmpty() || info->description == description);
           }) > 0;
}

// Returns whether the bytes start a format that may follow an ID3v2 tag.
bool StartsAudio(std::span<const uint8_t> bytes)
{
    constexpr std::string_view signatures[] = {"ID3",
                                               "ADIF",
                                               "TTA1",
                                               "TTA2",
                                               "tBaK",
                                               "MAC ",
                                               "wvpk",
                                               "DSD ",
                                               "MP+",
                                               "MPCK",
                                               "fLaC",
                                               "DTSHDHDR",
                                               "\x7F\xFE\x80\x01"};
    const std::string_view text = AsText({std::ranges::find_if(bytes, std::identity()), bytes.end()});
    return std::ranges::any_of(signatures, [text](auto start) { return text.starts_with(start); }) ||
           (text.size() >= 2 && text[0] == '\xFF' && (text[1] & 0xE0) == 0xE0);   // MPEG audio frame
}

}   // namespace

XStr TagID3v2::FieldOfName(const XStr &name)
{
    return RelatedField(FieldName(name), false);
}

void TagID3v2::SetOption(std::wstring_view name)
{
    if (name == L"ID3v2EncodeUni")
        fieldOptions_.Encoding = textEncoding::UTF16;
    else if (name == L"ID3v2EncodeUTF8")
        fieldOptions_.Encoding = textEncoding::UTF8;
    else if (name == L"ID3v2WriteV24")
        writeV24_ = true;
    else if (name == L"WriteFullDateInYearTag")
        fieldOptions_.WholeDateInYear = true;
    else if (name == L"WriteStrictYearDate")
        fieldOptions_.StrictYear = true;
    else if (name == L"TPE2Orchestra")
        fieldOptions_.OrchestraInTPE2 = true;
    else if (name == L"TIT1Style")
        fieldOptions_.StyleInTIT1 = true;
}

int64_t TagID3v2::ClaimedSize()
{
    uint8_t header[10];
    return ReadAt(position_, header, sizeof header) ? static_cast<int64_t>(tagSize(header)) : 0;
}

// The footer of such a tag repeats the header, with another signature.
int64_t TagID3v2::FindAtEnd(int64_t bytesAfterTag)
{
    uint8_t footer[FooterSize];
    const int64_t end = FileSize() - bytesAfterTag;
    if (end < 2 * std::ssize(footer) || !ReadAt(end - std::ssize(footer), footer, sizeof footer) ||
        !AsText(footer).starts_with("3DI") || !(footer[5] & HasFooter))
        return 0;
    std::ranges::copy(std::string_view("ID3"), footer);
    const auto size = static_cast<int64_t>(tagSize(footer));
    uint8_t header[FooterSize];
    if (size == 0 || size > end || !ReadAt(end - size, header, sizeof header) ||
        !std::ranges::equal(header, footer))
        return 0;
    position_ = end - size;
    isAtEnd_ = true;
    return size;
}

void TagID3v2::MoveToStart()
{
    XMem bytes(ClaimedSize());
    if (!ReadAt(position_, bytes.data(), bytes.size()) || !Replace(position_, std::ssize(bytes), {}))
        throw std::runtime_error("The ID3v2 tag could not be read.");
    bytes.resize(bytes.size() - FooterSize);
    bytes[5] &= ~HasFooter;
    position_ = 0;
    isAtEnd_ = false;
    if (!Replace(position_, 0, bytes))
        throw std::runtime_error("The ID3v2 tag could not be moved.");
}

int64_t TagID3v2::GetTagSize()
{
    const int64_t claimed = ClaimedSize(), available = FileSize() - position_;
    const bool isStream = available <= 0;   // of unknown size
    if (claimed == 0 || isStream || (claimed < available && StartsAudioAt(position_ + claimed)))
        return claimed;
    XMem bytes;
    if (LoadTag(bytes) && isEndKnown_)
        return std::ssize(bytes);
    return claimed <= available ? claimed : 0;
}

bool TagID3v2::StartsAudioAt(int64_t position)
{
    uint8_t bytes[4096];
    const int64_t length = std::clamp<int64_t>(FileSize() - position, 0, sizeof bytes);
    return ReadAt(position, bytes, length) && StartsAudio(std::span(bytes).first(length));
}

bool TagID3v2::LoadUpToAudio(XMem &bytes, int64_t available)
{
    constexpr int64_t maxHiddenBytes = 16 << 20;   // frames after the end stated in the header
    XMem found(std::min(available, std::ssize(bytes) + maxHiddenBytes));
    if (!ReadAt(position_, found.data(), found.size()))
        return false;
    for (const size_t end : endsOfFrames(found)) {
        if (end == 0 || !StartsAudio(std::span(found).subspan(end)))
            continue;
        found.resize(end);
        setTagSize(found);
        bytes = std::move(found);
        return true;
    }
    return false;
}

bool TagID3v2::LoadTag(XMem &bytes)
{
    const int64_t available = FileSize() - position_;
    if (available < 0)
        return false;
    const ReadErrorWatch watch;
    const int64_t claimed = ClaimedSize();
    if (watch.SawError() || (claimed > 0 && available == 0))
        return false;
    bytes.resize(std::min(claimed, available));
    if (!ReadAt(position_, bytes.data(), bytes.size()))
        return false;
    isEndKnown_ = claimed == 0 || isAtEnd_ || std::ranges::count(endsOfFrames(bytes), claimed) > 0;
    // A single wrong byte in the header can make the tag appear to include audio, or the whole file.
    if (!isEndKnown_)
        isEndKnown_ = LoadUpToAudio(bytes, available);
    // The damaged size may also be that of a frame.
    if (!isEndKnown_ && !watch.SawError())
        isEndKnown_ =
            claimed < available ? StartsAudioAt(position_ + claimed) : claimed == available && position_ > 0;
    // Moving hours of audio to save a few kilobytes takes too long.
    maxFree_ = static_cast<size_t>(available - std::ssize(bytes)) / 100;
    return true;
}

bool TagID3v2::LoadTagToChange(XMem &bytes)
{
    if (!LoadTag(bytes))
        return false;
    if (!isEndKnown_)
        throw std::runtime_error("The size of the ID3v2 tag is wrong. The file was left as it was.");
    return true;
}

// Some programs write a new tag before the old one instead of changing it. The fields of the first tag take
// precedence.
bool TagID3v2::Read(NTag &result, bool addTagVersion)
{
    const int64_t start = position_;
    bool isReadable = true, hasEnd = true;
    result.Tags.clear();
    for (int count = 0; count == 0 || (hasEnd && count < MaxTags() && IsPresent()); count++) {
        XMem bytes;
        NTag fields;
        hasEnd = LoadTag(bytes) && isEndKnown_;
        isReadable &= ReadFrom(bytes, fields, addTagVersion && count == 0) && hasEnd;
        AddReadTag(result, fields);
        position_ += std::ssize(bytes);
    }
    position_ = start;
    return isReadable;
}

// Writes all fields to the first tag. Others are changed only where they have the same fields.
bool TagID3v2::Change(const NTag &changes, const XStrList &removed)
{
    const int64_t start = position_;
    bool isChanged = true;
    for (int count = 0; count == 0 || (isChanged && count < MaxTags() && IsPresent()); count++) {
        XMem bytes;
        if (!LoadTagToChange(bytes))
            return false;
        const int64_t oldSize = std::ssize(bytes);
        if (count == 0) {
            ChangeIn(bytes, changes, removed);
        } else {
            NTag written = changes, stored;
            ReadFrom(bytes, stored, false);
            std::erase_if(written.Tags, [&stored](const STInternalTag &element) {
                return !stored.Find(element.Name, true);
            });
            ChangeIn(bytes, written, removed);
        }
        const int64_t newSize = std::ssize(bytes);
        isChanged = Replace(position_, oldSize, std::move(bytes));
        position_ += newSize;
    }
    position_ = start;
    return isChanged;
}

// Whether a text shows that those of its tag may not be Windows-1252. Other code pages have other letters in
// place of some that Western European texts hardly contain, except for "œu" and "œi" in French. Text with
// kana was recognised as Shift-JIS, but names without them are not.
static bool ShowsOtherEncoding(XStr text)
{
    constexpr std::wstring_view rare = L"ƒˆ†‡‰ŠŒŽ˜šœžŸ", kana = L"\u3040\u30FF";
    text.Replace(L"œu", L"", true);
    text.Replace(L"œi", L"", true);
    return MayHaveOtherEncoding(text) || std::ranges::any_of(text, [=](wchar_t c) {
               return rare.find(c) != rare.npos || (c >= kana.front() && c <= kana.back());
           });
}

// Texts within Latin-1 keep their bytes, too.
bool TagID3v2::AddID3v1Fields(const NTag &changes)
{
    const ID3FieldOptions options = fieldOptions_;
    fieldOptions_.Encoding = textEncoding::Latin1;
    fieldOptions_.KeepsUnknownEncodings =
        std::ranges::any_of(changes.Tags, ShowsOtherEncoding, &STInternalTag::Value);
    const bool isAdded = Merge(changes);
    fieldOptions_ = options;
    return isAdded;
}

// There may be several consecutive tags.
bool TagID3v2::Remove()
{
    for (XMem bytes; LoadTagToChange(bytes);)
        if (bytes.empty())
            return true;
        else if (!Replace(position_, std::ssize(bytes), {}))
            return false;
    return false;
}

// The text of such a frame can't be read.
static bool HasUnknownEncoding(const frame &item)
{
    const bool isText = item.id >> 24 == 'T' || hasLanguage(item.id);
    return isText && !item.data.empty() && item.data[0] > static_cast<uint8_t>(textEncoding::UTF8);
}

bool TagID3v2::ReadFrom(std::span<const uint8_t> bytes, NTag &result, bool addTagVersion) const
{
    result.Tags.clear();
    if (tagSize(bytes) == 0)
        return true;
    tag parsed;
    try {
        parsed = parseTag(bytes);
    } catch (const parseError &) {
        return false;
    }
    if (addTagVersion)
        result.Add(L"TagVersion", L"ID3v2." + XStr::FromInt64(parsed.version));
    for (const auto &[name, values] : ReadFields(parsed.frames, parsed.version, fieldOptions_))
        if (!name.StartsWith(L"_"))
            result.Tags.push_back({name.Equals(VolumeField, true) ? VolumeElement : name,
                                   ToElementValue(values),
                                   {},
                                   values.size() > 1});
    JoinTotals(result);
    ReadPictures(parsed, result);
    const auto cdtoc = std::ranges::find(parsed.frames, CDTOCId, &frame::id);
    if (cdtoc != parsed.frames.end())
        result.AddData(L"_cdtoc", cdtoc->data);
    ReadFurtherFrames(parsed, result);
    return !parsed.isDamaged && std::ranges::none_of(parsed.frames, HasUnknownEncoding);
}

void TagID3v2::ChangeIn(XMem &bytes, const NTag &changes, const XStrList &removed) const
{
    tag parsed;
    parsed.version = writeV24_ ? 4 : 3;
    if (tagSize(bytes) != 0)
        parsed = parseTag(bytes);
    // Existing padding is no reason to move the audio either.
    const size_t oldPadding = std::find_if(bytes.rbegin(), bytes.rend(), std::identity()) - bytes.rbegin();
    const std::vector<frame> oldFrames = parsed.frames;
    if (!RemoveFieldsFrom(parsed, removed) && changes.Tags.empty())
        return;
    MergeFields(parsed, changes);
    MergePictures(parsed, changes, oldFrames);
    MergeCDTOC(parsed, changes);
    MergeFurtherFrames(parsed, changes);
    sortPictures(parsed);
    const space newSpace = {.available = bytes.size(),
                            .maxFree = oldPadding + std::max(maxFree_, MaxPadding),
                            .padding = MaxPadding,
                            .alignment = Alignment,
                            .isAtEnd = isAtEnd_};
    bytes = parsed.frames.empty() && parsed.rest.empty() ? XMem() : writeTag(parsed, newSpace);
}

std::vector<XStr> TagID3v2::ToFieldValues(const STInternalTag &element, size_t oldCount) const
{
    if (IsTempoField(element.Name))
        return {TempoWithoutUnit(element.Value)};
    // Of the fields with a single text, only the label has a frame for several values, and lyrics can have
    // several frames. So can comments, but only in different languages, which are known for existing ones.
    const XStrList values = SplitValues(element.Value);
    const bool hasFrames = IsOneOfNoCase(element.Name, {L"Label", L"Lyrics"}) ||
                           (values.Count() <= oldCount && element.Name.Equals(L"Comment", true));
    if (IsSingleValueTagField(element.Name) && !(element.HasSeveralValues && hasFrames))
        return {JoinFieldValues(element)};
    return {values.begin(), values.end()};
}

void TagID3v2::MergeFields(tag &parsed, const NTag &changes) const
{
    const bool isNew = parsed.frames.empty();
    AddFramesWithLanguages(parsed, changes);
    AddFramesOfPlayers(parsed, changes);
    ID3FieldMap fields = ReadFields(parsed.frames, parsed.version, fieldOptions_);
    ID3FieldMap further;   // from elements with other names of a field that the tag contains, too
    for (const STInternalTag &element : changes.Tags) {
        if (element.Name.StartsWith(L"_") || HoldsObject(element))   // see MergeFurtherFrames
            continue;
        XStr name = FieldName(element.Name);
        // Unless the tag has a custom field with this name, the value is stored where players look for it.
        if (const XStr related = RelatedField(name, isNew);
            !changes.Contains(related) && (isNew || !fields.contains(name)))
            name = related;
        const auto stored = fields.find(name);
        const size_t oldCount = stored == fields.end() ? 0 : stored->second.size();
        if (!name.Equals(element.Name, true) && changes.Contains(name)) {
            std::ranges::move(ToFieldValues(element, oldCount), std::back_inserter(further[name]));
            continue;
        }
        if (stored != fields.end() && ToElementValue(stored->second) == element.Value)
            continue;   // keep a complete date, even if the options say otherwise for new ones
        std::vector<XStr> values = ToFieldValues(element, oldCount);
        EraseField(fields, name);
        if (!element.Value.IsEmpty())
            fields[name] = std::move(values);
    }
    for (const auto &[name, values] : further)
        for (const XStr &value : values)
            if (std::vector<XStr> &own = fields[name]; std::ranges::find(own, value) == own.end())
                own.push_back(value);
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
            removed |= EraseField(fields, FieldName(name));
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

void ID3v2OptionOverrides::Apply(TagID3v2 &id3) const
{
    if (TPE2 == On)
        id3.SetOption(L"TPE2Orchestra");
    if (TIT1 == On)
        id3.SetOption(L"TIT1Style");
}
