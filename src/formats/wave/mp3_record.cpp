#include "formats/wave/mp3_record.h"

#include "formats/mp3/lame_arguments.h"

XWaveFormat MakeMP3Record(const XWaveFormat &encoded, const XListElementValue &options)
{
    XWaveFormat record(encoded->nChannels, encoded->nSamplesPerSec, 0);
    record.SetFormatTag(FormatTag::MP3);
    record.SetAvgBytesPerSec(static_cast<uint32_t>(EstimateLameBitRate(options)) * 125);
    XMem bytes = record.ToBytes();
    // An id of 1, flags of 2 (32 bits): no padding; 256 bytes a block, one frame a block, no delay.
    const uint8_t extra[] = {1, 0, 2, 0, 0, 0, 0, 1, 1, 0, 0, 0};
    bytes[bytes.size() - 2] = sizeof extra;
    bytes.insert(bytes.end(), std::begin(extra), std::end(extra));
    record.SetSized(bytes.data(), bytes.size());
    return record;
}
