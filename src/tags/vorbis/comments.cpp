#include "tags/vorbis/comments.h"

#include "core/byte_order.h"

#include <algorithm>

static bool TakeNumber(std::span<const uint8_t> &bytes, uint32_t &number)
{
    if (bytes.size() < 4)
        return false;
    number = ReadLittleEndian(bytes.data());
    bytes = bytes.subspan(4);
    return true;
}

static bool TakeText(std::span<const uint8_t> &bytes, std::string &text)
{
    uint32_t length;
    if (!TakeNumber(bytes, length) || length > bytes.size())
        return false;
    text.assign(reinterpret_cast<const char *>(bytes.data()), length);
    bytes = bytes.subspan(length);
    return true;
}

static void AppendText(XMem &bytes, const std::string &text)
{
    AppendLittleEndian(bytes, text.size());
    bytes.insert(bytes.end(), text.begin(), text.end());
}

bool VorbisComments::Read(std::span<const uint8_t> &bytes)
{
    uint32_t count;
    if (!TakeText(bytes, Vendor) || !TakeNumber(bytes, count))
        return false;
    List.clear();
    for (std::string text; List.size() < count; List.push_back(std::move(text)))
        if (!TakeText(bytes, text))
            return false;
    return true;
}

void VorbisComments::AppendTo(XMem &bytes) const
{
    AppendText(bytes, Vendor);
    AppendLittleEndian(bytes, List.size());
    for (const std::string &text : List)
        AppendText(bytes, text);
}
