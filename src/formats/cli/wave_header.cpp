/*
 * Builds the bytes of a WAV header, as RIFF or, if the sizes exceed 32 bits, as RF64.
 */
#include "formats/cli/wave_header.h"

#include "core/byte_order.h"

#include <string_view>

XMem MakeWaveHeader(XWaveFormat format, uint64_t soundSize, bool isLarge)
{
    constexpr size_t recordSize = 16;
    format.MakePlain();
    const XMem record = format.ToBytes();
    // Without isLarge, 1000 bytes of sound give 4 + 8 + 16 + 8 + 1000 = 1036. An unknown size
    // makes the sum wrap around, so it is tested for separately below.
    const uint64_t formSize = (isLarge ? 36 : 0) + 4 + 8 + recordSize + 8 + soundSize;
    const bool hasLongSizes = soundSize != UnknownSoundSize && formSize > UINT32_MAX;

    XMem header;
    const auto text = [&](std::string_view id) { header.insert(header.end(), id.begin(), id.end()); };
    const auto number = [&](uint64_t value, size_t bytes) { AppendLittleEndian(header, value, bytes); };
    text(hasLongSizes ? "RF64" : "RIFF");
    number(hasLongSizes || soundSize == UnknownSoundSize ? UINT32_MAX : formSize, 4);
    text("WAVE");
    // Both names take the same 36 bytes, so the header has 80 bytes whatever the sound size is.
    if (isLarge) {
        text(hasLongSizes ? "ds64" : "JUNK");
        number(28, 4);
        number(formSize, 8);
        number(soundSize, 8);
        number(soundSize / format->nBlockAlign, 8);
        number(0, 4);
    }
    text("fmt ");
    number(recordSize, 4);
    header.insert(header.end(), record.begin(), record.begin() + recordSize);
    text("data");
    number(hasLongSizes ? UINT32_MAX : soundSize, 4);
    return header;
}
