/*
 * Writes and reads the vendor text and the list as little-endian counts followed by bytes, so that
 * Read accepts what AppendTo has produced.
 */
#include "tags/vorbis/comments.h"

#include "core/byte_order.h"
#include "tags/vorbis/take_field.h"

#include <algorithm>

static void AppendText(XMem &bytes, const std::string &text)
{
    AppendLittleEndian(bytes, text.size());
    bytes.insert(bytes.end(), text.begin(), text.end());
}

bool VorbisComments::Read(std::span<const uint8_t> &bytes)
{
    uint32_t count;
    if (!TakeField<std::endian::little>(bytes, Vendor) || !TakeNumber<std::endian::little>(bytes, count))
        return false;
    List.clear();
    // The list grows only as texts are found, so a count that is too high ends in false at the
    // first missing text.
    for (std::string text; List.size() < count; List.push_back(std::move(text)))
        if (!TakeField<std::endian::little>(bytes, text))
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
