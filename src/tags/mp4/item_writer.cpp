/*
 * Converts tag fields to MP4 items and wraps them into the payload of a "udta" box. BuildUdta has
 * one ItemListWriter go through the fields in their order. Fields that equal the old tags get
 * their stored bytes back; the others are tried as number items and, failing that, become text
 * items or freeform ones. The codes of new items are collected on the way, because old items
 * without a field come last and are copied only if nothing new has their code.
 */
#include "tags/common_names.h"
#include "tags/genres.h"
#include "tags/mp4/item_table.h"
#include "tags/mp4/items.h"
#include "tags/rating.h"

#include <algorithm>
#include <optional>
#include <set>

namespace lib4pm
{

// Returns nothing if the text is no such number, as a tempo with decimals.
static std::optional<int64_t> NumberOf(const NumberItem &item, const XStr &text)
{
    // A flag takes whatever text it gets: the result is 0 or 1, so such a field doesn't become a
    // text.
    if (item.Kind == NumberItem::Flag)
        return IsFlagSet(text);
    for (const NamedNumber &named : NamedNumbers(item))
        if (text.Equals(named.Name, true))
            return named.Number;
    XStr value = TempoWithoutUnit(text);
    // Without a point, point + 1 wraps to 0, and substr then keeps a text of zeros whole. "128.50"
    // stays as it is and fails the comparison below.
    if (const size_t point = value.Text().find(L'.');
        item.Kind == NumberItem::Tempo &&
        value.Text().find_first_not_of(L'0', point + 1) == std::wstring::npos)
        value = value.Text().substr(0, point);   // DJ programs write "128.00"
    // Only a text that the number reproduces exactly is accepted. "007" gives 7, which reads back
    // as "7", so the caller stores a text and the zeros survive.
    const int64_t number = value.ToInt64();
    return value == XStr::FromInt64(number) ? std::optional(number) : std::nullopt;
}

// Numbers that don't fit are omitted instead of being truncated.
static bool Fits(int64_t number, size_t bytes)
{
    // The width is tested first because a shift by all 64 bits would be undefined. For 2 bytes,
    // 65535 >> 16 is 0 and fits, while 65536 >> 16 is 1 and doesn't.
    return number >= 0 && (bytes >= sizeof number || number >> 8 * bytes == 0);
}

namespace
{

// Write moves the buffer out, so an object serves for one list. The tags and the old list are only
// referenced and must outlive it.
class ItemListWriter
{
public:
    ItemListWriter(const NTag &tags, const ItemList &old, MultiValues multiValues)
        : tags_(tags), old_(old), multiValues_(multiValues)
    {
    }

    XMem Write();

private:
    void WriteField(const STInternalTag &field);
    bool KeepItems(const XStr &field);
    bool WriteGenre(const XStr &name);
    bool WriteNumberAndTotal(uint32_t code, const XStr &text);
    const TextItem *FindTextItem(const XStr &field) const;
    void WriteTexts(const STInternalTag &field);
    void WriteFreeform(const XStr &name, const XStr &value);
    void WritePictures();
    void WriteUnknownItems();

    // The callback appends the value to out_ itself, behind the 8 bytes of type and language that
    // HoldsText also expects.
    template <class Value>
    void WriteData(DataType type, Value &&value)
    {
        out_.WriteBox("data"_box, [&] {
            out_.WriteU32BE(type);
            out_.WriteU32BE(0);   // any language
            value();
        });
    }
    template <class Value>
    void WriteItem(uint32_t code, DataType type, Value &&value)
    {
        out_.WriteBox(code, [&] { WriteData(type, value); });
        written_.insert(code);
    }

    const NTag &tags_;
    const ItemList &old_;
    MultiValues multiValues_;
    membuffer out_;
    // Codes of new items only. KeepItems doesn't add those of the bytes it copies.
    std::set<uint32_t> written_;
    // Points into old_.Fields, which must not change during the writing.
    std::set<const StoredField *> kept_;
};

XMem ItemListWriter::Write()
{
    for (const STInternalTag &field : tags_.Tags) {
        // All pictures share one stored entry, so each of them is looked up under PicturesField.
        const bool isPicture = IsAlbumArtName(field.Name);
        if (KeepItems(isPicture ? XStr(PicturesField) : field.Name))
            continue;
        // The first changed picture writes all of them; "covr" in written_ then stops the others.
        if (field.Data.empty())
            WriteField(field);
        else if (isPicture && !written_.contains("covr"_box))
            WritePictures();
    }
    // Must follow the loop, since written_ is complete only then.
    WriteUnknownItems();
    return std::move(out_.Bytes);
}

// Tries the special forms first. A helper that returns false leaves the field to the steps below,
// down to WriteTexts.
void ItemListWriter::WriteField(const STInternalTag &field)
{
    if (field.Value.IsEmpty())
        return;   // an emptied field has no item
    if (field.Name.Equals(L"Genre", true) && WriteGenre(field.Value))
        return;
    if (field.Name.Equals(L"Track", true) && WriteNumberAndTotal("trkn"_box, field.Value))
        return;
    if (field.Name.Equals(L"Disc", true) && WriteNumberAndTotal("disk"_box, field.Value))
        return;
    // A rating that the conversion leaves as it is gets no "rate" item. It goes on to WriteTexts
    // and, as no table has this field, becomes freeform.
    if (const XStr rating = WriteRating(field.Value, RatingRange::To100);
        field.Name.Equals(L"Rating", true) && rating != field.Value)
        return WriteItem("rate"_box, TextData, [&] { out_.WriteText(rating.ToUTF8()); });
    // A number too large for its item also ends as a text: 70000 as "Movement Number" doesn't fit
    // into 2 bytes.
    for (const NumberItem &item : NumberItems) {
        const auto number = field.Name.Equals(item.Field, true) ? NumberOf(item, field.Value) : std::nullopt;
        if (number && Fits(*number, item.Width))
            return WriteItem(item.Code, IntegerData, [&] { out_.WriteNumber(*number, item.Width); });
    }
    // Players know only whole tempos. One with decimals becomes a text beside it.
    const int64_t tempo = field.Value.ToInt64();
    // "127.5" gives the whole number 127 but parses to a different double, so "tmpo" gets 127 and
    // WriteTexts adds the exact value.
    if (field.Name.Equals(L"Tempo", true) && tempo > 0 && Fits(tempo, sizeof(uint16_t)) &&
        ParseDouble(field.Value) != static_cast<double>(tempo) && !field.Value.Contains(L"\r"))
        WriteItem("tmpo"_box, IntegerData, [&] { out_.WriteNumber(tempo, sizeof(uint16_t)); });
    WriteTexts(field);
}

// Copies the original items of a field that was not edited, even if another program would write them
// differently.
bool ItemListWriter::KeepItems(const XStr &field)
{
    const auto stored = std::ranges::find_if(
        old_.Fields, [&field](const StoredField &old) { return old.Name.Equals(field, true); });
    const auto findElements = [&field](const NTag &tags) {
        std::vector<const STInternalTag *> found;
        for (const STInternalTag &element : tags.Tags)
            if (IsAlbumArtName(element.Name) ? field == PicturesField : element.Name.Equals(field, true))
                found.push_back(&element);
        return found;
    };
    const auto same = [](const STInternalTag *a, const STInternalTag *b) {
        return a->Value == b->Value && a->Data == b->Data;
    };
    // The order counts too: swapping two artists is an edit, and so is adding or removing one.
    if (stored == old_.Fields.end() ||
        !std::ranges::equal(findElements(tags_), findElements(old_.Tags), same))
        return false;
    // The stored bytes hold all items of the field. If it occurs twice in the tags, the second
    // call must report success without copying them again.
    if (kept_.insert(&*stored).second)
        out_.WriteBytes(stored->Items);
    return true;
}

bool ItemListWriter::WriteGenre(const XStr &name)
{
    constexpr int lastCommonCode = 125;   // not all players know the later ones
    // Players show these as "AlternRock", "Gangsta", "Psychadelic", "Bebob" and "A Capella".
    constexpr int codesWithOtherNames[] = {40, 59, 67, 85, 123};
    const int code = GenreCode(name);
    // The text must match the code's own name apart from case, as only the code is stored and
    // another spelling would be lost.
    if (code < 0 || code > lastCommonCode || !WStrEqualNoCase(GenreName(code), name) ||
        std::ranges::find(codesWithOtherNames, code) != std::end(codesWithOtherNames))
        return false;
    // Stored codes start at 1, so code 0 becomes 1.
    WriteItem("gnre"_box, BinaryData, [&] { out_.WriteU16BE(static_cast<uint16_t>(code + 1)); });
    return true;
}

// Returns false if the item can't hold the whole text. It then gets the 3 of "3b", for players.
bool ItemListWriter::WriteNumberAndTotal(uint32_t code, const XStr &text)
{
    XStr numberText, totalText;
    SplitNumberAndTotal(text, numberText, totalText);
    const int64_t number = numberText.ToInt64();
    // "A" converts to 0 but has a character other than spaces and zeros, so it is a text; "00" is
    // a number.
    const bool isText = HasMoreThanNumber(numberText) ||
                        (number == 0 && numberText.Text().find_first_not_of(L" 0") != std::wstring::npos);
    if ((isText && (number == 0 || text.Contains(L"\r"))) || !Fits(number, sizeof(uint16_t)))
        return false;
    int64_t total = totalText.ToInt64();
    if (!Fits(total, sizeof(uint16_t)))
        total = 0;
    // Returns true without an item, so that "0" doesn't become a text either.
    if (number == 0 && total == 0)
        return true;
    // "3/12" becomes 0, 3 and 12 in 16 bits each. "trkn" ends with another 16-bit zero, which
    // makes 8 bytes instead of 6.
    WriteItem(code, BinaryData, [&] {
        out_.WriteU16BE(0);
        out_.WriteU16BE(static_cast<uint16_t>(number));
        out_.WriteU16BE(static_cast<uint16_t>(total));
        if (code == "trkn"_box)
            out_.WriteU16BE(0);
    });
    // For "3b" the item exists now, but false makes WriteField add the full text as a freeform
    // item.
    return !isText;
}

// Some fields have two possible codes. The one that the file already uses is kept, since the user's player
// supports it.
const TextItem *ItemListWriter::FindTextItem(const XStr &field) const
{
    const TextItem *found = nullptr;
    for (const TextItem &item : TextItems)
        if (field.Equals(item.Field, true) &&
            (old_.Codes.contains(item.Code) ||
             (!found && std::ranges::find(RareCodes, item.Code) == std::end(RareCodes))))
            found = &item;
    return found;
}

void ItemListWriter::WriteTexts(const STInternalTag &field)
{
    XStrList values = ValuesOf(field);
    if (multiValues_ == MultiValues::JoinedBySlash)
        values = {values.Join(L"/").c_str()};
    // Puts the first value last, where players that know only the last item find it.
    if (multiValues_ == MultiValues::SeparateItemsReversed)
        std::reverse(values.begin(), values.end());

    values.RemoveAll(L"");

    const TextItem *const item = FindTextItem(field.Name);
    const auto writeValue = [&](const XStr &value) {
        WriteData(TextData, [&] { out_.WriteText(value.ToUTF8()); });
    };
    if (item && multiValues_ == MultiValues::SeparateItems && !values.IsEmpty()) {
        // With an item for each artist, FFmpeg and the players that use it know only the last one.
        out_.WriteBox(item->Code, [&] { std::ranges::for_each(values, writeValue); });
        // The box was written without WriteItem, so its code must be recorded here.
        written_.insert(item->Code);
        return;
    }
    for (const XStr &value : values)
        if (item)
            WriteItem(item->Code, TextData, [&] { out_.WriteText(value.ToUTF8()); });
        else
            WriteFreeform(field.Name, value);
}

void ItemListWriter::WriteFreeform(const XStr &name, const XStr &value)
{
    // Later choices override earlier ones: the general name, then the one a DJ program looks for,
    // then the names the item had in the old file.
    XStr nameSpace = StandardNameSpace, nameInFile = CommonNameOfField(name, NamesIn::CustomFields);
    for (const auto &item : ItemsOfPrograms)
        if (name.Equals(item.Field, true)) {
            nameSpace = item.NameSpace;
            nameInFile = item.Name;
        }
    for (const StoredField &old : old_.Fields)
        if (name.Equals(old.Name, true) && !old.NameSpace.IsEmpty()) {
            nameSpace = old.NameSpace;
            nameInFile = old.NameInFile;
        }
    const auto writeText = [&](uint32_t type, const XStr &text) {
        out_.WriteBox(type, [&] {
            out_.WriteU32BE(0);
            out_.WriteText(text.ToUTF8());
        });
    };
    // The code isn't added to written_. Freeform items share it, so a single new one would
    // otherwise remove all unknown ones.
    out_.WriteBox("----"_box, [&] {
        writeText("mean"_box, nameSpace);
        writeText("name"_box, nameInFile);
        WriteData(TextData, [&] { out_.WriteText(value.ToUTF8()); });
    });
}

// Other formats than these have no type.
static DataType TypeOfPicture(const XMem &picture)
{
    const auto startsWith = [&picture](const char *mark) { return AsText(picture).starts_with(mark); };
    return startsWith("\x89PNG") ? PNGData
           : startsWith("GIF8")  ? GIFData
           : startsWith("BM")    ? BMPData
                                 : JPEGData;
}

// Gathers the pictures into one item, each with its own "data" box, in the order of the tags.
void ItemListWriter::WritePictures()
{
    out_.WriteBox("covr"_box, [&] {
        for (const STInternalTag &field : tags_.Tags) {
            if (field.Data.empty() || !IsAlbumArtName(field.Name))
                continue;
            WriteData(TypeOfPicture(field.Data), [&] { out_.WriteBytes(field.Data); });
        }
    });
    written_.insert("covr"_box);
}

// An unreadable old item must not be kept next to a new one with the same code.
void ItemListWriter::WriteUnknownItems()
{
    // An old "tmpo" that could not be read, for example, is copied only if the tags gave no new
    // one.
    memory_reader reader(old_.Unknown);
    BoxWalker walker(reader, 0, old_.Unknown.size());
    for (Box item; walker.Next(item);)
        if (!written_.contains(item.Type))
            out_.WriteBytes(BytesOf(old_.Unknown, item));
}

}   // namespace

XMem BuildUdta(const NTag &tags, const ItemList &old, ByteView otherChildren, MultiValues multiValues)
{
    const XMem items = ItemListWriter(tags, old, multiValues).Write();
    membuffer udta;
    // Without items there is no "meta" box, and if there are no other children either, the result
    // is empty.
    if (!items.empty())
        udta.WriteBox("meta"_box, [&] {
            udta.WriteU32BE(0);
            udta.WriteBox("hdlr"_box, [&] {
                udta.WriteZeros(8);
                udta.WriteText("mdirappl");
                udta.WriteZeros(9);
                udta.WriteText("O");
            });
            udta.WriteBox("ilst"_box, [&] { udta.WriteBytes(items); });
        });
    udta.WriteBytes(otherChildren);
    return std::move(udta.Bytes);
}

}   // namespace lib4pm
