/*
 * Converts APE tags between their bytes and a list of items, and item values between bytes and
 * text. ReadItems fills Items until it meets something it can't use and keeps the remainder in
 * Rest; TakeBytes writes Items and then Rest, so the order in the file survives. Version selects
 * the text encoding, so it must be set before GetText or SetText is called, and changing it means
 * converting the texts as well.
 */
#include "tags/ape/items.h"

#include "core/byte_order.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace
{

constexpr uint32_t HasHeaderFlag = 1u << 31, IsHeaderFlag = 1u << 29;
constexpr uint32_t MaxValueSize = 16 << 20;

// Also writes the header, which differs only in its flags. The 8 bytes of Magic and six fields of
// 4 bytes make up ApeFooter::Size, 8 + 24 = 32.
void AppendFooter(XMem &out, uint32_t version, uint32_t size, uint32_t count, uint32_t flags)
{
    out.insert(out.end(), ApeFooter::Magic.begin(), ApeFooter::Magic.end());
    for (const uint32_t field : {version, size, count, flags, 0u, 0u})
        AppendLittleEndian(out, field);
}

// Keeps those of the line breaks "\r\n".
void ReplaceCarriageReturns(std::string &text, char replacement)
{
    // A "\r" at the very end is replaced, too, since it has no "\n" after it: "a\rb\r\nc\r" loses
    // its first and last "\r" only.
    for (size_t at = 0; (at = text.find('\r', at)) != text.npos; at++)
        if (text.compare(at, 2, "\r\n") != 0)
            text[at] = replacement;
}

}   // namespace

bool ApeItem::HasSeveralValues() const
{
    // The distance from the first zero to the end is 0 for "ab", 1 for "ab\0" and 2 for "a\0b", so
    // only the last one has several values.
    const auto firstEnd = std::ranges::find(Value, 0);
    return Value.end() - firstEnd > 1;   // the last value may end with a zero, too
}

ApeFooter::ApeFooter(std::span<const uint8_t, Size> bytes)
{
    // An early return leaves Version at 0, by which callers recognise bytes that are no footer.
    // The sizes are taken as they are, so callers must check them against the file.
    if (std::memcmp(bytes.data(), Magic.data(), Magic.size()) != 0)
        return;
    const uint32_t version = ReadLittleEndian(&bytes[8]);
    if (version != ApeTag::Version1 && version != ApeTag::Version2)
        return;
    Version = version;
    TagSize = ReadLittleEndian(&bytes[12]);
    ItemCount = ReadLittleEndian(&bytes[16]);
    Flags = ReadLittleEndian(&bytes[20]);
}

void ApeTag::ReadItems(std::span<const uint8_t> bytes, uint32_t count)
{
    constexpr size_t maxItems = 10000;
    // The count is lowered only after an item was stored. If the third of 5 items is damaged,
    // Items gets 2 and ItemsInRest becomes 3, which includes the damaged one.
    for (; count > 0 && bytes.size() >= 8 && Items.size() < maxItems; count--) {
        const uint32_t size = ReadLittleEndian(&bytes[0]);
        const auto key = bytes.subspan(8);
        const auto keyEnd = std::ranges::find(key, 0);
        // The size is compared with the bytes that are left before it is added to an iterator,
        // which must not pass the end.
        if (size > MaxValueSize || keyEnd == key.end() || size > static_cast<size_t>(key.end() - keyEnd - 1))
            break;
        const auto value = keyEnd + 1;
        Items.push_back(
            {std::string(key.begin(), keyEnd), ReadLittleEndian(&bytes[4]), XMem(value, value + size)});
        bytes = {value + size, bytes.end()};
    }
    Rest.assign(bytes.begin(), bytes.end());
    ItemsInRest = count;
}

XMem ApeTag::TakeBytes()
{
    if (Items.empty() && Rest.empty())
        return {};
    size_t itemBytes = Rest.size();
    // This loop must finish before any value is emptied below, so that the tag is still complete
    // if it throws.
    for (const ApeItem &item : Items) {
        if (item.Value.size() > MaxValueSize)   // no reader would find the items after it
            throw std::runtime_error("APE tags can't hold pictures and texts above 16 MB.");
        itemBytes += 2 * sizeof(uint32_t) + item.Key.size() + 1 + item.Value.size();
    }
    // The size includes the footer but not the header. A key of 5 bytes with a value of 3 takes 8
    // + 5 + 1 + 3 = 17 bytes, so 49 is stored, while version 2 writes 81 bytes.
    const auto size = static_cast<uint32_t>(itemBytes + ApeFooter::Size);
    const auto count = static_cast<uint32_t>(Items.size()) + ItemsInRest;
    XMem bytes;
    bytes.reserve(itemBytes + 2 * ApeFooter::Size);
    if (Version == Version2)
        AppendFooter(bytes, Version, size, count, HasHeaderFlag | IsHeaderFlag);
    for (ApeItem &item : Items) {
        AppendLittleEndian(bytes, item.Value.size());
        AppendLittleEndian(bytes, item.Flags);
        // The extra byte is the zero that ends the key.
        bytes.insert(bytes.end(), item.Key.c_str(), item.Key.c_str() + item.Key.size() + 1);
        bytes.insert(bytes.end(), item.Value.begin(), item.Value.end());
        item.Value = XMem();
    }
    bytes.insert(bytes.end(), Rest.begin(), Rest.end());
    AppendFooter(bytes, Version, size, count, Version == Version2 ? HasHeaderFlag : 0);
    return bytes;
}

XStr ApeTag::GetText(const ApeItem &item) const
{
    std::string text(item.Value.begin(), item.Value.end());
    if (text.ends_with('\0'))
        text.pop_back();
    // The zeros become "\r" below, so a "\r" inside a value must change first or it would look
    // like a separator: "a\rb\0c" becomes "a\nb\rc".
    if (item.HasSeveralValues())
        ReplaceCarriageReturns(text, '\n');
    std::ranges::replace(text, '\0', '\r');
    return Version == Version1 ? XStr::FromAnsi(text) : DecodeTagText(text);
}

void ApeTag::SetText(ApeItem &item, const XStr &text, bool severalValues)
{
    std::string bytes = Version == Version1 ? text.ToAnsi() : text.ToUTF8();
    // Without several values, each "\r" stays part of the text.
    if (severalValues)
        ReplaceCarriageReturns(bytes, '\0');
    item.Value.assign(bytes.begin(), bytes.end());
    if (Version == Version1)
        item.Value.push_back(0);
}

void ApeTag::UseVersion2IfNeeded(const XStr &text)
{
    // Text that doesn't survive the way to ANSI and back needs version 2. Call this before
    // SetText, which would otherwise lose those characters.
    if (Version == Version2 || XStr::FromAnsi(text.ToAnsi()) == text)
        return;
    // The copy keeps version 1, so its GetText still decodes the old bytes as ANSI while SetText
    // already writes UTF-8.
    const ApeTag old = *this;
    Version = Version2;
    for (ApeItem &item : Items)
        if (item.IsText())
            SetText(item, old.GetText(item), item.HasSeveralValues());
}
