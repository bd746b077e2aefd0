/*
 * Translates between the contents of a bext chunk and tags. The chunk has text fields and numbers
 * at fixed offsets, followed by a coding history of variable length. Writing first reads the old
 * contents back as tags and compares, so that only changed texts are encoded anew and bytes
 * without a tag stay as they were.
 */
#include "formats/wave/bext.h"

#include "tags/tag_text.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr size_t FixedLength = 602;   // the coding history follows
constexpr size_t TimeReference = 338, Version = 346;

struct TextField {
    const wchar_t *Name;
    size_t Offset;
    size_t Length;
};
constexpr TextField TextFields[] = {
    {L"Description", 0, 256}, {L"Originator", 256, 32}, {L"OrigReference", 288, 32},
    {L"OrigDate", 320, 10},   {L"OrigTime", 330, 8},
};

// The range must lie within the contents; ReadBext ensures that by its check of the length.
XStr ReadText(const XMem &contents, size_t offset, size_t length)
{
    XStr text = DecodeTagText({reinterpret_cast<const char *>(contents.data()) + offset, length});
    text.Trim();
    return text;
}

template <class Number>
Number ReadNumber(const XMem &contents, size_t offset)
{
    Number number = 0;
    // A chunk that ends before the number gives 0. The bytes are copied because the offset needn't
    // be aligned.
    if (offset + sizeof number <= contents.size())
        std::memcpy(&number, &contents[offset], sizeof number);
    return number;
}

std::string EncodeText(XStr text, size_t length)
{
    text = text.Left(static_cast<int64_t>(length));
    // Characters can take several bytes, so the text may still be too long after the first cut.
    // Whole characters are removed until it fits, and the resize below fills the rest with zeros.
    while (EncodeTagText(text).size() > length)
        text.RemoveRight(1);
    std::string bytes = EncodeTagText(text);
    bytes.resize(length);
    return bytes;
}

}   // namespace

bool ReadBext(const XMem &contents, NTag &tags)
{
    if (contents.size() < FixedLength)
        return false;
    const auto add = [&](const wchar_t *name, XStr text) {
        if (!text.IsEmpty())
            tags.Add(name, std::move(text));
    };
    for (const TextField &field : TextFields)
        add(field.Name, ReadText(contents, field.Offset, field.Length));
    add(L"TimeReference", XStr::FromInt64(ReadNumber<int64_t>(contents, TimeReference)));
    add(L"CodingHistory", ReadText(contents, FixedLength, contents.size() - FixedLength));
    return true;
}

uint16_t GetBextVersion(const XMem &contents)
{
    return ReadNumber<uint16_t>(contents, Version);
}

// Fields whose values do not change keep their bytes.
void WriteBext(XMem &contents, const NTag &tags)
{
    // Short contents are filled up with zeros, which makes all fixed offsets valid. Longer ones
    // keep their history.
    contents.resize(std::max(contents.size(), FixedLength));
    NTag old;
    ReadBext(contents, old);
    const auto changes = [&](const wchar_t *name) { return tags.GetValue(name) != old.GetValue(name); };
    for (const TextField &field : TextFields)
        if (changes(field.Name))
            std::ranges::copy(EncodeText(tags.GetValue(field.Name), field.Length),
                              contents.begin() + field.Offset);
    const int64_t time = tags.GetValue(L"TimeReference").ToInt64();
    std::memcpy(&contents[TimeReference], &time, sizeof time);
    if (!changes(L"CodingHistory"))
        return;
    contents.resize(FixedLength);
    if (const std::string history = EncodeTagText(tags.GetValue(L"CodingHistory")); !history.empty()) {
        contents.insert(contents.end(), history.begin(), history.end());
        // Leaves at least one terminating zero and rounds up to a multiple of four: 3 bytes take
        // 4, but 4 bytes take 8.
        contents.resize(FixedLength + (history.size() + 1 + 3) / 4 * 4);
    }
}
