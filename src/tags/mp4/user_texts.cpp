/*
 * Converts texts outside the ordinary item list to fields, and later removes from their boxes
 * those texts that an edit has taken over. ReadUserTexts collects three groups, which are items
 * with keys, ordinary texts and production texts, and merges them in this order into a tag whose
 * existing fields win. AppendWithoutUserTexts is its counterpart when writing: it decodes the same
 * boxes again with the same helpers and compares the result with the old and new tags. Both
 * directions must therefore decode alike, or a text could be lost or stored twice. Whatever can't
 * be decoded yields an empty field and is copied unchanged.
 */
#include "tags/mp4/user_texts.h"

#include "tags/common_names.h"
#include "tags/mp4/item_table.h"
#include "tags/mp4/items.h"
#include "tags/tag_text.h"

#include <algorithm>

namespace lib4pm
{

namespace
{

// 3GPP TS 26.244, clause 8.
constexpr TextItem PhoneTexts[] = {{"titl"_box, L"Title"},       {"perf"_box, L"Artist"},
                                   {"albm"_box, L"Album"},       {"gnre"_box, L"Genre"},
                                   {"yrrc"_box, L"Year"},        {"auth"_box, L"Composer"},
                                   {"dscp"_box, L"Description"}, {"cprt"_box, L"Copyright"}};

// Cameras and editors write these, and expect them here. So they stay in place until the user changes them.
constexpr TextItem ProductionTexts[] = {
    {"\251com"_box, L"Composer"},        {"\251inf"_box, L"Information"},
    {"\251trk"_box, L"Track"},           {"\251xyz"_box, L"Location"},
    {"\251mod"_box, L"Model"},           {"\251hst"_box, L"Host Computer"},
    {"\251fmt"_box, L"Original Format"}, {"\251req"_box, L"Playback Requirements"}};

// Keys of QuickTime that describe the music. Cameras use others, which must stay in place.
constexpr std::wstring_view QuickTimeKeys[] = {
    L"title",    L"displayname",    L"artist",      L"album",    L"albumartist", L"author",
    L"artwork",  L"composer",       L"genre",       L"year",     L"comment",     L"track",
    L"disc",     L"copyright",      L"description", L"lyrics",   L"arranger",    L"director",
    L"keywords", L"originalartist", L"performer",   L"producer", L"publisher"};
constexpr std::wstring_view QuickTimePrefix = L"com.apple.quicktime.";
// Of a video from which the music was taken, for example.
constexpr std::wstring_view KeysOfFile[] = {L"major_brand",  L"minor_version", L"compatible_brands",
                                            L"handler_name", L"creation_time", L"encoder"};

XStr DecodeMacRoman(ByteView bytes)
{
    // The position in this string is the byte minus 0x80, so it must have exactly 128 characters.
    // Byte 0x8E takes the one at position 14, which is é.
    constexpr std::wstring_view upperHalf =
        L"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®©™´¨≠ÆØ∞±≤≥¥µ∂∑∏π∫ªºΩæø"
        L"¿¡¬√ƒ≈∆«»…\u00A0ÀÃÕŒœ–—“”‘’÷◊ÿŸ⁄€‹›ﬁﬂ‡·‚„‰ÂÊÁËÈÍÎÏÌÓÔ\uF8FFÒÚÛÙıˆ˜¯˘˙˚¸˝˛ˇ";
    std::wstring text;
    for (const uint8_t byte : bytes)
        text += byte < 0x80 ? static_cast<wchar_t>(byte) : upperHalf[byte - 0x80];
    return text;
}

XStr DecodeText(ByteView bytes)
{
    // The byte order mark FE FF selects UTF-16, and the mark itself is not part of the text.
    const bool isUTF16 = bytes.size() >= 2 && bytes[0] == 0xFE && bytes[1] == 0xFF;
    return isUTF16 ? TextFromUTF16BE(bytes.subspan(2)) : DecodeTagText(AsText(bytes));
}

// The box has a text for each language. Languages below 0x400 are those of old Macintosh systems.
XStr ReadQuickTimeText(ByteView payload)
{
    stream_reader_mem fields(payload);
    const uint16_t length = fields.ReadU16BE();
    const bool isMacintosh = fields.ReadU16BE() < 0x400;
    const ByteView text = fields.ReadBytes(length);
    const XStr decoded = DecodeText(text);
    // Many programs write UTF-8 despite a Macintosh language code. So the text counts as Mac Roman
    // only if encoding the decoded text again doesn't give the same bytes. Plain ASCII is the same
    // either way.
    return isMacintosh && decoded.ToUTF8() != AsText(text) ? DecodeMacRoman(text) : decoded;
}

// Returns the texts after the first one, still with their lengths and languages, so that they can
// be written to a new box as they are. KeepTexts calls this only after ReadText has decoded the
// first text.
ByteView FurtherQuickTimeTexts(const Box &box, ByteView payload)
{
    if (box.Type >> 24 != 0xA9)
        return {};
    stream_reader_mem fields(payload);
    // The length covers the text without its 4 bytes of length and language. In a payload of 40
    // bytes whose first text has 10, the rest starts at 14 and has 26 bytes. A rest of 4 bytes or
    // less has no room for a text and is ignored.
    const size_t first = 4 + fields.ReadU16BE();
    return payload.size() > first + 4 ? payload.subspan(first) : ByteView();
}

XStr ReadPhoneText(uint32_t type, ByteView payload)
{
    stream_reader_mem fields(payload);
    fields.Skip(4);
    const uint16_t language = fields.ReadU16BE();
    // In a "yrrc" box these 16 bits are the year itself and no text follows: 0x07E8 becomes
    // "2024".
    return type == "yrrc"_box ? XStr::FromInt64(language) : DecodeText(fields.ReadBytes(fields.Left()));
}

// The title of the album may be followed by the number of the track.
STInternalTag ReadPhoneTrack(const Box &box, ByteView payload)
{
    constexpr size_t header = 6;
    const auto end = payload.size() > header ? std::ranges::find(payload.subspan(header), 0) : payload.end();
    // The number is a single byte after the zero that ends the title. If the 6 bytes of the header
    // are followed by "Abc", 0 and 7, the zero is 2 bytes before the end and the track is 7.
    // Without a zero the distance is 0, and the field stays empty.
    const bool hasTrack = box.Type == "albm"_box && payload.end() - end == 2;
    return {L"Track", hasTrack ? XStr::FromInt64(end[1]) : XStr(), {}};
}

// Returns nothing if the box has no text, or one without a field.
STInternalTag ReadText(const Box &box, ByteView payload, std::span<const TextItem> quickTimeTexts = TextItems)
{
    // The caller's table applies only to types that start with 0xA9. Other types are always looked
    // up in PhoneTexts, whichever table was passed.
    const bool isQuickTime = box.Type >> 24 == 0xA9;
    const std::span<const TextItem> items = isQuickTime ? quickTimeTexts : PhoneTexts;
    const auto item = std::ranges::find(items, box.Type, &TextItem::Code);
    try {
        if (item != items.end())
            return {XStr(item->Field),
                    isQuickTime ? ReadQuickTimeText(payload) : ReadPhoneText(box.Type, payload),
                    {}};
    } catch (const exception &) {
        // A damaged text stays as it is.
    }
    return {};
}

// The names of the items in a list with keys. Items count from 1.
XStrList ReadKeys(ByteView keys)
{
    XStrList names;
    if (keys.size() < 8)
        return names;
    memory_reader reader(keys);
    // The first 8 bytes come before the keys. The order of the names matters, because items refer
    // to them by position.
    BoxWalker walker(reader, 8, keys.size());
    for (Box key; walker.Next(key);)
        names.Add(DecodeTagText(AsText(PayloadOf(keys, key))));
    return names;
}

// Returns nothing for the keys with which other programs store data of their own.
XStr NameOfKey(XStr key)
{
    const auto isOneOf = [&key](const auto &names) {
        return std::ranges::any_of(names, [&key](std::wstring_view name) { return key.Equals(name, true); });
    };
    // This must be determined before the prefix is removed. With the prefix, only the listed keys
    // pass: "com.apple.quicktime.title" becomes "title", but "com.apple.quicktime.model" gives
    // nothing. Without it, a key passes unless it describes the file or contains a dot.
    const bool isOfQuickTime = key.StartsWith(QuickTimePrefix);
    key.ReplacePrefix(QuickTimePrefix, L"");
    if (isOfQuickTime ? !isOneOf(QuickTimeKeys) : isOneOf(KeysOfFile) || key.Contains(L"."))
        return {};
    return key.Equals(L"displayname", true) ? XStr(L"title") : key;
}

// Integers of any width, also of a fixed one.
bool IsInteger(uint32_t type)
{
    return type == IntegerData || type == UnsignedData || (type >= 65 && type <= 67) ||
           (type >= 74 && type <= 78);
}

// The name of the returned field is still that of the key. Pictures have data instead of a value.
STInternalTag ReadItem(const XStrList &keys, const Box &item, ByteView payload)
{
    // In a list with keys, the type of an item is the number of its key: type 2 means keys[1].
    // Type 0 and numbers beyond the list have no name, so the item is ignored when reading and
    // kept when writing.
    const XStr name = item.Type >= 1 && item.Type <= keys.Count() ? NameOfKey(keys[item.Type - 1]) : XStr();
    const ByteView data = FindChild(payload, "data"_box);
    constexpr size_t header = 8;
    if (name.IsEmpty() || data.size() <= header)
        return {};
    const uint32_t type = stream_reader_mem(data).ReadU32BE();
    const ByteView value = data.subspan(header);
    const XStr text = IsInteger(type) ? XStr::FromInt64(IntegerOf(value)) : TextOf(type, value);
    // Only an item without a readable text becomes a picture, and only under this key.
    const bool isPicture = text.IsEmpty() && name.Equals(L"artwork", true);
    return {name, text, isPicture ? XMem(value.begin(), value.end()) : XMem()};
}

// Returns whether a text with a key can go, since the item list gets it, or a new value of its field.
bool IsReplaced(const STInternalTag &text, const TagEdit &edit)
{
    // A picture that the old tags contained is either written to the item list again or was
    // removed by the edit, so its copy here can go in both cases.
    if (!text.Data.empty())
        return std::ranges::count(edit.Old.Tags, text.Data, &STInternalTag::Data) > 0;
    const XStr field = FieldOfCommonName(text.Name), total = FieldWithTotal(text.Name);
    const auto hasText = [&](const XStr &name) {
        return XStrList(edit.Old.GetValue(name), L"\r").Find(text.Value);
    };
    // A text goes if its field or the matching total changes, or if the old tags had exactly this
    // text. Suppose the key says artist A but the item list says B. An edit of the title leaves A
    // in place, because the old tags only have B, while an edit of the artist removes it. Items
    // that ReadItem can't convert have an empty value and therefore stay.
    return !text.Value.IsEmpty() &&
           (!edit.Keeps(field) || (!total.IsEmpty() && !edit.Keeps(total)) || hasText(field) ||
            hasText(FieldOfCommonName(text.Name, CommonNames::Synonyms)));
}

}   // namespace

XStrList ReadUserTexts(ByteView udta, NTag &tag)
{
    NTag withKeys, found, production;
    // The first text with a given name wins, and later ones are skipped.
    const auto addTo = [](NTag &tags, STInternalTag text) {
        if (!text.Value.IsEmpty() && !tags.Contains(text.Name))
            tags.Tags.push_back(std::move(text));
    };
    // The count continues over several "meta" boxes, so that their pictures get different numbers.
    int pictures = 0;
    memory_reader reader(udta);
    BoxWalker walker(reader, 0, udta.size());
    for (Box child; walker.Next(child);) {
        if (child.Type != "meta"_box) {
            addTo(found, ReadText(child, PayloadOf(udta, child)));
            addTo(found, ReadPhoneTrack(child, PayloadOf(udta, child)));
            addTo(production, ReadText(child, PayloadOf(udta, child), ProductionTexts));
            continue;
        }
        const ByteView children = ChildrenOfMeta(udta, child), list = FindChild(children, "ilst"_box);
        const XStrList keys = ReadKeys(FindChild(children, "keys"_box));
        memory_reader listReader(list);
        BoxWalker items(listReader, 0, list.size(), true);
        // Without keys, the numbers of the items would have no meaning, so such a list isn't read
        // here.
        for (Box item; !keys.IsEmpty() && items.Next(item);) {
            const STInternalTag found = ReadItem(keys, item, PayloadOf(list, item));
            if (!found.Data.empty())
                withKeys.AddBytes(XStr::Printf(L"_albumart_%d", ++pictures), found.Data.data(),
                                  found.Data.size());
            else if (!found.Value.IsEmpty())
                withKeys.AddValue(found.Name, found.Value);
        }
    }
    // The names are still those of the keys. They must become field names before the merge, which
    // could not recognise fields that the tag already has otherwise.
    UseFieldNames(withKeys);
    tag.MergeMoveFrom(withKeys, false);
    tag.MergeMoveFrom(found, false);
    XStrList inPlace;
    // This has to run before production is merged, because afterwards the tag would contain all of
    // these names. The phone texts that ReadText returned a second time are already in the tag, so
    // they aren't listed.
    for (const STInternalTag &text : production.Tags)
        if (!tag.Contains(text.Name))
            inPlace.Add(text.Name);
    tag.MergeMoveFrom(production, false);
    return inPlace;
}

// Returns what remains of a box in "udta" after the edit.
static XMem KeepTexts(ByteView udta, const Box &box, const TagEdit &edit)
{
    const ByteView whole = BytesOf(udta, box), payload = PayloadOf(udta, box);
    const XMem unchanged(whole.begin(), whole.end());
    const STInternalTag text = ReadText(box, payload);
    if (text.Value.IsEmpty()) {
        const STInternalTag production = ReadText(box, payload, ProductionTexts);
        // A production text keeps its whole box while its field is unchanged. After a change, the
        // box goes with all its languages.
        return production.Value.IsEmpty() || edit.Keeps(production.Name) ? unchanged : XMem();
    }
    // A changed field removes the box in all languages, since the other ones would still have the
    // old content.
    if (!edit.Keeps(text.Name))
        return {};
    if (text.Value != edit.New.GetValue(text.Name))   // another language became the field
        return unchanged;
    const ByteView further = FurtherQuickTimeTexts(box, payload);
    membuffer kept;
    // The first text has become the field, so only the others remain, in a box of the same type
    // with a new size. Without others the result is empty and the box disappears.
    if (!further.empty())
        kept.WriteBox(box.Type, [&] { kept.WriteBytes(further); });
    return kept.Bytes;
}

void AppendWithoutUserTexts(ByteView udta, const Box &child, const TagEdit &edit, XMem &out)
{
    const ByteView whole = BytesOf(udta, child);
    const ByteView children = child.Type == "meta"_box ? ChildrenOfMeta(udta, child) : ByteView();
    const XStrList keys = ReadKeys(FindChild(children, "keys"_box));
    if (child.Type != "meta"_box) {
        const XMem kept = KeepTexts(udta, child, edit);
        out.insert(out.end(), kept.begin(), kept.end());
        return;
    }
    if (keys.IsEmpty()) {
        out.insert(out.end(), whole.begin(), whole.end());
        return;
    }
    membuffer meta;
    meta.WriteBox("meta"_box, [&] {
        // Copies what lies between the header and the children. With 100 bytes in total, a header
        // of 8 and children of 88, that is 4 bytes.
        meta.WriteBytes(whole.subspan(child.HeaderSize, whole.size() - child.HeaderSize - children.size()));
        memory_reader reader(children);
        parse_with(reader, 0, children.size(), [&](const Box &part) {
            // This also copies the "keys" box in full. Removing the key of a deleted item would
            // shift the numbers by which the remaining items find theirs.
            if (part.Type != "ilst"_box)
                return meta.WriteBytes(BytesOf(children, part));
            const ByteView list = PayloadOf(children, part);
            memory_reader listReader(list);
            meta.WriteBox("ilst"_box, [&] {
                parse_with(
                    listReader, 0, list.size(),
                    [&](const Box &item) {
                        // Items that stay are copied byte by byte with their number. If all of
                        // them go, an empty "ilst" remains.
                        if (!IsReplaced(ReadItem(keys, item, PayloadOf(list, item)), edit))
                            meta.WriteBytes(BytesOf(list, item));
                    },
                    true);
            });
        });
    });
    out.insert(out.end(), meta.Bytes.begin(), meta.Bytes.end());
}

}   // namespace lib4pm
