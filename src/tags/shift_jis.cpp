/*
 * Converts Shift-JIS text with iconv, and tells by its byte pairs whether a text of unknown
 * encoding is Shift-JIS.
 */
#include "tags/shift_jis.h"

#include <iconv.h>

XStr FromShiftJIS(std::string_view bytes)
{
    const iconv_t converter = iconv_open("UTF-8", "CP932");
    if (converter == reinterpret_cast<iconv_t>(-1))
        return {};
    // Three bytes for each one are enough: a half-width kana is a single byte here and takes three
    // in UTF-8.
    std::string source(bytes), converted(3 * bytes.size(), '\0');
    char *in = source.data(), *out = converted.data();
    size_t inLeft = source.size(), outLeft = converted.size();
    iconv(converter, &in, &inLeft, &out, &outLeft);
    iconv_close(converter);
    return XStr::FromUTF8(converted);
}

bool IsShiftJIS(std::string_view bytes, int minKana)
{
    const auto isIn = [](uint8_t byte, uint8_t first, uint8_t last) { return byte >= first && byte <= last; };
    int kana = 0;
    for (size_t i = 0; i < bytes.size(); ++i) {
        const auto lead = static_cast<uint8_t>(bytes[i]);
        if (lead < 0x80)
            continue;
        // This also rejects half-width kana, which are single bytes from 0xA1 to 0xDF.
        if (!isIn(lead, 0x81, 0x9F) && !isIn(lead, 0xE0, 0xFC))
            return false;
        if (++i == bytes.size())
            break;   // fields of a fixed size may end within a character
        const auto trail = static_cast<uint8_t>(bytes[i]);
        if (!isIn(trail, 0x40, 0x7E) && !isIn(trail, 0x80, 0xFC))
            return false;
        // Counts hiragana after 0x82 and katakana after 0x83. Plain ASCII has none, so it passes
        // only if minKana is 0.
        kana += (lead == 0x82 && isIn(trail, 0x9F, 0xF1)) || (lead == 0x83 && isIn(trail, 0x40, 0x96));
    }
    return kana >= minKana;
}
