#include "tags/artist_names.h"
#include "tags/genres.h"
#include "tags/mp4/item_table.h"
#include "tags/mp4/items.h"
#include "tags/mp4/structure.h"
#include "tags/tag_text.h"

#include <algorithm>

namespace lib4pm
{

// The first child of a type; empty when there is none.
static ByteView FindChild(ByteView parent, uint32_t type)
{
    memory_reader reader(parent);
    BoxWalker walker(reader, 0, parent.size());
    for (Box child; walker.Next(child);)
        if (child.Type == type)
            return PayloadOf(parent, child);
    return {};
}

// What is in a "meta" box. Some programs leave out its version and flags.
static ByteView ChildrenOfMeta(ByteView meta)
{
    const bool hasVersion = meta.size() >= 4 && stream_reader_mem(meta).ReadU32BE() == 0;
    return meta.subspan(hasVersion ? 4 : 0);
}

// Phones and cameras keep tags of their own kind in a box of the same name. Those stay as they are.
static bool IsItemMeta(ByteView parent, const Box &box)
{
    if (box.Type != "meta"_box)
        return false;
    const ByteView handler = FindChild(ChildrenOfMeta(PayloadOf(parent, box)), "hdlr"_box);
    return handler.size() < 12 || AsText(handler.subspan(8, 4)) != "mdta";
}

static int64_t IntegerOf(ByteView value)
{
    stream_reader_mem fields(value);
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
    for (const NamedNumber &named : NamedNumbers(item))
        if (named.Number == number)
            return named.Name;
    return XStr::FromInt64(number);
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
    bool ReadItem(uint32_t code, ByteView item);
    bool ReadFreeform(ByteView payload, ByteView whole);
    bool ReadValue(uint32_t code, uint32_t type, ByteView value);
    bool ReadNumberAndTotal(ByteView value, const wchar_t *field);
    bool ReadGenre(ByteView value);
    XStr Join(std::wstring_view field, XStr present, XStr value) const;

    MultiValues multiValues_;
    int pictures_ = 0;
};

void ItemListReader::Read(ByteView ilst)
{
    memory_reader reader(ilst);
    BoxWalker walker(reader, 0, ilst.size());
    for (Box item; walker.Next(item);) {
        const ByteView payload = PayloadOf(ilst, item), whole = WholeOf(ilst, item);
        List.Damaged |= item.Truncated || item.OpenEnded;
        const bool known =
            item.Type == "----"_box ? ReadFreeform(payload, whole) : ReadItem(item.Type, payload);
        if (known)
            List.Codes.insert(item.Type);
        else
            List.Unknown.insert(List.Unknown.end(), whole.begin(), whole.end());
    }
    List.Damaged |= !walker.IsAtEnd() && !HoldsOnlyZeros(ilst.subspan(walker.Position()));
}

bool ItemListReader::ReadItem(uint32_t code, ByteView item)
{
    bool known = false;
    memory_reader reader(item);
    BoxWalker walker(reader, 0, item.size());
    for (Box child; walker.Next(child);)
        if (child.Type == "data"_box && child.PayloadSize() >= 8) {
            const ByteView data = PayloadOf(item, child);
            known |= ReadValue(code, stream_reader_mem(data).ReadU32BE(), data.subspan(8));
        }
    return known;
}

bool ItemListReader::ReadValue(uint32_t code, uint32_t type, ByteView value)
{
    if (code == "covr"_box && !value.empty()) {
        List.Tags.AddBytes(XStr::Printf(L"_albumart_%d", ++pictures_), value.data(), value.size());
        return true;
    }
    if (type == BinaryData) {
        if (code == "trkn"_box)
            return ReadNumberAndTotal(value, L"Track");
        if (code == "disk"_box)
            return ReadNumberAndTotal(value, L"Disc");
        return code == "gnre"_box && ReadGenre(value);
    }
    if (type == IntegerData) {
        const auto *const item = std::ranges::find(NumberItems, code, &NumberItem::Code);
        if (item == std::end(NumberItems) || (item->Kind == NumberItem::Plain && value.empty()))
            return false;
        const int64_t number = IntegerOf(value);
        if (number || code != "shwm"_box)
            List.Tags.Add(item->Field, NumberText(*item, number));
        return true;
    }
    const auto *const item = std::ranges::find(TextItems, code, &TextItem::Code);
    if (type != TextData || value.empty() || item == std::end(TextItems))
        return false;
    if (XStr text = DecodeTagText(AsText(value)); !text.IsEmpty()) {
        XStr present = List.Tags.TakeValue(item->Field);
        List.Tags.Add(item->Field, Join(item->Field, std::move(present), std::move(text)));
    }
    return true;
}

bool ItemListReader::ReadNumberAndTotal(ByteView value, const wchar_t *field)
{
    if (value.size() < 6)
        return false;
    stream_reader_mem fields(value.subspan(2));
    const uint16_t number = fields.ReadU16BE(), total = fields.ReadU16BE();
    XStr text = number ? XStr::FromInt64(number) : XStr();
    if (total)
        text += XStr::Printf(L"/%d", total);
    if (!text.IsEmpty())
        List.Tags.Add(field, text);
    return true;
}

// The numbers are one higher than those of the genre lists.
bool ItemListReader::ReadGenre(ByteView value)
{
    const int code = static_cast<int>(IntegerOf(value)) - 1;
    const std::wstring_view name = GenreName(code, code <= 126 ? GenreList::ID3v1 : GenreList::MP4);
    if (!name.empty())
        List.Tags.Add(L"Genre", name);
    return !name.empty();
}

bool ItemListReader::ReadFreeform(ByteView payload, ByteView whole)
{
    const ByteView name = FindChild(payload, "name"_box), mean = FindChild(payload, "mean"_box);
    const XStr field = name.size() > 4 ? DecodeTagText(AsText(name.subspan(4))) : XStr();
    if (field.IsEmpty() || field[0] == L'_')   // such names are the engine's own
        return false;

    XStrList values;
    memory_reader reader(payload);
    BoxWalker walker(reader, 0, payload.size());
    for (Box child; walker.Next(child);) {
        const ByteView data = PayloadOf(payload, child);
        if (child.Type == "data"_box && data.size() > 8 && stream_reader_mem(data).ReadU32BE() == TextData)
            values.Add(DecodeTagText(AsText(data.subspan(8))));
    }
    if (values.IsEmpty())
        return false;

    auto known = std::ranges::find_if(
        List.Freeform, [&](const FreeformField &other) { return other.Name.Equals(field, true); });
    if (known == List.Freeform.end())
        known = List.Freeform.insert(
            known, {field, {}, mean.size() > 4 ? DecodeTagText(AsText(mean.subspan(4))) : XStr(), {}});
    known->Items.insert(known->Items.end(), whole.begin(), whole.end());
    XStr present = List.Tags.TakeValue(field);
    for (const XStr &value : values) {
        known->Value = Join(field, known->Value, value);
        present = Join(field, present, value);
    }
    List.Tags.Add(field, present);
    return true;
}

XStr ItemListReader::Join(std::wstring_view field, XStr present, XStr value) const
{
    if (multiValues_ == MultiValues::JoinedBySlash && !IsSingleValueTagField(field) &&
        !IsArtistNameWithSlash(value))
        value.Replace(L"/", L"\r");
    if (present.IsEmpty())
        return value;
    return multiValues_ == MultiValues::SeparateItemsReversed ? value + L"\r" + present
                                                              : present + L"\r" + value;
}

}   // namespace

ItemList ReadUdata(ByteView udta, MultiValues multiValues, const STNStdReport &report)
{
    ItemListReader reader(multiValues);
    memory_reader boxes(udta);
    BoxWalker walker(boxes, 0, udta.size());
    for (Box child; walker.Next(child);)
        if (IsItemMeta(udta, child)) {
            reader.Read(FindChild(ChildrenOfMeta(PayloadOf(udta, child)), "ilst"_box));
            break;
        }
    if (reader.List.Damaged)
        StdReportInfo(L"iTunes Tag is Corrupt", report, "ReadUdata");
    return std::move(reader.List);
}

XMem CollectOtherUdtaChildren(ByteView udta, bool withTags)
{
    XMem others;
    memory_reader reader(udta);
    parse_with(reader, 0, udta.size(), [&](const Box &child) {
        const ByteView whole = WholeOf(udta, child);
        const bool isTags = child.Type == "meta"_box && (!withTags || IsItemMeta(udta, child));
        if (!isTags && child.Type != "free"_box)
            others.insert(others.end(), whole.begin(), whole.end());
    });
    return others;
}

}   // namespace lib4pm
