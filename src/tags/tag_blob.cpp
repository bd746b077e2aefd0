#include "tags/tag.h"

#include "core/byte_order.h"

#include <algorithm>
#include <cstring>

// The format has a 32-bit count, followed by the elements: a 32-bit size that includes itself, the
// zero-terminated name and value, and the binary data. All numbers are little-endian. Texts are UTF-16, or
// UTF-8 in FromRawUTF8.

namespace
{

const XMem SeveralValuesMark = {'\r'};   // the data of texts for which it matters

void AppendText(XMem &out, const XStr &text)
{
    std::u16string units = text.ToUTF16();
    units.resize(std::min(units.find(u'\0'), units.size()));
    units.push_back(u'\0');
    for (const char16_t unit : units)
        AppendLittleEndian(out, unit, 2);
}

struct BlobReader {
    const uint8_t *At;
    const uint8_t *End;

    size_t Left() const { return static_cast<size_t>(End - At); }

    int32_t Number()
    {
        At += 4;
        return ReadLittleEndian<int32_t>(At - 4);
    }

    // A text without a terminating zero is read as an empty one, and nothing is consumed.
    XStr UTF16()
    {
        std::u16string units;
        for (const uint8_t *unit = At; End - unit >= 2; unit += 2) {
            units.push_back(static_cast<char16_t>(unit[0] | unit[1] << 8));
            if (units.back() == u'\0') {
                units.pop_back();
                At = unit + 2;
                return XStr::FromUTF16(units);
            }
        }
        return {};
    }

    bool UTF8(XStr &text)
    {
        const void *zero = Left() ? std::memchr(At, 0, Left()) : nullptr;
        if (!zero)
            return false;
        const auto *end = static_cast<const uint8_t *>(zero);
        text = XStr::FromUTF8({reinterpret_cast<const char *>(At), static_cast<size_t>(end - At)});
        At = end + 1;
        return true;
    }
};

// Reads elements until one is damaged, of which the readable part is kept. readElement returns whether the
// element was complete.
template <class ReadElement>
void ReadBlob(std::vector<STInternalTag> &elements, const void *data, size_t size, ReadElement readElement)
{
    elements.clear();
    if (!data || size < 5)
        return;
    const auto *bytes = static_cast<const uint8_t *>(data);
    BlobReader blob{bytes, bytes + size};
    for (int32_t count = blob.Number(); count > 0 && blob.Left() >= 4; count--) {
        const uint8_t *start = blob.At;
        const int32_t elementSize = blob.Number();
        if (elementSize < 0 || elementSize > blob.End - start)
            return;
        STInternalTag &element = elements.emplace_back();
        if (elementSize < 4)
            return;
        BlobReader body{blob.At, start + elementSize};
        if (!readElement(body, element))
            return;
        element.Data.assign(body.At, body.End);
        blob.At = body.End;
    }
}

}   // namespace

XMem NTag::ToRaw() const
{
    size_t size = sizeof(uint32_t);
    for (const STInternalTag &element : Tags)   // a character has at most four bytes
        size += sizeof(uint32_t) * (element.Name.Length() + element.Value.Length() + 2) + element.Data.size();
    XMem blob;
    blob.reserve(size);
    AppendLittleEndian(blob, Tags.size());
    for (const STInternalTag &element : Tags) {
        XMem texts;
        AppendText(texts, element.Name);
        AppendText(texts, element.Value);
        const bool isMarked = element.HasSeveralValues && IsSingleValueTagField(element.Name);
        const XMem &data = isMarked ? SeveralValuesMark : element.Data;
        AppendLittleEndian(blob, 4 + texts.size() + data.size());
        blob.insert(blob.end(), texts.begin(), texts.end());
        blob.insert(blob.end(), data.begin(), data.end());
    }
    return blob;
}

void NTag::FromRaw(const void *data, size_t size)
{
    ReadBlob(Tags, data, size, [](BlobReader &body, STInternalTag &element) {
        element.Name = body.UTF16();
        if (body.Left() == 0)
            return false;
        element.Value = body.UTF16();
        return true;
    });
    for (STInternalTag &element : Tags)
        if (!element.Value.IsEmpty() && element.Data == SeveralValuesMark) {
            element.Data.clear();
            element.HasSeveralValues = true;
        }
}

void NTag::FromRawUTF8(const void *data, size_t size)
{
    ReadBlob(Tags, data, size, [](BlobReader &body, STInternalTag &element) {
        return body.UTF8(element.Name) && body.UTF8(element.Value);
    });
}
