#include "tags/vorbis/comments.h"

#include <algorithm>

static bool TakeNumber(std::span<const uint8_t> &bytes, uint32_t &number)
{
    if (bytes.size() < 4)
        return false;
    number = bytes[0] | bytes[1] << 8 | bytes[2] << 16 | static_cast<uint32_t>(bytes[3]) << 24;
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

static void AppendNumber(XMem &bytes, size_t number)
{
    for (int shift = 0; shift < 32; shift += 8)
        bytes.push_back(static_cast<uint8_t>(number >> shift));
}

static void AppendText(XMem &bytes, const std::string &text)
{
    AppendNumber(bytes, text.size());
    bytes.insert(bytes.end(), text.begin(), text.end());
}

bool VorbisComments::Read(std::span<const uint8_t> &bytes)
{
    uint32_t count;
    if (!TakeText(bytes, Vendor) || !TakeNumber(bytes, count) || count > bytes.size() / 4)
        return false;
    List.resize(count);
    return std::ranges::all_of(List, [&bytes](std::string &text) { return TakeText(bytes, text); });
}

void VorbisComments::AppendTo(XMem &bytes) const
{
    AppendText(bytes, Vendor);
    AppendNumber(bytes, List.size());
    for (const std::string &text : List)
        AppendText(bytes, text);
}
