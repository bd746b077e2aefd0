#include "formats/wave/mp3_record.h"

#include <algorithm>

static int32_t ChooseBitRate(const XListElementValue &options)
{
    constexpr int32_t rates[] = {8,  16,  24,  32,  40,  48,  56,  64,  80,
                                 96, 112, 128, 144, 160, 192, 224, 256, 320};
    const int32_t rate = options.IntValue(L"b");
    if (options.Contains(L"freeformat") && !options.Contains(L"abr"))
        return rate >= 320 && rate <= 640 ? rate : 384;
    return std::ranges::find(rates, rate) == std::end(rates) ? 160 : rate;
}

XWaveFormat MakeMP3Record(const XWaveFormat &encoded, const XListElementValue &options)
{
    XWaveFormat record(encoded->nChannels, encoded->nSamplesPerSec, 0);
    record.SetFormatTag(FormatTag::MP3);
    record.SetAvgBytesPerSec(static_cast<uint32_t>(ChooseBitRate(options)) * 125);
    XMem bytes = record.ToBytes();
    // An id of 1, flags of 2 (32 bits): no padding; 256 bytes a block, one frame a block, no delay.
    const uint8_t extra[] = {1, 0, 2, 0, 0, 0, 0, 1, 1, 0, 0, 0};
    bytes[bytes.size() - 2] = sizeof extra;
    bytes.insert(bytes.end(), std::begin(extra), std::end(extra));
    record.SetSized(bytes.data(), bytes.size());
    return record;
}
