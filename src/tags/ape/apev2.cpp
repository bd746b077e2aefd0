#include "tags/ape/apev2.h"

#include "core/files/read_errors.h"
#include "core/text/letter_case.h"
#include "images/image_info.h"
#include "tags/artwork.h"
#include "tags/common_names.h"
#include "tags/rating.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <unordered_set>

namespace
{

constexpr std::wstring_view PlayerPrefix = L"Media JukeBox: ";   // prefix of a player for its own fields
constexpr std::wstring_view CoverPrefix = L"Cover Art (";

constexpr struct {
    const wchar_t *Key;
    const wchar_t *Element;
} KeyNames[] = {{L"Tool Name", L"Encoded by"}, {L"CRC", L"_crc"}};

bool IsCover(const XStr &key)
{
    return key.StartsWith(CoverPrefix, true);
}

XStr ElementName(const XStr &key)
{
    for (const auto &names : KeyNames)
        if (key.Equals(names.Key, true))
            return names.Element;
    return key.StartsWith(PlayerPrefix, true) ? key.Mid(std::ssize(PlayerPrefix) + 1)
                                              : FieldOfForeignName(key);
}

XStr ElementName(const ApeTag &ape, const ApeItem &item)
{
    const XStr name = ElementName(DecodeTagFieldName(item.Key));
    return IsTempoField(name) ? NameForValue(name, ape.GetText(item)) : name;
}

// Returns the picture type after "Cover Art (", or 0 for texts. Further pictures of a type are numbered:
// "Cover Art (back 2)".
int CoverType(const XStr &key)
{
    XStr type = key.Mid(std::ssize(CoverPrefix) + 1);
    type.TrimRightChar(L')');
    if (const int64_t space = type.ReverseFindChar(L' '); space > 0 && type.Mid(space + 1).ToInt64() > 1)
        type = type.Left(space - 1);
    if (type.Equals(L"front", true))
        return 3;
    if (type.Equals(L"back", true))
        return 4;
    const int known = AlbumArtTypeFromName(type);
    return AlbumArtTypeSuffix(known).Equals(L"_" + type, true) ? known : 0;
}

XStr CoverKey(const XStr &elementName)
{
    XStr typeText, description;
    SplitAlbumArtName(elementName, typeText, description);
    const int type = PictureTypeNumber(typeText);
    const XStr text = type == 0   ? L"other"
                      : type == 3 ? L"front"
                      : type == 4 ? L"back"
                                  : AlbumArtTypeSuffix(type).Mid(2);
    return XStr(CoverPrefix) + text + L")";
}

XStr ItemKey(const XStr &elementName)
{
    if (IsAlbumArtName(elementName))
        return CoverKey(elementName);
    for (const auto &names : KeyNames)
        if (elementName.Equals(names.Element, true))
            return names.Key;
    return CommonNameOfField(elementName, NamesIn::APE);
}

// Keys of one letter and the signatures of other formats are not allowed, so their first letter is encoded.
std::string EncodeKey(const XStr &name)
{
    static const XStrList reserved = {L"ID3", L"TAG", L"OggS", L"MP+"};
    return EncodeTagFieldName(name, name.Length() < 2 || reserved.Find(name, true), '~');
}

// The data of a picture starts with a file name, which some programs leave out.
std::span<const uint8_t> PictureOf(const XMem &cover)
{
    const auto isPicture = [](std::span<const uint8_t> bytes) { return XImageInfo(bytes).HasSignature(); };
    const auto nameEnd = std::ranges::find(cover, 0);
    const std::span<const uint8_t> named(nameEnd == cover.end() ? nameEnd : nameEnd + 1, cover.end());
    return !isPicture(named) && isPicture(cover) ? cover : named;
}

// An unchanged picture keeps the name that another program gave it.
XMem CoverValue(const XMem &picture, const std::vector<XMem> &oldCovers)
{
    for (const XMem &old : oldCovers)
        if (std::ranges::equal(PictureOf(old), picture))
            return old;
    const bool png = picture.size() >= 4 && std::memcmp(&picture[1], "PNG", 3) == 0;
    const std::string_view name = png ? "C:\\Pretend.png" : "C:\\Pretend.jpg";
    XMem value(name.begin(), name.end());
    value.push_back(0);
    value.insert(value.end(), picture.begin(), picture.end());
    return value;
}

// These elements of the engine have other keys in APE tags.
bool IsForged(const XStr &key)
{
    return IsAlbumArtName(key) || key.Equals(L"_crc", true);
}

void AddElement(NTag &tag, const ApeTag &ape, const ApeItem &item)
{
    const XStr key = DecodeTagFieldName(item.Key);
    if (key.IsEmpty() || IsForged(key) || item.Value.empty())
        return;
    if (item.IsText()) {
        const XStr name = ElementName(ape, item), value = ape.GetText(item);
        tag.Add(name, name.Equals(L"rating", true) ? ReadRating(value) : value);
        tag.Tags.back().HasSeveralValues = item.HasSeveralValues();
    } else if (item.IsBinary() && !IsCover(key)) {
        tag.AddData(ElementName(key), item.Value);
    } else if (item.IsBinary()) {
        if (const std::span<const uint8_t> picture = PictureOf(item.Value); !picture.empty())
            tag.AddAlbumArt(CoverType(key), {}, XMem(picture.begin(), picture.end()));
    }
}

// Determines which items belong to an element.
class ItemsOfElement
{
public:
    ItemsOfElement(const ApeTag &ape, const XStr &elementName) : ape_(ape), elementName_(elementName)
    {
        XStrList names;
        for (const ApeItem &item : ape.Items)
            names.Add(ElementName(ape, item));
        names_ = FindNamesOfField(names, ElementName(elementName), CommonNames::Synonyms);
    }

    bool operator()(const ApeItem &item) const
    {
        const XStr key = DecodeTagFieldName(item.Key);
        if (!IsAlbumArtName(elementName_))
            return names_.Find(ElementName(ape_, item));
        XStr typeText, description;
        SplitAlbumArtName(elementName_, typeText, description);
        return IsCover(key) && CoverType(key) == PictureTypeNumber(typeText);
    }

private:
    const ApeTag &ape_;
    const XStr &elementName_;
    XStrList names_;
};

// Removes the total of a number that is stored as an item of its own.
size_t RemoveTotal(ApeTag &ape, const XStr &elementName)
{
    if (!elementName.Equals(L"Track", true) && !elementName.Equals(L"Disc", true))
        return 0;
    return std::erase_if(ape.Items, [&elementName](const ApeItem &item) {
        return FieldWithTotal(DecodeTagFieldName(item.Key)).Equals(elementName, true);
    });
}

// Returns the field that an element means, unless the file has an item of its own for that name.
XStr FieldOfElement(const ApeTag &ape, const XStr &name)
{
    const bool isStored = std::ranges::any_of(ape.Items, [&name](const ApeItem &item) {
        return ElementName(DecodeTagFieldName(item.Key)).Equals(name, true);
    });
    return isStored ? name : FieldOfCommonName(name, CommonNames::Synonyms);
}

// Removes the old items of an element, except for the first one if there will be a new value. Returns its
// index, or the number of items without one.
size_t RemoveOldItems(ApeTag &ape, const XStr &key, const STInternalTag &element, bool isRemoved)
{
    const ItemsOfElement isOld(ape, element.Name);
    const auto isReplaced = [&, isCover = IsCover(key)](const ApeItem &item) {
        return isCover ? DecodeTagFieldName(item.Key).Equals(key, true) : isOld(item);
    };
    const auto item = std::ranges::find_if(ape.Items, isReplaced);
    const auto others = item == ape.Items.end() || isRemoved ? item : item + 1;
    const auto index = static_cast<size_t>(item - ape.Items.begin());
    ape.Items.erase(std::remove_if(others, ape.Items.end(), isReplaced), ape.Items.end());
    return std::min(index, ape.Items.size());
}

// With isNew, the tag has no items of the element.
void PutItem(ApeTag &ape, const XStr &key, const STInternalTag &element, const std::vector<XMem> &oldCovers,
             bool isNew)
{
    const bool cover = IsCover(key), isRemoved = element.Value.IsEmpty() && element.Data.empty();
    const size_t index = isNew ? ape.Items.size() : RemoveOldItems(ape, key, element, isRemoved);
    if (isRemoved)
        return;
    isNew = index == ape.Items.size();
    if (isNew)
        ape.Items.push_back({EncodeKey(key), ApeItem::Text, {}});
    ApeItem *const item = &ape.Items[index];
    if (element.Value.IsEmpty()) {
        item->Flags = ApeItem::Binary;
        item->Value = cover ? CoverValue(element.Data, oldCovers) : element.Data;
        return;
    }
    const XStr value = key.Equals(L"rating", true)  ? WriteRating(element.Value)
                       : IsTempoField(element.Name) ? TempoWithoutUnit(element.Value)
                                                    : element.Value;
    if (!isNew && item->IsText() && ape.GetText(*item) == value)
        return;   // if its values are separate items, they remain separate
    ape.UseVersion2IfNeeded(value);
    item->Flags = ApeItem::Text;
    ape.SetText(*item, value, element.HasSeveralValues || !IsSingleValueTagField(element.Name));
}

}   // namespace

struct TagAPEv2::Stored {
    int64_t Start = 0;   // start of the tag, or the position for a new one
    ApeTag Tag;
    XMem Following;   // what follows the tag, usually an ID3v1 tag or nothing
    bool IsDamaged = false;
};

void TagAPEv2::SetOption(std::wstring_view name)
{
    writeVersion1_ = writeVersion1_ || name == L"APEWriteAPE1Tag";
}

bool TagAPEv2::Load(Stored &stored)
{
    if (!ReadID3v1Block(stored.Following))
        return false;
    stored.Tag.Version = writeVersion1_ ? ApeTag::Version1 : ApeTag::Version2;
    int64_t end = FileSize() - std::ssize(stored.Following);
    if (const int64_t size = GetLyrics3Size(end); size > 0) {
        end -= size;
        stored.Following.resize(FileSize() - end);
        if (!ReadAt(end, stored.Following.data(), stored.Following.size()))
            return false;
    }
    return LoadAt(end, stored) && (stored.Start < end || FindElsewhere(end, stored));
}

// Searches for a tag whose end is missing, or that is followed by other bytes. Returns false if reading
// fails.
bool TagAPEv2::FindElsewhere(int64_t end, Stored &stored)
{
    constexpr int64_t step = 1 << 20;
    std::string bytes;
    for (int64_t at = std::max<int64_t>(end - MaxSearched, 0); at < end; at += step) {
        bytes.resize(std::min<int64_t>(step + std::ssize(ApeFooter::Magic), end - at));
        if (!ReadAt(at, bytes.data(), bytes.size()))
            return false;
        for (size_t found = 0; (found = bytes.find(ApeFooter::Magic, found)) != bytes.npos; found++)
            if (LoadElsewhere(at + static_cast<int64_t>(found), end, stored))
                return true;
    }
    return true;
}

// Loads the tag with this header or footer. Whole tags further away from the end are ignored: they belong to
// the first of several joined files.
bool TagAPEv2::LoadElsewhere(int64_t position, int64_t end, Stored &stored)
{
    constexpr int64_t size = ApeFooter::Size, maxFollowing = 1 << 16;
    uint8_t bytes[size];
    const int64_t itemsAt = position + size;
    if (itemsAt > end || !ReadAt(position, bytes, size))
        return false;
    const ApeFooter footer(bytes);
    if (footer.Version == 0 || footer.TagSize < size)
        return false;
    if (!footer.IsHeader()) {
        if (FileSize() - itemsAt > maxFollowing)
            return false;
        stored.Following.resize(FileSize() - itemsAt);
        stored.IsDamaged =
            !ReadAt(itemsAt, stored.Following.data(), stored.Following.size()) || !LoadAt(itemsAt, stored);
        return true;
    }
    const int64_t tagEnd = itemsAt + footer.TagSize;
    if (tagEnd <= end && ReadAt(tagEnd - size, bytes, size) && ApeFooter(bytes).Version != 0)
        return false;
    XMem items(std::min(tagEnd, end) - itemsAt);
    if (!ReadAt(itemsAt, items.data(), items.size()))
        return false;
    stored.Start = position;
    stored.Tag.Version = footer.Version;
    stored.Tag.ReadItems(items, footer.ItemCount);
    stored.IsDamaged = true;
    return true;
}

// Also returns false if the tag has a wrong size, so that its start is unknown.
bool TagAPEv2::LoadAt(int64_t end, Stored &stored)
{
    stored.Start = end;
    uint8_t bytes[ApeFooter::Size];
    if (end < std::ssize(bytes))
        return true;
    if (!ReadAt(end - std::ssize(bytes), bytes, sizeof bytes))
        return false;
    const ApeFooter footer(bytes);
    if (footer.Version == 0)
        return true;
    if (footer.TagSize < sizeof bytes || footer.TagSize > end)
        return false;

    const int64_t start = end - footer.TagSize, headerAt = start - std::ssize(bytes);
    const bool mayHaveHeader = footer.HasHeader() && headerAt >= 0;
    if (mayHaveHeader && !ReadAt(headerAt, bytes, sizeof bytes))
        return false;
    const bool hasHeader = mayHaveHeader && ApeFooter(bytes).Version != 0;
    XMem items(footer.TagSize - sizeof bytes);
    if (!ReadAt(start, items.data(), items.size()))
        return false;
    stored.Tag.Version = footer.Version;
    stored.Tag.ReadItems(items, footer.ItemCount);
    stored.Start = hasHeader ? headerAt : start;
    return hasHeader || stored.Tag.Rest.empty();
}

bool TagAPEv2::LoadToChange(Stored &stored)
{
    const ReadErrorWatch watch;
    const bool isLoaded = Load(stored);
    if (stored.IsDamaged || (!isLoaded && !watch.SawError()))
        throw std::runtime_error("The APE tag is damaged. The file was left as it was.");
    return isLoaded;
}

void TagAPEv2::NoteCovers(const Stored &stored)
{
    for (const ApeItem &item : stored.Tag.Items)
        if (IsCover(DecodeTagFieldName(item.Key)))
            oldCovers_.push_back(item.Value);
}

bool TagAPEv2::Store(Stored &stored)
{
    XMem tail = stored.Tag.TakeBytes();
    tail.insert(tail.end(), stored.Following.begin(), stored.Following.end());
    return Replace(stored.Start, FileSize() - stored.Start, std::move(tail));
}

bool TagAPEv2::IsPresent()
{
    Stored stored;
    return Load(stored) && stored.Start + std::ssize(stored.Following) < FileSize();
}

bool TagAPEv2::Read(NTag &tag, bool addTagVersion)
{
    tag.Tags.clear();
    Stored stored;
    if (!Load(stored))
        return false;
    for (const ApeItem &item : stored.Tag.Items)
        AddElement(tag, stored.Tag, item);
    UseFieldNames(tag, CommonNames::Synonyms);
    if (addTagVersion && !tag.Tags.empty())
        tag.Add(L"TagVersion", stored.Tag.Version == ApeTag::Version1 ? L"APEv1" : L"APEv2");
    return !stored.IsDamaged && (stored.Tag.ItemsInRest == 0 || stored.Tag.Rest.empty());
}

bool TagAPEv2::Merge(const NTag &tag)
{
    MaxSearched = LongSearch;   // a new tag would hide a truncated one
    Stored stored;
    if (!LoadToChange(stored))
        return false;
    NoteCovers(stored);
    NTag unique;   // if several elements have the same name, the last one is used
    unique.MergeFrom(tag, true);
    XStrList covers;
    const bool wasEmpty = stored.Tag.Items.empty();
    std::unordered_set<std::wstring> written;   // so that tags with very many fields need no search for each
    for (STInternalTag &element : unique.Tags) {
        element.Name = wasEmpty ? FieldOfCommonName(element.Name, CommonNames::Synonyms)
                                : FieldOfElement(stored.Tag, element.Name);
        RemoveTotal(stored.Tag, element.Name);
        XStr key = ItemKey(element.Name);
        if (IsCover(key)) {
            covers.Add(key);
            if (const auto number = std::ranges::count(covers, key); number > 1)
                key = key.Left(key.Length() - 1) + L" " + XStr::FromInt64(number) + L")";
        }
        const bool isFirst = written.insert(FoldCase(FieldOfCommonName(ElementName(key))).Text()).second;
        PutItem(stored.Tag, key, element, oldCovers_, wasEmpty && isFirst);
        element.Data = XMem();   // pictures can need much memory
    }
    return Store(stored);
}

bool TagAPEv2::RemoveFields(const XStrList &names)
{
    Stored stored;
    if (!LoadToChange(stored))
        return false;
    NoteCovers(stored);
    size_t removed = 0;
    for (const XStr &name : names)
        removed +=
            RemoveTotal(stored.Tag, name) + std::erase_if(stored.Tag.Items, ItemsOfElement(stored.Tag, name));
    return removed == 0 || Store(stored);
}

bool TagAPEv2::Remove()
{
    Stored stored;
    if (!LoadToChange(stored))
        return false;
    stored.Tag = {};
    return Store(stored);
}

int64_t TagAPEv2::TrailingTagSize(int64_t bytesAfterTags)
{
    const int64_t end = FileSize() - bytesAfterTags;
    int64_t start = end;
    for (int64_t before = -1; start != before;) {
        before = start;
        Stored stored;
        if (LoadAt(start, stored))
            start = stored.Start;
        start -= GetLyrics3Size(start);
        char bytes[3];
        if (start >= 128 && ReadAt(start - 128, bytes, sizeof bytes) && std::memcmp(bytes, "TAG", 3) == 0)
            start -= 128;
    }
    return end - start;
}
