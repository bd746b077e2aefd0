/*
 * Reads the item list of a "udta" box into tags, and gathers what has to survive when the tags are
 * written again. ReadUdata finds the "meta" box with the list and hands it to ItemListReader,
 * which sends each item through ReadItem or ReadFreeform. These name the field in field_, and Read
 * then files the item's bytes under that field, or under Unknown if there is no name. Texts
 * outside the list are read last, when the tags from the list are already there.
 * CollectOtherUdtaChildren works on its own and copies the other boxes.
 */
#include "tags/artist_names.h"
#include "tags/common_names.h"
#include "tags/genres.h"
#include "tags/mp4/item_table.h"
#include "tags/mp4/items.h"
#include "tags/mp4/structure.h"
#include "tags/mp4/user_texts.h"
#include "tags/rating.h"
#include "tags/tag_text.h"

#include <algorithm>

namespace lib4pm
{

// Phones and cameras store other kinds of tags in a "meta" box. Those must not be changed.
static bool IsItemMeta(ByteView parent, const Box &box)
{
    if (box.Type != "meta"_box)
        return false;
    const ByteView handler = FindChild(ChildrenOfMeta(parent, box), "hdlr"_box);
    // The handler type is in bytes 8 to 11. A box whose handler is missing or too short counts as
    // an item list as well; only "mdta" rules it out.
    return handler.size() < 12 || AsText(handler.subspan(8, 4)) != "mdta";
}

XStr TextOf(uint32_t type, ByteView value)
{
    const auto isPrintable = [](uint8_t byte) { return byte >= ' ' || byte == '\n' || byte == '\r'; };
    if (type == UTF16Data)
        return TextFromUTF16BE(value);
    // Binary data passes as text only without control characters other than line breaks. Bytes
    // from 0x80 on are allowed, as UTF-8 needs them. Other types give an empty text.
    return type == TextData || (type == BinaryData && std::ranges::all_of(value, isPrintable))
               ? DecodeTagText(AsText(value))
               : XStr();
}

int64_t IntegerOf(ByteView value)
{
    stream_reader_mem fields(value);
    // The length of the value decides its width, not the type code. Two bytes FF FF give -1, but a
    // single FF gives 255. A length in between uses the next smaller width, so three bytes are
    // read as two.
    if (value.size() >= 8)
        return static_cast<int64_t>(fields.ReadU64BE());
    if (value.size() >= 4)
        return static_cast<int32_t>(fields.ReadU32BE());
    if (value.size() >= 2)
        return static_cast<int16_t>(fields.ReadU16BE());
    return value.empty() ? 0 : fields.ReadU8();
}

static XStr NumberText(const NumberItem &item, int64_t number)
{
    if (item.Kind == NumberItem::Flag)
        return number ? L"1" : L"0";
    if (item.Kind == NumberItem::Tempo)
        return XStr::FromInt64(number) + L" BPM";
    // A number without a name falls through to its digits.
    for (const NamedNumber &named : NamedNumbers(item))
        if (named.Number == number)
            return named.Name;
    return XStr::FromInt64(number);
}

static XStr NumberAndTotalText(ByteView value)
{
    if (value.size() < 6)
        return {};
    // After two skipped bytes come number and total: 00 00 00 03 00 0C becomes "3/12". A missing
    // total gives "3", a missing number "/12", and two zeros an empty text, which Add ignores.
    stream_reader_mem fields(value.subspan(2));
    const uint16_t number = fields.ReadU16BE(), total = fields.ReadU16BE();
    XStr text = number ? XStr::FromInt64(number) : XStr();
    if (total)
        text += XStr::Printf(L"/%d", total);
    return text;
}

namespace
{

class ItemListReader
{
public:
    explicit ItemListReader(MultiValues multiValues) : multiValues_(multiValues) {}

    void Read(ByteView ilst);
    ItemList List;

private:
    void ReadItem(uint32_t code, ByteView item);
    void ReadFreeform(ByteView item);
    bool HasOtherNumber(const XStr &field, const XStr &text) const;
    void ReadValue(uint32_t code, uint32_t type, ByteView value);
    void ReadGenre(ByteView value);
    void Add(const XStr &field, XStr value);
    void AddText(const XStr &field, XStr text);   // appends to the existing values of the field
    XMem &StoredItems();

    MultiValues multiValues_;
    // Kept for HasOtherNumber, which looks up other items of the list while one is being read.
    ByteView ilst_;
    int pictures_ = 0;
    StoredField field_;   // the field of the current item
};

static bool IsTextCode(uint32_t code)
{
    return std::ranges::count(TextItems, code, &TextItem::Code) > 0;
}

// With a wrong size, an item ends within its value or contains the next items. With a wrong type, its value
// is not found.
static bool HasDamagedBoxes(ByteView item)
{
    memory_reader reader(item);
    BoxWalker walker(reader, 0, item.size());
    // The code of a text item among the children means that a wrong size has swallowed the next
    // item.
    for (Box child; walker.Next(child);)
        if (child.Truncated || IsTextCode(child.Type) || IsDamagedType(child.Type, "data"_box) ||
            IsDamagedType(child.Type, "name"_box) || IsDamagedType(child.Type, "mean"_box))
            return true;
    // Zeros after the last box are accepted as padding; anything else there counts as damage.
    return !HoldsOnlyZeros(item.subspan(walker.Position()));
}

void ItemListReader::Read(ByteView ilst)
{
    ilst_ = ilst;
    memory_reader reader(ilst);
    BoxWalker walker(reader, 0, ilst.size());
    for (Box item; walker.Next(item);) {
        const ByteView payload = PayloadOf(ilst, item), whole = BytesOf(ilst, item);
        List.Damaged |= item.Truncated || item.OpenEnded;
        // Has to be reset for each item, or one that isn't understood would be filed under the
        // field of the previous one.
        field_ = {};
        item.Type == "----"_box ? ReadFreeform(payload) : ReadItem(item.Type, payload);
        // The item is kept whole, with its header. An empty name means that no value was taken
        // from it.
        XMem &items = field_.Name.IsEmpty() ? List.Unknown : StoredItems();
        items.insert(items.end(), whole.begin(), whole.end());
        constexpr size_t headers = 16;   // of a value
        // The second condition catches a text item whose "data" box can't be found although the
        // payload is larger than the headers alone.
        const bool isText = (HoldsText(FindChild(payload, "data"_box)) && item.Type != "----"_box) ||
                            (IsTextCode(item.Type) && payload.size() > headers);
        if (!field_.Name.IsEmpty())
            List.Codes.insert(item.Type);
        if ((field_.Name.IsEmpty() && isText) || (item.Type != "free"_box && HasDamagedBoxes(payload)))
            List.UnknownTexts.Add(AtomTypeToText(item.Type));
    }
    // This waits for the end of the loop, because a number and its total may come from different
    // items in either order.
    JoinTotals(List.Tags);
    List.Damaged |= !HoldsOnlyZeros(ilst.subspan(walker.Position()));
}

XMem &ItemListReader::StoredItems()
{
    // Several items of one field share an entry, which keeps the names of the item that created
    // it.
    const auto known = std::ranges::find_if(
        List.Fields, [this](const StoredField &other) { return other.Name.Equals(field_.Name, true); });
    return (known == List.Fields.end() ? List.Fields.emplace_back(field_) : *known).Items;
}

void ItemListReader::Add(const XStr &field, XStr value)
{
    // Returning before the name is set leaves an item with an empty value among the unknown ones.
    if (value.IsEmpty())
        return;
    field_.Name = field;
    AddReadValue(List.Tags, field, std::move(value));
}

void ItemListReader::AddText(const XStr &field, XStr text)
{
    if (text.IsEmpty())
        return;
    field_.Name = field;
    // The slashes of a web address or of "3/12" don't separate values.
    const bool hasOwnSlashes = text.Contains(L"://") || IsOneOfNoCase(field, {L"Track", L"Disc"});
    XStrList values;
    if (multiValues_ == MultiValues::JoinedBySlash && !IsSingleValueTagField(field) && !hasOwnSlashes) {
        // The split looks for \r only, so a slash that is in the text after RestoreSlashNames
        // stays within its value.
        text.Replace(L"/", L"\r");
        RestoreSlashNames(text);
        values.Split(text, L"\r");
    } else {
        values.Add(text);
    }
    for (const XStr &value : values)
        AddReadValue(List.Tags, field, value, multiValues_ == MultiValues::SeparateItemsReversed);
}

void ItemListReader::ReadItem(uint32_t code, ByteView item)
{
    memory_reader reader(item);
    BoxWalker walker(reader, 0, item.size());
    // One item can have several values, each in its own "data" box. A box below 8 bytes lacks the
    // header in front of the value and is skipped.
    for (Box child; walker.Next(child);)
        if (child.Type == "data"_box && child.PayloadSize() >= 8) {
            const ByteView data = PayloadOf(item, child);
            ReadValue(code, stream_reader_mem(data).ReadU32BE(), data.subspan(8));
        }
}

void ItemListReader::ReadValue(uint32_t code, uint32_t type, ByteView value)
{
    const auto *const number = std::ranges::find(NumberItems, code, &NumberItem::Code);
    const auto *const text = std::ranges::find(TextItems, code, &TextItem::Code);
    const bool isNumeric = type != TextData;   // programs use different type codes for numbers
    if (code == "covr"_box && !value.empty()) {
        field_.Name = PicturesField;
        // The counter runs on over all items, so pictures from separate items get different names.
        List.Tags.AddBytes(XStr::Printf(L"_albumart_%d", ++pictures_), value.data(), value.size());
    } else if (code == "rate"_box) {
        Add(L"Rating",
            ReadRating(type == TextData ? DecodeTagText(AsText(value)) : XStr::FromInt64(IntegerOf(value))));
    } else if (isNumeric && (code == "trkn"_box || code == "disk"_box)) {
        Add(code == "trkn"_box ? L"Track" : L"Disc", NumberAndTotalText(value));
    } else if (code == "gnre"_box && (isNumeric || value.size() == 2)) {
        // Two bytes are read as a number even if the type says text.
        ReadGenre(value);
    } else if (isNumeric && number != std::end(NumberItems)) {
        // An empty plain number is left out instead of being shown as 0, whereas an empty flag
        // reads as 0. For "shwm", 0 is left out too.
        const bool isMissing = number->Kind == NumberItem::Plain && value.empty();
        if (!isMissing && (IntegerOf(value) || code != "shwm"_box))
            Add(number->Field, NumberText(*number, IntegerOf(value)));
    } else if (text != std::end(TextItems)) {
        const XStr decoded = TextOf(type, value);
        // When the same text is there already, setting just the name files the item with its field
        // without adding a second value.
        const STInternalTag *const present = List.Tags.Find(text->Field);
        if (present && present->Value == decoded)   // some programs write a text under two codes
            field_.Name = text->Field;
        else
            AddText(text->Field, decoded);
    }
}

// Stored genre numbers are one higher than those of ID3 tags.
void ItemListReader::ReadGenre(ByteView value)
{
    Add(L"Genre", GenreName(static_cast<int>(IntegerOf(value)) - 1));
}

// Returns whether the item that all programs use for the field contradicts this text. The text is older then:
// other programs change only the number.
bool ItemListReader::HasOtherNumber(const XStr &field, const XStr &text) const
{
    const auto *const item = std::ranges::find_if(
        NumberItems, [&field](const NumberItem &number) { return field.Equals(number.Field, true); });
    const bool hasTotal = IsOneOfNoCase(field, {L"Track", L"Disc"});
    // A field that can have several values, or that has no number item, can't be contradicted.
    if (!HasOneValue(field) || (item == std::end(NumberItems) && !hasTotal))
        return false;
    const uint32_t code = !hasTotal ? item->Code : field.Equals(L"Track", true) ? "trkn"_box : "disk"_box;
    const ByteView data = FindChild(FindChild(ilst_, code), "data"_box);
    constexpr size_t header = 8;
    // An item without a value says nothing, and one that holds text isn't the number looked for.
    if (data.size() <= header || HoldsText(data))
        return false;
    const ByteView value = data.subspan(header);
    XStr number = hasTotal ? NumberAndTotalText(value) : NumberText(*item, IntegerOf(value));
    return !KeepFullerValue(field, number, text);
}

// Reads an item that contains its own name. Other programs use such items for data of their own.
void ItemListReader::ReadFreeform(ByteView item)
{
    const auto textOf = [](ByteView data) {
        return data.size() <= 8 ? XStr() : TextOf(stream_reader_mem(data).ReadU32BE(), data.subspan(8));
    };
    const ByteView name = FindChild(item, "name"_box), mean = FindChild(item, "mean"_box);
    // The text follows four other bytes. Without a name the item can't be assigned, so it ends up
    // among the unknown ones.
    const XStr nameInFile = name.size() > 4 ? DecodeTagText(AsText(name.subspan(4))) : XStr();
    if (nameInFile.IsEmpty())
        return;
    field_.NameInFile = nameInFile;
    if (mean.size() > 4)
        field_.NameSpace = DecodeTagText(AsText(mean.subspan(4)));
    // Name space and name must both match here. Items that don't match get their field from the
    // name and the first value.
    const auto *const known = std::ranges::find_if(ItemsOfPrograms, [this](const auto &item) {
        return field_.NameSpace == item.NameSpace && field_.NameInFile == item.Name;
    });
    const bool isOfProgram = known != std::end(ItemsOfPrograms);
    const XStr commonName = NameForValue(nameInFile, textOf(FindChild(item, "data"_box)));
    const XStr field = isOfProgram ? XStr(known->Field)
                                   : FieldOfForeignName(FieldOfCommonName(commonName, CommonNames::Synonyms));
    if (field.StartsWith(L"_"))   // the engine has no such items
        return;
    memory_reader reader(item);
    BoxWalker walker(reader, 0, item.size());
    for (Box child; walker.Next(child);) {
        const XStr text = child.Type == "data"_box ? textOf(PayloadOf(item, child)) : XStr();
        if (text.IsEmpty())
            continue;
        // The outdated text is dropped, but the field still gets its name, so Read files the item
        // there and not under Unknown. The item's own names are cleared.
        if (HasOtherNumber(field, text))
            field_ = {field, {}, {}, {}};
        else if (isOfProgram)
            Add(field, text);   // slashes separate no values
        else
            AddText(field, field.Equals(L"Rating", true) ? ReadPlainRating(text) : text);
    }
    const XStr numbered = FieldWithTotal(field);
    // If no value was read, the name is still empty and the item remains unknown.
    if (!numbered.IsEmpty() && !field_.Name.IsEmpty())
        field_ = {numbered, {}, {}, {}};   // the total becomes a part of that field
}

}   // namespace

// Whether a "meta" box in which no list was found seems to have one.
static bool HasDamagedList(ByteView meta)
{
    // Goes byte by byte, because damaged sizes can't lead from box to box.
    for (size_t at = 0; at + 4 <= meta.size(); ++at) {
        const uint32_t type = ReadBigEndian(&meta[at]);
        // The four bytes before the type are the size of the box. A size of 8 is just the header,
        // so an empty list is no sign of damage.
        const bool isFilledList = type == "ilst"_box && at >= 4 && ReadBigEndian(&meta[at - 4]) > 8;
        if (isFilledList || IsDamagedType(type, "ilst"_box) || IsDamagedType(type, "hdlr"_box))
            return true;
    }
    return false;
}

ItemList ReadUdata(ByteView udta, MultiValues multiValues, const STNStdReport &report)
{
    ItemListReader reader(multiValues);
    memory_reader boxes(udta);
    BoxWalker walker(boxes, 0, udta.size());
    for (Box child; walker.Next(child);) {
        reader.List.Damaged |= IsDamagedType(child.Type, "meta"_box);
        if (IsItemMeta(udta, child)) {
            const ByteView list = FindChild(ChildrenOfMeta(udta, child), "ilst"_box);
            // The result is empty both for a missing list and for one without items; the search in
            // the raw bytes tells them apart.
            reader.List.Damaged |= list.empty() && HasDamagedList(PayloadOf(udta, child));
            reader.Read(list);
            // Only the first matching box is read, and the boxes after it aren't checked for
            // damage.
            break;
        }
    }
    reader.List.FieldsInPlace = ReadUserTexts(udta, reader.List.Tags);
    if (reader.List.Damaged)
        StdReportDamage(L"iTunes Tag is Corrupt", report, "ReadUdata");
    // A member isn't moved implicitly on return, so without the move the list would be copied.
    return std::move(reader.List);
}

XMem CollectOtherUdtaChildren(ByteView udta, bool withOtherTags, const TagEdit &edit)
{
    XMem others;
    memory_reader reader(udta);
    parse_with(reader, 0, udta.size(), [&](const Box &child) {
        // Without withOtherTags every "meta" box is dropped, otherwise only those with an item
        // list. "free" boxes are dropped in both cases.
        const bool isTags = child.Type == "meta"_box && (!withOtherTags || IsItemMeta(udta, child));
        if (!isTags && child.Type != "free"_box)
            AppendWithoutUserTexts(udta, child, edit, others);
    });
    return others;
}

}   // namespace lib4pm
